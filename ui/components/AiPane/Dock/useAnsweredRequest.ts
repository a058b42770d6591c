import { watch } from 'vue'
import { isOnRequest } from '@/commands/shortcuts/way-to-request.ts'

/**
 * Moves the focus away from a request as soon as it is answered. Text typed while the answer is being sent would no longer reach
 * it, and the focus would be lost when the request disappears.
 */
export function useAnsweredRequest(options: {
  open: () => string | undefined
  root: () => HTMLElement | null
  hasNext: () => boolean
  leave: () => unknown
}): void {
  function leaveRequest(): void {
    const holder = document.activeElement
    if (!isOnRequest(holder) || !options.root()?.contains(holder)) return
    if (options.hasNext()) holder!.closest<HTMLElement>('[data-shortcut-scope]')!.focus()
    else options.leave()
  }
  // Run at once (`sync`), while the request is still in the page. The browser removes the focus together with the request.
  watch(options.open, id => id === undefined && leaveRequest(), { flush: 'sync' })
}
