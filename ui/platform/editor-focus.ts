import type { Editor } from '@tiptap/vue-3'
import { nextTick, type ShallowRef, watch } from 'vue'

/**
 * For an editor with `autofocus: 'end'`, by which its caret begins there. It gets the keyboard, if it is wanted there, as
 * soon as it stands in the page: its own focus comes a frame later, when the person may be elsewhere, and until then a
 * dialog's first button has the keyboard, and a blank typed by then presses it.
 */
export function focusOnceMade(editor: ShallowRef<Editor | undefined>, isWanted = () => true): void {
  const focusMade = (made: Editor) => {
    made.options.autofocus = false
    if (!isWanted()) return
    focusInPage(made)
    // A dialog that opens around it gives the keyboard to a place of its own.
    setTimeout(() => {
      const holder = document.activeElement
      const around = holder === document.body ? holder : holder?.closest('[role="dialog"]')
      if (!made.isDestroyed && around?.contains(made.view.dom)) focusInPage(made)
    })
  }
  watch(editor, made => made && focusMade(made), { flush: 'post', once: true })
}
/** At once, or as soon as the frame has taken a new editor in, for which it needs two ticks. */
export function focusInPage(editor: Pick<Editor, 'isDestroyed' | 'view'>, ticks = 2): void {
  if (editor.isDestroyed) return
  if (editor.view.dom.isConnected) editor.view.focus()
  else if (ticks) void nextTick(() => focusInPage(editor, ticks - 1))
}
/**
 * For an editor's `onFocus`: a press on a chip gives it the keyboard, but leaves the caret in the field that was written in
 * before, and what is typed would go nowhere.
 */
export function takeCaret({ editor }: { editor: Pick<Editor, 'isDestroyed' | 'isFocused' | 'view'> }): void {
  setTimeout(() => {
    if (editor.isDestroyed || !editor.isFocused) return
    if (!editor.view.dom.contains(getSelection()?.anchorNode ?? null)) editor.view.focus()
  })
}

export const isInSight = (element: Element): boolean =>
  element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')
export const canHoldFocus = (element: HTMLElement): boolean =>
  (element.tabIndex >= 0 || element.hasAttribute('tabindex') || element.isContentEditable) &&
  !element.matches(':disabled') &&
  isInSight(element)

/** Once it has gone elsewhere. By then the keyboard may be in an editor, which writes where the page's selection is. */
export function unmarkText(): void {
  const selection = getSelection()
  const node = selection?.anchorNode
  const place = node instanceof Element ? node : node?.parentElement
  if (!place?.closest('[contenteditable="true"]')) selection?.removeAllRanges()
}
