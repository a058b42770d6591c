import type { Task } from '@shared/contract/task-records.ts'
import { type Ref, watch } from 'vue'
import { useAttempt } from '@/components/Common/useAttempt.ts'

export interface TaskActionState {
  pending: Ref<boolean>
  error: Ref<string>
  /** Runs an operation. Returns false if it has failed. */
  run: (operation: (task: Task) => unknown) => Promise<boolean>
}

export function useTaskActionState(task: () => Task): TaskActionState {
  const { attempt, error, pending } = useAttempt()
  watch(
    () => task().id,
    () => (error.value = ''),
  )
  return { pending, error, run: operation => attempt(() => operation(task())) }
}
