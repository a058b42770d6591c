import { nextTick } from 'vue'

/**
 * For a text that has just changed, around the caret of the field that is still to show it: who writes there goes on in their word, who
 * only waits there goes on at its end.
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
