import { nextTick } from 'vue'

/**
 * Keeps the cursor in a text field whose text is about to be replaced, as by another window: within the word that is being typed,
 * or at the end if the person isn't typing.
 */
export function keepCaret(before: string, after: string, isWriting: boolean): void {
  if (typeof document === 'undefined') return
  const field = document.activeElement
  if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return
  const { selectionEnd: end, selectionStart: start, value } = field
  if (value !== before || start === null || end === null) return
  if (!isWriting && start === before.length) return
  const place = (at: number) =>
    after.startsWith(before.slice(0, at)) ? at : Math.max(0, after.length - (before.length - at))
  void nextTick(() => {
    if (field.value === after) field.setSelectionRange(place(start), place(end))
  })
}
