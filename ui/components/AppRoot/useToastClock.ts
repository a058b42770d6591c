import { watch } from 'vue'
import { useToastQueue } from '@/platform/backend-bridge.ts'

/**
 * A message under the pointer waits. When the last one is sent away by hand, the kit goes on waiting, and all later ones
 * would stay until the pointer has been there again.
 */
export function useToastClock(): void {
  const { toasts } = useToastQueue()
  watch(
    () => toasts.value.length > 0,
    isShown => {
      if (!isShown) return
      // By then the kit listens.
      setTimeout(() => {
        const list = document.querySelector('.velmora-toast-overlay')
        const isWatched = !document.hasFocus() || list?.matches(':hover, :focus-within')
        if (!isWatched) list?.dispatchEvent(new FocusEvent('focusout'))
      }, 100)
    },
  )
}
