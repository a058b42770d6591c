/** A field in which this key takes back a word, as in the command line of a terminal beside it. */
const FIELD = '[data-takes-words-back], textarea:not(.xterm-helper-textarea)'
/** Who takes several back may press too often, also after a look at what is left. */
const PAUSE_MS = 2500
/** What comes to the front takes its time, too. */
const CLOSING_MS = 2000

export const isWordKey = ({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean =>
  ctrlKey && !altKey && !metaKey && !shiftKey && key.toLowerCase() === 'w'

let chosenTab: Element | null = null
/**
 * Who has just pressed a workspace tab means all of it, though the keyboard is in a field there. Once it is closed they mean
 * no other by that.
 */
export const isWholeTabMeant = (): boolean => chosenTab?.isConnected === true
export function notePressOn(target: EventTarget | null): void {
  closedAt = -Infinity
  chosenTab = target instanceof Element ? target.closest('[data-workspace-tab-id]') : null
}

let closedAt = -Infinity
/** Who closes one after the other means no word in what comes to the front. */
const isClosingOn = (): boolean => performance.now() - closedAt < CLOSING_MS
export const noteClosing = (): void => void (closedAt = performance.now())

let takenAt = -Infinity
/** Whether there is a word to take back, or was until the last few presses. */
export function takesWordBack(event: KeyboardEvent): boolean {
  const field = isWordKey(event) && (event.target as Partial<Element>).closest?.(FIELD)
  if (!field || isWholeTabMeant() || isClosingOn()) return false
  const text = field instanceof HTMLTextAreaElement ? field.value : field.textContent
  const isMeant = !!text || event.timeStamp - takenAt < PAUSE_MS
  if (isMeant) takenAt = event.timeStamp
  return isMeant
}
/** An editor does it itself. */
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
