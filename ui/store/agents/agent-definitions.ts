import type { AgentDefinition, AgentLoadIssue, AgentScope } from '@shared/agents/agent-definition.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { effectScope, shallowReactive, watch } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createCoalescedRefresh } from '../app/coalesced-refresh.ts'
import { state } from '../app/state.ts'

export interface AgentDefinitionsStore {
  readonly agents: readonly AgentDefinition[]
  readonly issues: readonly AgentLoadIssue[]
  readonly loading: boolean
  readonly loaded: boolean
  readonly error: string | null
  refresh: () => Promise<void>
  save: (definition: AgentDefinition) => Promise<AgentDefinition>
  remove: (id: string) => Promise<void>
  setEnabled: (id: string, enabled: boolean) => Promise<void>
  importClaude: (paths: string[], scope: AgentScope) => Promise<void>
}

function createAgentDefinitions(): AgentDefinitionsStore {
  const data = shallowReactive({
    agents: [] as readonly AgentDefinition[],
    issues: [] as readonly AgentLoadIssue[],
    error: null as string | null,
    loaded: false,
  })
  const fail = (error: unknown) => (data.error = toErrorMessage(error))
  const { loading, refresh } = createCoalescedRefresh({
    load: () => invokeBackend('list_agent_definitions'),
    apply: ({ agents, issues }) => Object.assign(data, { agents, issues, error: null, loaded: true }),
    fail,
    clear: () => Object.assign(data, { agents: [], issues: [], error: null, loaded: false }),
  })
  const refreshQuietly = () => void refresh().catch(() => {})

  // Subscribes immediately, so that no change is missed. The list itself is loaded when the backend is ready.
  void subscribeBackendEvent('agent-definitions:changed', refreshQuietly).catch(fail)
  watch(
    () => state.ready,
    isReady => isReady && refreshQuietly(),
    { immediate: true },
  )

  async function change<T>(send: () => Promise<T>): Promise<T> {
    try {
      const reply = await send()
      // The change is already saved, so an error while reloading the list doesn't make it fail. `refresh` shows that error in the
      // list.
      await refresh().catch(() => {})
      return reply
    } catch (error) {
      fail(error)
      throw error
    }
  }
  return {
    get agents() {
      return data.agents
    },
    get issues() {
      return data.issues
    },
    get error() {
      return data.error
    },
    get loaded() {
      return data.loaded
    },
    get loading() {
      return loading.value
    },
    refresh,
    save: definition => change(() => invokeBackend('save_agent_definition', { definition })),
    async remove(id) {
      await change(() => invokeBackend('delete_agent_definition', { id }))
    },
    async setEnabled(id, enabled) {
      await change(() => invokeBackend('set_agent_enabled', { id, enabled }))
    },
    async importClaude(paths, scope) {
      await change(() => invokeBackend('import_claude_agents', { paths, scope }))
    },
  }
}

let store: AgentDefinitionsStore | undefined
export function useAgentDefinitions(): AgentDefinitionsStore {
  return (store ??= effectScope(true).run(createAgentDefinitions)!)
}
