import type { Editor } from '@tiptap/vue-3'
import { nextTick, type ShallowRef, watch } from 'vue'

/**
 * Gives the keyboard to an editor as soon as it stands in the page. Its own focus comes a frame later; until then a
 * dialog's first button has the keyboard, and a blank typed by then presses it.
 */
export function focusOnceMade(editor: ShallowRef<Editor | undefined>): void {
  watch(editor, made => made && focusInPage(made), { flush: 'post', once: true })
}
/** At once, or as soon as the frame has taken a new editor in, for which it needs two ticks. */
export function focusInPage(editor: Editor, ticks = 2): void {
  if (editor.isDestroyed) return
  if (editor.view.dom.isConnected) editor.view.focus()
  else if (ticks) void nextTick(() => focusInPage(editor, ticks - 1))
}
