/*
 * Joins a thread's own subagents and the agent runs it has started into one tree, and derives the
 * flat list, the counters and the pending requests from it. Each entry carries the key of the
 * session that owns it, which decides where its requests are looked up and which thread is named
 * when it is stopped. All of it is computed from the sessions in the store, so nothing here has to
 * be refreshed by hand.
 */
import type { PendingPermission, PendingQuestion } from '@shared/ai/session-records.ts'
import type { AiSubagent } from '@shared/ai/session-records.ts'
import { computed, type ComputedRef, type Ref } from 'vue'
import {
  agentRunEntry,
  buildRunTree,
  flattenRunTree,
  type AiRunTreeEntry,
  type RunTreeNode,
  subagentEntry,
} from '@/model/ai/runs/run-tree.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useStoppingIds } from './useStoppingIds.ts'

export interface RunCounts {
  total: number
  running: number
  needsYou: number
  idle: number
}
export interface AiRunTree {
  subagents: ComputedRef<readonly AiSubagent[]>
  tree: ComputedRef<readonly RunTreeNode[]>
  entries: ComputedRef<readonly AiRunTreeEntry[]>
  listed: ComputedRef<boolean>
  counts: ComputedRef<RunCounts>
  pendingFor: (sessionId: string) => { permissions: PendingPermission[]; questions: PendingQuestion[] }
  needsYou: (sessionId: string) => boolean
  stop: (sessionId: string) => Promise<void>
  stopping: Readonly<Ref<ReadonlySet<string>>>
}

/** The subagents of a thread and the other agents that it has called, including those that these have called in turn. */
export function useAiRunTree(sessionKey: () => string | null | undefined): AiRunTree {
  const { state } = useVelmora()
  const sessionAt = (key: string | null | undefined) => (key ? state.aiSessions[key] : undefined)
  // The key is handed on to the entry as its owner. A session that isn't in the store simply has
  // no runs.
  const runsOf = (key: string) => (sessionAt(key)?.agentRuns ?? []).map(run => agentRunEntry(run, key))

  const subagents = computed(() => sessionAt(sessionKey())?.subagents ?? [])
  const tree = computed(() => {
    const key = sessionKey()
    if (!key) return []
    const own = [...subagents.value.map(subagent => subagentEntry(subagent, key)), ...runsOf(key)]
    // Only agent runs are followed further, through the session of the thread they run in.
    // Subagents get no children here.
    return buildRunTree(own, ({ run }) => (run ? runsOf(`ai:${run.threadId}`) : []))
  })
  const entries = computed(() => flattenRunTree(tree.value))
  const find = (sessionId: string) => entries.value.find(entry => entry.sessionId === sessionId)

  const pendingFor: AiRunTree['pendingFor'] = sessionId => {
    // Requests are kept in the session that owns the entry, which for a nested run is another one
    // than this thread. An id that isn't in the tree is looked up in this thread's session.
    const owner = sessionAt(find(sessionId)?.ownerSessionKey ?? sessionKey())
    const isMeant = (request: { subagentSessionId?: string }) => request.subagentSessionId === sessionId
    return {
      permissions: owner?.pendingPermissions.filter(isMeant) ?? [],
      questions: owner?.pendingQuestions.filter(isMeant) ?? [],
    }
  }
  const needsYou = (sessionId: string) => {
    const { permissions, questions } = pendingFor(sessionId)
    const own = subagents.value.find(subagent => subagent.sessionId === sessionId)
    const run = find(sessionId)?.run
    // A run that has an outcome no longer waits for an answer, even if its question is still set.
    const isAsking = !!run?.asks && !run.outcome
    return permissions.length + questions.length > 0 || isAsking || own?.state?.kind === 'requiresAction'
  }
  const { stopOnce, stopping } = useStoppingIds(sessionKey, () =>
    entries.value.flatMap(({ sessionId, state: now }) => (now?.kind === 'running' ? [sessionId] : [])),
  )
  return {
    subagents,
    tree,
    entries,
    listed: computed(() => entries.value.length > 0),
    counts: computed(() => {
      const counts = { total: entries.value.length, running: 0, needsYou: 0, idle: 0 }
      for (const { sessionId, state: now } of entries.value) {
        // The first match wins, so an entry that runs and has a pending question counts as needing
        // the person, not as running. Entries in other states count only towards the total: one
        // asking, one running, one idle and one in another state give 4, 1, 1 and 1.
        if (needsYou(sessionId) || now?.kind === 'requiresAction') counts.needsYou++
        else if (now?.kind === 'running') counts.running++
        else if (now?.kind === 'idle') counts.idle++
      }
      return counts
    }),
    pendingFor,
    needsYou,
    stopping,
    async stop(sessionId) {
      const session = sessionAt(sessionKey())
      if (!session) return
      const entry = find(sessionId)
      // A run is stopped through the thread that called it, a subagent through this thread. An id
      // without an entry is treated as a subagent.
      await stopOnce(sessionId, () =>
        entry?.run
          ? invokeBackend('stop_agent_run', {
              threadId: sessionAt(entry.ownerSessionKey)!.threadId,
              runId: entry.run.runId,
            })
          : invokeBackend('stop_ai_subagent_thread', {
              threadId: session.threadId,
              subagentSessionId: sessionId,
            }),
      )
    },
  }
}
