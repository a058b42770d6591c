/*
 * Offers the background tasks of a thread for lists, counters and single turns, and lets a person
 * stop one. Everything derives from one filtered list, so a task that isn't meant for the list is
 * missing from the counts, from its turn and from the running commands too. Stopping goes to the
 * backend, and the entries change only once the session in the store does.
 */
import type { AiBackgroundTask } from '@shared/ai/thread-work.ts'
import { computed, type ComputedRef, type Ref } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useStoppingIds } from './useStoppingIds.ts'

export interface AiBackgroundTasks {
  entries: ComputedRef<readonly AiBackgroundTask[]>
  counts: ComputedRef<{ total: number; running: number }>
  forTurn: (turnId: string) => AiBackgroundTask[]
  /** Whether a tool call's command still runs, although the turn has ended. */
  outlastsTurn: (toolCallId: string) => boolean
  stopping: Readonly<Ref<ReadonlySet<string>>>
  stop: (taskId: string) => Promise<void>
}

export function useAiBackgroundTasks(sessionKey: () => string | null | undefined): AiBackgroundTasks {
  const { state } = useVelmora()
  const session = computed(() => state.aiSessions[sessionKey() ?? ''])
  const entries = computed(() =>
    (session.value?.backgroundTasks ?? []).filter(
      ({ showInList, taskType }) => showInList && taskType !== 'turn',
    ),
  )
  const running = computed(() => entries.value.filter(task => task.state === 'running'))
  const { stopOnce, stopping } = useStoppingIds(sessionKey, () => running.value.map(({ id }) => id))
  return {
    entries,
    counts: computed(() => ({ total: entries.value.length, running: running.value.length })),
    forTurn: turnId => entries.value.filter(({ anchorTurnId }) => anchorTurnId === turnId),
    // Answers from the running tasks alone, so it turns false as soon as the task has another
    // state, and is false for an id without a task.
    outlastsTurn: id => running.value.some(({ toolCallId }) => toolCallId === id),
    stopping,
    async stop(taskId) {
      const threadId = session.value?.threadId
      // Looked up again at the time of the call: a task that has ended meanwhile, or that can't be
      // stopped, is passed over without a request to the backend.
      const task = running.value.find(({ id }) => id === taskId)
      if (threadId && task?.canStop)
        await stopOnce(taskId, () => invokeBackend('stop_ai_background_task', { threadId, taskId }))
    },
  }
}
