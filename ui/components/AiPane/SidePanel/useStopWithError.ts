import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, ref, watch } from 'vue'

/** Stops the item that `key` identifies. An error is shown until the key changes. */
export function useStopWithError(
  key: () => string,
  work: () => Promise<void> | undefined,
): { error: Ref<string>; stop: () => Promise<void> } {
  const error = ref('')
  watch(key, () => (error.value = ''))
  return {
    error,
    async stop() {
      const stopped = key()
      error.value = ''
      try {
        await work()
      } catch (failure) {
        if (key() === stopped) error.value = toErrorMessage(failure)
      }
    },
  }
}
