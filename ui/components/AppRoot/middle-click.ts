import { useEventListener } from '@vueuse/core'
import { interactiveElementSelector } from '@/components/Common/card-click.ts'
import { withPaneActivation } from '@/store/workspace/panes/pane-activation.ts'

const editable = '[contenteditable]:not([contenteditable="false"])'
const disabled = `[inert], [disabled], [aria-disabled="true"], [data-disabled], ${editable}`

/** The element that a middle click opens in a pane; null if the click was on another control inside it. */
function middleClickPaneOpenTarget({ button, target }: MouseEvent): HTMLElement | null {
  if (button !== 1 || !(target instanceof Element) || target.closest(editable)) return null
  const opener = target.closest<HTMLElement>('[data-pane-open], .pane-open-target')
  if (!opener || opener.dataset.paneOpen === 'false' || opener.closest(disabled)) return null
  const control = target.closest(interactiveElementSelector)
  return control && control !== opener && opener.contains(control) ? null : opener
}

/**
 * A middle click opens an element in a new tab, with Shift as the active one. As `mouseup` is handled, the browser doesn't paste
 * as well.
 */
export function useMiddleClick(): void {
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'auxclick'] as const)
    useEventListener(
      document,
      type,
      event => {
        const target = middleClickPaneOpenTarget(event)
        if (!target) return
        event.preventDefault()
        event.stopPropagation()
        if (type === 'auxclick') openInNewTab(target, event.shiftKey)
      },
      { capture: true },
    )
}

function openInNewTab(target: HTMLElement, focus: boolean): void {
  // Stop the event at this element, so that the row or card around it doesn't react as well.
  const boundary = target.closest('[data-pane-open-delegate]') ?? target
  const stop = (event: Event) => event.stopPropagation()
  boundary.addEventListener('click', stop)
  const click = new MouseEvent('click', { bubbles: true, cancelable: true })
  withPaneActivation({ focus }, () => target.dispatchEvent(click))
  boundary.removeEventListener('click', stop)
}
