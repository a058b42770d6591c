import { nextTick } from 'vue'

/**
 * Call before the text of a field is replaced from outside, for example by another window. The cursor stays in the word that is
 * being typed. If the person isn't typing, it moves to the end.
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
