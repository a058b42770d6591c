/** Texts of several lines, in which the key takes a word back as in a shell. One-line fields and lists are left by it. */
const MESSAGE = '[data-takes-words-back], textarea:not(.xterm-helper-textarea)'

export const isWordKey = ({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean =>
  ctrlKey && !altKey && !metaKey && !shiftKey && key.toLowerCase() === 'w'
export const isForWord = (event: KeyboardEvent): boolean =>
  isWordKey(event) && event.target instanceof Element && event.target.closest(MESSAGE) !== null

/** Editors do it themselves. */
export function takeWordBack(event: KeyboardEvent): void {
  const { target: field } = event
  if (!(field instanceof HTMLTextAreaElement)) return
  event.preventDefault()
  if (field.readOnly) return
  const { selectionEnd: end, selectionStart: start, value } = field
  const word = /\S*\s*$/.exec(value.slice(0, start))![0]
  if (start === end && !word) return
  // Only a key announces its change, and what was announced can be undone.
  field.dispatchEvent(new InputEvent('beforeinput', { inputType: 'deleteWordBackward', bubbles: true }))
  if (start === end) field.setSelectionRange(start - word.length, end)
  document.execCommand('delete')
}
