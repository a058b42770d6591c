import { useEventListener } from '@vueuse/core'
import { interactiveElementSelector } from '@/components/Common/card-click.ts'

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
 * button of the next row, which has slid under the pointer, nor the same button once it says something else. Who presses a
 * third time works down a list on purpose.
 */
export function useDoubleClickGuard(): void {
  let before: Element | null = null
  let nameBefore: string | null = null
  let pressed: Element | null = null
  let name: string | null = null
  // The page hears nothing else of a press on a button that is disabled for a moment.
  useEventListener(
    window,
    'pointerdown',
    ({ target }) => {
      ;[before, nameBefore] = [pressed, name]
      pressed = findControl(target)
      name = nameOf(pressed)
    },
    { capture: true },
  )
  useEventListener(
    window,
    ['click', 'dblclick'],
    event => {
      if (event.detail !== 2) return
      const control = findControl(event.target)
      // What waits for a double click may say something else after the first.
      const isOther = control !== before || (event.type === 'click' && nameOf(control) !== nameBefore)
      if (!control || !isOther) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
}
