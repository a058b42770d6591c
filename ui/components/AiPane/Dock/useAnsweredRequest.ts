import { watch } from 'vue'
import { isOnRequest } from '@/commands/shortcuts/way-to-request.ts'

/**
 * Moves the focus away from a request as soon as that is answered: what is typed while the answer is on its way is no part of it,
 * and the request would take the focus along as it goes.
 */
export function useAnsweredRequest(options: {
  /** What identifies the request that still wants an answer. */
  open: () => string | undefined
  /** The part of the thread in which requests are drawn. */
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
  // The request must still be drawn, or the focus would be nowhere.
  watch(options.open, id => id === undefined && leaveRequest(), { flush: 'sync' })
}
