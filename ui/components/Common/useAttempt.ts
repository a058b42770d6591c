/*
 * Runs an action and turns its failure into a message and the result false, so callers need no
 * `try` of their own.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, ref } from 'vue'

export function useAttempt(): {
  pending: Ref<boolean>
  error: Ref<string>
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
        // Awaiting inside the `try` catches rejected promises as well as direct throws.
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
