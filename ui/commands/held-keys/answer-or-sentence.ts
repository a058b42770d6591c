import { canHoldFocus } from '@/platform/editor-focus.ts'
import { isUnread, noteAnswer, takeComing, tellTooSoon } from '../shortcuts/answer-too-soon.ts'
import { keyEventMatchesBinding } from '../shortcuts/key-events.ts'
import { isEditableElement } from '../shortcuts/scope-resolution.ts'
import { useShortcutBindings } from '../shortcuts/shortcut-labels.ts'
import { edit, findHolder, insert, isCommand, isLetter, passedOn } from './waiting-words.ts'

// On what an agent asks a digit is an answer. Who only has the keyboard there because something else has closed or opened may as
// well begin a sentence with a number: the digit waits for a moment, and with what follows it all of it is for the prompt.

const REQUEST = '[data-shortcut-scope="aiPendingInput"]:not([data-by-hand])'
const THREAD = '[data-ai-thread-surface]'
const PROMPT = '[data-shortcut-scope="aiPanePrompt"] [role="textbox"]'
/** In a sentence the next letter comes sooner. */
const ALONE_MS = 350
/** From the prompt or another answer. With a modifier they lead to a pane, whatever that shows. */
const LEADS = /^(?:Escape|Tab|Arrow)/

/** The last key; null after a press by hand. */
let before: KeyboardEvent | null = null
export const noteHand = (): void => void (before = null)
function asksForRequest(event: KeyboardEvent): boolean {
  const binding = useShortcutBindings().value.focusAiPendingInput
  return !!binding && keyEventMatchesBinding(event, binding)
}
const hasLedToRequest = (event: KeyboardEvent) =>
  (LEADS.test(event.key) && !isCommand(event)) || asksForRequest(event)
/** Whoever does has seen it, or knows that it comes. */
export const hasAskedForRequest = (): boolean => before !== null && asksForRequest(before)
/** The last key was one that leads to what is asked, not to the pane in which that happens to stand. */
export const hasGoneToRequest = (): boolean => before !== null && hasLedToRequest(before)

let held: {
  press: KeyboardEvent
  place: HTMLElement
  text: string
  /** It was pressed where the key to requests has found none: by itself it answers only what is just coming. */
  coming: Promise<HTMLElement | null> | null
} | null = null
let timer: ReturnType<typeof setTimeout> | undefined

function end(): void {
  clearTimeout(timer)
  const digit = held
  held = null
  if (!digit) return
  const { coming, place, press, text } = digit
  const answer = (request: HTMLElement | null) => {
    if (!request || findHolder() !== request) return
    if (isUnread(press.timeStamp)) return tellTooSoon()
    noteAnswer()
    const again = new KeyboardEvent(press.type, press)
    passedOn.add(again)
    request.dispatchEvent(again)
  }
  if (coming && text.length === 1) return void coming.then(answer)
  if (findHolder() !== place && !coming) return
  if (text.length !== 1) write(place, text)
  else answer(place)
}
function write(place: HTMLElement, text: string): void {
  const field = isEditableElement(place) ? place : place.closest(THREAD)?.querySelector<HTMLElement>(PROMPT)
  if (!text || !field || !canHoldFocus(field)) return
  field.focus({ preventScroll: true })
  insert(text)
}

export function isPerhapsSentence(event: KeyboardEvent): boolean {
  const { key, repeat } = event
  const last = before
  before = event
  if (held) {
    // Right behind a number no word begins: that is what they write once they have answered.
    const isNextSentence = held.text.length === 1 && /\p{L}/u.test(key)
    if (isNextSentence || (!isLetter(event) && key !== 'Backspace')) {
      end()
      return false
    }
    held.text = edit(held.text, key)
    clearTimeout(timer)
    if (/^\d*$/.test(held.text)) timer = setTimeout(end, ALONE_MS)
    else {
      const { place, text } = held
      held = null
      write(place, text)
    }
    return true
  }
  const place = findHolder() as HTMLElement
  if (!/^\d$/.test(key) || repeat || isCommand(event)) return false
  const coming = takeComing(event)
  if (!coming && (!place.matches(REQUEST) || (last && hasLedToRequest(last)))) return false
  held = { press: event, place, text: key, coming }
  timer = setTimeout(end, ALONE_MS)
  return true
}
