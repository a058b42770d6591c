import { keyEventMatchesBinding } from './key-events.ts'

/**
 * Fields for longer texts, in which Ctrl+W deletes a word, as in a shell. In fields with a single line and in lists, it keeps its
 * usual meaning.
 */
const MESSAGE = '[data-takes-words-back], textarea:not(.xterm-helper-textarea)'

export const isWordKey = (event: KeyboardEvent): boolean => keyEventMatchesBinding(event, 'Ctrl+W')
export const isForWord = (event: KeyboardEvent): boolean =>
  isWordKey(event) && event.target instanceof Element && event.target.closest(MESSAGE) !== null

/** Deletes the word before the cursor in a textarea. Rich text editors do that themselves. */
export function takeWordBack(event: KeyboardEvent): void {
  const { target: field } = event
  if (!(field instanceof HTMLTextAreaElement)) return
  event.preventDefault()
  if (field.readOnly) return
  const { selectionEnd: end, selectionStart: start, value } = field
  const word = /\S*\s*$/.exec(value.slice(0, start))![0]
  if (start === end && !word) return
  // `execCommand` doesn't fire `beforeinput`, which the field needs for its own undo.
  field.dispatchEvent(new InputEvent('beforeinput', { inputType: 'deleteWordBackward', bubbles: true }))
  if (start === end) field.setSelectionRange(start - word.length, end)
  document.execCommand('delete')
}
