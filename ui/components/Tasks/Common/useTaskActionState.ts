import type { Task } from '@shared/contract/task-records.ts'
import { type Ref, watch } from 'vue'
import { useAttempt } from '@/components/Common/useAttempt.ts'

export interface TaskActionState {
  pending: Ref<boolean>
  /** Why the last write failed. */
  error: Ref<string>
  /** False when it failed. */
  run: (operation: (task: Task) => unknown) => Promise<boolean>
}

/** One field of a task: whether it is being written, and why that failed. */
export function useTaskActionState(task: () => Task): TaskActionState {
  const { attempt, error, pending } = useAttempt()
  watch(
    () => task().id,
    () => (error.value = ''),
  )
  return { pending, error, run: operation => attempt(() => operation(task())) }
}
