import { watch } from 'vue'
import { READ_MS } from '@/components/Common/Keyboard/haste.ts'

/**
 * The list follows the thread beside it, also when somebody only answers that: who is on the way to a file then would stage
 * another one. Leaves such presses out; `place` says whose files are shown.
 */
export function useExchangedList(place: () => string | undefined): (event: MouseEvent) => void {
  let since = -Infinity
  watch(place, () => (since = performance.now()), { flush: 'post' })
  return event => {
    // What only opens a list is for whatever is shown by then.
    const isOnButton =
      event.target instanceof Element && event.target.closest('button:not([data-by-hand])') !== null
    // Keys press by a click alone.
    if (!isOnButton || event.detail === 0 || event.timeStamp - since > READ_MS) return
    event.preventDefault()
    event.stopPropagation()
  }
}
