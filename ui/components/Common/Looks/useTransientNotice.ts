/*
 * Holds a message that disappears after four seconds, or stays until then if its scope ends first.
 */
import { onScopeDispose, type Ref, ref } from 'vue'

const SHOWN_MS = 4000

export function useTransientNotice(): {
  message: Readonly<Ref<string | null>>
  flash: (text: string) => void
} {
  const message = ref<string | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(timer))
  return {
    message,
    flash(text) {
      // Otherwise the timer of an earlier text would remove this one too soon.
      clearTimeout(timer)
      message.value = text
      timer = setTimeout(() => (message.value = null), SHOWN_MS)
    },
  }
}
