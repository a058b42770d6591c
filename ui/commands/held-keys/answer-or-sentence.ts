import { canHoldFocus } from '@/platform/editor-focus.ts'
import { isUnread, tellTooSoon } from '../shortcuts/focus-opened-request.ts'
import { keyEventMatchesBinding } from '../shortcuts/key-events.ts'
import { useShortcutBindings } from '../shortcuts/shortcut-labels.ts'
import { edit, findHolder, insert, isCommand, isLetter, passedOn } from './waiting-words.ts'

// On what an agent asks a digit is an answer. Who only has the keyboard there because something else has closed or opened may as
// well begin a sentence with a number: the digit waits for a moment, and with the next letter all of it is for the prompt.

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
function hasLedToRequest(event: KeyboardEvent): boolean {
  const binding = useShortcutBindings().value.focusAiPendingInput
  return (LEADS.test(event.key) && !isCommand(event)) || (!!binding && keyEventMatchesBinding(event, binding))
}

let held: { press: KeyboardEvent; request: HTMLElement; text: string; isUnread: boolean } | null = null
let timer: ReturnType<typeof setTimeout> | undefined

function end(): void {
  clearTimeout(timer)
  const digit = held
  held = null
  if (!digit || findHolder() !== digit.request) return
  const { press, request, text } = digit
  if (text.length !== 1) write(request, text)
  else if (digit.isUnread) tellTooSoon()
  else {
    const again = new KeyboardEvent(press.type, press)
    passedOn.add(again)
    request.dispatchEvent(again)
  }
}
function write(request: HTMLElement, text: string): void {
  const prompt = request.closest(THREAD)?.querySelector<HTMLElement>(PROMPT)
  if (!text || !prompt || !canHoldFocus(prompt)) return
  prompt.focus({ preventScroll: true })
  insert(text)
}

export function isPerhapsSentence(event: KeyboardEvent): boolean {
  const { key, repeat } = event
  const last = before
  before = event
  if (held) {
    if (!isLetter(event) && key !== 'Backspace') {
      end()
      return false
    }
    held.text = edit(held.text, key)
    clearTimeout(timer)
    if (/^\d*$/.test(held.text)) timer = setTimeout(end, ALONE_MS)
    else {
      const { request, text } = held
      held = null
      write(request, text)
    }
    return true
  }
  const request = findHolder() as HTMLElement
  if (!/^\d$/.test(key) || repeat || isCommand(event) || !request.matches(REQUEST)) return false
  if (last && hasLedToRequest(last)) return false
  held = { press: event, request, text: key, isUnread: isUnread() }
  timer = setTimeout(end, ALONE_MS)
  return true
}
