import type { Task } from '@shared/contract/task-records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'

/** The thread in which the agent at work on a task asks something. */
export function findAskingThread(
  state: AppState,
  { workflow }: Task,
): ReturnType<typeof resolveAiThreadEntry> | null {
  const { state: workState, step, threads } = workflow
  const ids = workState === 'awaitingInput' && step ? threads[step] : []
  const id = ids.findLast(known => state.aiThreadSummaries[known]?.pending.length)
  return id ? resolveAiThreadEntry(state, id) : null
}
