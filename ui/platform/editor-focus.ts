import type { Editor } from '@tiptap/vue-3'
import { nextTick, type ShallowRef, watch } from 'vue'

/**
 * Focuses a new text editor as soon as it is mounted. The editor's own autofocus comes one frame later. Until then, a dialog's
 * first button would have the focus, and a typed space would press it. The editor needs `autofocus: 'end'`, which puts the cursor
 * there.
 */
export function focusOnceMade(editor: ShallowRef<Editor | undefined>, isWanted = () => true): void {
  const focusMade = (made: Editor) => {
    made.options.autofocus = false
    if (!isWanted()) return
    focusInPage(made)
    // If a dialog opens around the editor, it moves the focus elsewhere. The editor then gets the focus back.
    setTimeout(() => {
      const holder = document.activeElement
      const around = holder === document.body ? holder : holder?.closest('[role="dialog"]')
      if (!made.isDestroyed && around?.contains(made.view.dom)) focusInPage(made)
    })
  }
  watch(editor, made => made && focusMade(made), { flush: 'post', once: true })
}
/** Focuses an editor. If it isn't in the document yet, waits for that, which can take two ticks. */
export function focusInPage(editor: Pick<Editor, 'isDestroyed' | 'view'>, ticks = 2): void {
  if (editor.isDestroyed) return
  if (editor.view.dom.isConnected) editor.view.focus()
  else if (ticks) void nextTick(() => focusInPage(editor, ticks - 1))
}
/**
 * Puts the cursor where it was. Every text editor must call this when it gets the focus. After `element.focus()`, the browser has
 * the cursor at the beginning of the text, and the editor itself would move it back only some milliseconds later. What is typed
 * before that would land at the beginning.
 */
export function restoreCursor(view: { dom: HTMLElement; focus: () => void }): void {
  // A press puts the cursor where the person pressed.
  if (!view.dom.matches(':active')) view.focus()
}

export const isInSight = (element: Element): boolean =>
  element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')
export const canHoldFocus = (element: HTMLElement): boolean =>
  (element.tabIndex >= 0 || element.hasAttribute('tabindex') || element.isContentEditable) &&
  !element.matches(':disabled') &&
  isInSight(element)

/** Removes the selection of text after the focus has moved. Not in an editor, where the selection is the cursor. */
export function unmarkText(): void {
  const selection = getSelection()
  const node = selection?.anchorNode
  const place = node instanceof Element ? node : node?.parentElement
  if (!place?.closest('[contenteditable="true"]')) selection?.removeAllRanges()
}
