/** A field in which this key takes back a word, as in the command line of a terminal beside it. */
const FIELD = '[data-takes-words-back]'
/** Who takes several back may press once too often. */
const PAUSE_MS = 1000

export const isWordKey = ({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean =>
  ctrlKey && !altKey && !metaKey && !shiftKey && key.toLowerCase() === 'w'

let writtenAt = -Infinity
/** Whether there is a word to take back, or was just now. */
export function takesWordBack(event: KeyboardEvent): boolean {
  const field = isWordKey(event) && (event.target as Partial<Element>).closest?.(FIELD)
  if (!field) return false
  if (field.textContent) writtenAt = event.timeStamp
  return event.timeStamp - writtenAt < PAUSE_MS
}
