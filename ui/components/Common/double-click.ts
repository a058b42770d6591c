import { useEventListener } from '@vueuse/core'
import { interactiveElementSelector } from './card-click.ts'

/** The button or other control that a click operates. A click on a label operates the labelled control. */
function findControl({ target }: Event): Element | null {
  const control = target instanceof Element ? target.closest(interactiveElementSelector) : null
  return control instanceof HTMLLabelElement ? (control.control ?? control) : control
}
/** The dialog, menu or popover that contains the control, or the list of notices. */
const findLayer = (control: Element | null) =>
  control?.closest('[data-dismissable-layer], .velmora-toast-overlay') ?? null

/**
 * Ignores the second click of a double click on another control than the first. Otherwise, a question that opens under the pointer
 * would be answered by the double click that has opened it, and a double click on a cross would also close what moves there.
 */
export function useDoubleClicks(): void {
  let first: Element | null = null
  let firstLayer: Element | null = null
  useEventListener(
    window,
    // The press before the click would focus the control, and Enter would then confirm the question.
    ['mousedown', 'click'],
    event => {
      const control = findControl(event)
      const layer = findLayer(control)
      if (event.detail === 1) [first, firstLayer] = [control, layer]
      if (event.detail < 2 || !control || control === first) return
      // Further quick clicks are meant, for example on one cross after the other. But nobody has read a new question by then.
      if (event.detail > 2 && layer === firstLayer) return
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )
}
