import type { Task } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, ref, watch } from 'vue'

export interface TaskActionState {
  pending: Ref<boolean>
  /** Why the last write failed. */
  error: Ref<string | null>
  /** False when it failed. */
  run: (operation: (task: Task) => unknown) => Promise<boolean>
}

/** One field of a task: whether it is being written, and why that failed. */
export function useTaskActionState(task: () => Task): TaskActionState {
  const pending = ref(false)
  const error = ref<string | null>(null)
  watch(
    () => task().id,
    () => (error.value = null),
  )
  return {
    pending,
    error,
    async run(operation) {
      pending.value = true
      error.value = null
      try {
        await operation(task())
        return true
      } catch (failure) {
        error.value = toErrorMessage(failure)
        return false
      } finally {
        pending.value = false
      }
    },
  }
}
