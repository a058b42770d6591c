import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'

/** Tasks that somebody wanted to complete, and whose work they went to merge first. */
const wanted = new Map<string, () => void>()

/** With the merge such a task is done, unless it was moved meanwhile, for more work, say, or its approval withdrawn. */
export function completeOnceMerged({ tasks }: Pick<AppState, 'tasks'>, taskId: string): void {
  takeWantedCompletion(taskId)
  const unwatch = watch(
    () => {
      const { status, workflow } = findTaskById(tasks, taskId) ?? {}
      return `${status} ${workflow?.completion?.state}`
    },
    () => void takeWantedCompletion(taskId),
    { flush: 'sync' },
  )
  wanted.set(taskId, unwatch)
}
export function takeWantedCompletion(taskId: string): boolean {
  wanted.get(taskId)?.()
  return wanted.delete(taskId)
}
