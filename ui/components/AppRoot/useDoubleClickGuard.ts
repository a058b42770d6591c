import { useEventListener } from '@vueuse/core'
import { interactiveElementSelector } from '@/components/Common/card-click.ts'

/** Presses at one place that follow each other quicker are one movement of the hand. */
const DOUBLE_CLICK_MS = 300
const SAME_PLACE_PX = 5

function findControl(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null
  const found = target.closest(`${interactiveElementSelector}, [tabindex]`)
  return found instanceof HTMLLabelElement ? found.control : found
}
/** What the person read on a button. */
const nameOf = (control: Element | null) =>
  control instanceof HTMLButtonElement ? (control.ariaLabel ?? control.textContent) : null

/**
 * A double click is meant for what its first click met. When that takes its row away, the second one must not press the same
 * button of the next row, which has slid under the pointer, nor the same button once it says something else. Who goes on
 * after the second press works down a list on purpose.
 */
export function useDoubleClickGuard(): void {
  let met: Element | null = null
  let name: string | null = null
  let last = { clientX: 0, clientY: 0, timeStamp: -Infinity }
  let presses = 0
  // The page hears nothing else of a press on a button that is disabled for a moment.
  useEventListener(
    window,
    'pointerdown',
    event => {
      const { clientX, clientY, target, timeStamp } = event
      const isNear = Math.hypot(clientX - last.clientX, clientY - last.clientY) < SAME_PLACE_PX
      presses = isNear && timeStamp - last.timeStamp < DOUBLE_CLICK_MS ? presses + 1 : 1
      last = event
      if (presses > 1) return
      met = findControl(target)
      name = nameOf(met)
    },
    { capture: true },
  )
  useEventListener(
    window,
    ['click', 'dblclick'],
    event => {
      // Keys press a button without the pointer.
      if (presses !== 2 || !event.detail) return
      const control = findControl(event.target)
      // What waits for a double click may say something else after the first.
      const isOther = control !== met || (event.type === 'click' && nameOf(control) !== name)
      if (!control || !isOther) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
