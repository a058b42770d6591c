import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, ref } from 'vue'

/** Does what a person asks for, and keeps why it failed, to be told beside where they asked. */
export function useAttempt(): {
  pending: Ref<boolean>
  /** Empty when the last one went well. */
  error: Ref<string>
  /** Says whether it went well. */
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
