import { useEventListener } from '@vueuse/core'
import { interactiveElementSelector } from '@/components/Common/card-click.ts'
import { SETTLE_MS } from '@/components/Common/Keyboard/haste.ts'

/**
 * A double click is meant for what its first click met. When that takes its row away, the second one must not press the same
 * button of the next row, which has slid under the pointer.
 */
export function useDoubleClickGuard(): void {
  let pressed: { control: Element | null; at: number } = { control: null, at: -Infinity }
  let isStray = false
  useEventListener(
    window,
    'mousedown',
    ({ detail, target, timeStamp }) => {
      const control = target instanceof Element ? target.closest(interactiveElementSelector) : null
      const hasMoved = control && pressed.control && control !== pressed.control
      isStray = detail > 1 && !!hasMoved && timeStamp - pressed.at < SETTLE_MS
      pressed = { control, at: timeStamp }
    },
    { capture: true },
  )
  useEventListener(
    window,
    ['click', 'dblclick'],
    event => {
      // Keys press a button without the pointer.
      if (!isStray || !event.detail) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
