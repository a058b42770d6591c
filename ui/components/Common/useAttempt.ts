import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, ref } from 'vue'

/** Runs an action and keeps its error, to be shown next to the control. */
export function useAttempt(): {
  pending: Ref<boolean>
  /** Empty if the last action succeeded. */
  error: Ref<string>
  /** Resolves to false if the action failed. */
  attempt: (work: () => unknown) => Promise<boolean>
} {
  const pending = ref(false)
  const error = ref('')
  return {
    pending,
    error,
    async attempt(work) {
      pending.value = true
      error.value = ''
      try {
        await work()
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
