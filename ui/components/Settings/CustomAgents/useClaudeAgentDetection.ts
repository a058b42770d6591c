/*
 * Finds agent files of another tool that aren't imported yet and groups them by scope and folder.
 * A refresh asks the backend and replaces the candidates, from which the groups are computed. If
 * refreshes overlap, only the latest may change the candidates or the error.
 */
import type { AgentScope } from '@shared/agents/agent-definition.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { getParentPath } from '@shared/paths.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef } from 'vue'
import { invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'

interface ClaudeAgentCandidate {
  path: string
  scope: AgentScope
}
/** Agent files that another tool has stored in a folder. */
export interface ClaudeAgentGroup {
  key: string
  directory: string
  scope: AgentScope
  candidates: ClaudeAgentCandidate[]
}

export function useClaudeAgentDetection(): {
  groups: ComputedRef<ClaudeAgentGroup[]>
  error: Readonly<Ref<string | null>>
  refresh: () => Promise<void>
} {
  const candidates = shallowRef<readonly ClaudeAgentCandidate[]>([])
  const error = ref<string | null>(null)
  let latest = 0
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
    latest++
  })
  return {
    error,
    groups: computed(() => {
      const groups = new Map<string, ClaudeAgentGroup>()
      for (const candidate of candidates.value) {
        const directory = getParentPath(candidate.path) || candidate.path
        // Scopes are objects, so they are compared as JSON text. Two files in /a/agents with the
        // same scope share a group, while the same folder with another scope gets its own.
        const key = `${JSON.stringify(candidate.scope)}:${directory}`
        const group = groups.get(key) ?? { key, directory, scope: candidate.scope, candidates: [] }
        group.candidates.push(candidate)
        groups.set(key, group)
      }
      return [...groups.values()]
    }),
    async refresh() {
      // Paired devices can't import agents.
      if (isDisposed || isRemoteControlClient()) return
      // If refresh 1 answers after refresh 2 has started, 1 no longer equals the latest number and
      // its answer is ignored. A failed refresh leaves the former candidates in place.
      const own = ++latest
      try {
        const found = await invokeBackend('detect_claude_agents')
        if (own !== latest) return
        candidates.value = found.filter(({ alreadyImported }) => !alreadyImported)
        error.value = null
      } catch (failure) {
        if (own === latest) error.value = toErrorMessage(failure)
      }
    },
  }
}
