import type { Editor } from '@tiptap/vue-3'
import { nextTick, type ShallowRef, watch } from 'vue'

/**
 * Gives the keyboard to an editor as soon as it stands in the page. Its own focus comes a frame later; until then a
 * dialog's first button has the keyboard, and a blank typed by then presses it.
 */
export function focusOnceMade(editor: ShallowRef<Editor | undefined>): void {
  watch(
    editor,
    async made => {
      // The frame takes the editor in on this very tick.
      await nextTick()
      if (made && !made.isDestroyed) made.view.focus()
    },
    { flush: 'post', once: true },
  )
}
