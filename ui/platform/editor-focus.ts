import type { Editor } from '@tiptap/vue-3'
import { nextTick, type ShallowRef, watch } from 'vue'

/**
 * Focuses a new editor as soon as it is mounted; it needs `autofocus: 'end'`, which puts the cursor there. The editor's own
 * autofocus comes one frame later. Until then a dialog's first button would have the focus, and a typed space would press it.
 */
export function focusOnceMade(editor: ShallowRef<Editor | undefined>, isWanted = () => true): void {
  const focusMade = (made: Editor) => {
    made.options.autofocus = false
    if (!isWanted()) return
    focusInPage(made)
    // A dialog that opens around the editor moves the focus to an element of its own.
    setTimeout(() => {
      const holder = document.activeElement
      const around = holder === document.body ? holder : holder?.closest('[role="dialog"]')
      if (!made.isDestroyed && around?.contains(made.view.dom)) focusInPage(made)
    })
  }
  watch(editor, made => made && focusMade(made), { flush: 'post', once: true })
}
/** Focuses an editor now or when it is in the document, which can take two ticks. */
export function focusInPage(editor: Pick<Editor, 'isDestroyed' | 'view'>, ticks = 2): void {
  if (editor.isDestroyed) return
  if (editor.view.dom.isConnected) editor.view.focus()
  else if (ticks) void nextTick(() => focusInPage(editor, ticks - 1))
}
/**
 * For an editor's `onFocus`. Clicking a chip focuses the editor but leaves the cursor in the previous field, so typed text would
 * be lost.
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

/** Clears the text selection after the focus has moved. Skipped in an editor, whose cursor is the selection. */
export function unmarkText(): void {
  const selection = getSelection()
  const node = selection?.anchorNode
  const place = node instanceof Element ? node : node?.parentElement
  if (!place?.closest('[contenteditable="true"]')) selection?.removeAllRanges()
}
