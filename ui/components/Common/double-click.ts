import { useEventListener } from '@vueuse/core'
import { interactiveElementSelector } from './card-click.ts'

interface Press {
  /** The button or other control that a click operates. A click on a label operates the labelled control. */
  control: Element | null
  /** Words on a button, which say what it does. Another press may have changed them. */
  name: string
  /** Content of a button. The crosses of several files have the same icon, although each names its file. */
  content: string
  /** The dialog, menu or popover that contains the control, or the list of notices. */
  layer: Element | null
}
function readPress({ target }: Event): Press {
  const found = target instanceof Element ? target.closest(interactiveElementSelector) : null
  const control = found instanceof HTMLLabelElement ? (found.control ?? found) : found
  const isButton = control?.matches('button, [role="button"]')
  const name = isButton ? (control!.getAttribute('aria-label') ?? control!.textContent) : ''
  return {
    control,
    name,
    content: isButton ? control!.innerHTML : '',
    layer: control?.closest('[data-dismissable-layer], .velmora-toast-overlay') ?? null,
  }
}

/**
 * Ignores the second click of a double click if it would do something else than the first. Otherwise, a question that opens under
 * the pointer would be answered by the double click that has opened it, and a double click on a cross would also close what moves
 * there.
 */
export function useDoubleClicks(): void {
  let first: Press | undefined
  useEventListener(
    window,
    // The press before the click would focus the control, and Enter would then confirm the question.
    ['mousedown', 'click'],
    event => {
      const press = readPress(event)
      if (event.detail === 1) first = press
      if (event.detail < 2 || !press.control) return
      const isSame = press.control === first?.control && press.name === first?.name
      // Three and more quick clicks are meant, for example on the crosses of several files that move up one after the other. Another
      // button may follow the last cross, such as "Send".
      const isNext =
        event.detail > 2 &&
        press.control !== first?.control &&
        (press.name === first?.name || press.content === first?.content)
      if ((isSame || isNext) && press.layer === first?.layer) return
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )
}
