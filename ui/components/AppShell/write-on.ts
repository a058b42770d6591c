import { useEventListener } from '@vueuse/core'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'

const PLACES = '[data-shortcut-pane], [role="dialog"]'
const MENUS = '[role="menu"], [role="listbox"]'

/**
 * Who leaves a sentence to press a button beside it goes on writing there: on the button each blank would press it again,
 * and in its menu the words would choose something. Blank and Enter still belong to the button.
 */
export function useWriteOn(): void {
  let left: { field: HTMLElement; caret: Range | null } | null = null

  function press({ target }: Event): void {
    if (!(target instanceof Element) || target.closest(MENUS)) return
    if (!target.closest('button')) left = null
    else if (document.activeElement instanceof HTMLElement && isEditableElement(document.activeElement)) {
      const selection = getSelection()
      left = {
        field: document.activeElement,
        caret: selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null,
      }
    }
  }
  function goBack(event: KeyboardEvent): void {
    const { altKey, ctrlKey, isComposing, key, metaKey } = event
    // Who walks on from the button by keyboard means the buttons.
    if (key === 'Tab') left = null
    if (!left || altKey || ctrlKey || metaKey || isComposing || !/^\p{L}$/u.test(key)) return
    const { caret, field } = left
    const holder = document.activeElement
    if (!(holder instanceof HTMLButtonElement)) return
    if (!holder.closest(PLACES)?.contains(field) || !field.checkVisibility() || field.closest('[inert]'))
      return
    field.focus()
    const selection = getSelection()
    // An editor begins at its start when it lost its place.
    if (caret && field.isContentEditable && field.contains(caret.startContainer)) {
      selection?.removeAllRanges()
      selection?.addRange(caret)
    }
    event.stopImmediatePropagation()
  }
  useEventListener(window, 'pointerdown', press, { capture: true })
  useEventListener(window, 'keydown', goBack, { capture: true })
}
