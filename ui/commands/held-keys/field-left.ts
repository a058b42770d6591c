import { FIELDS, findPlace, keepFree } from '@/platform/hand.ts'
import { expectField, findFields, findHolder, SHELLS, textOf } from './waiting-words.ts'

// Who closes the window in the middle of a sentence opens it and writes on at once. Here stands in which field that was: the
// keyboard is kept free for it until its words are back, and what is typed by then follows them.

const KEY = 'velmora:field-left'
const INBOX = '[data-inbox-overlay]'
const LOOK_AGAIN_MS = 40
/** What stands around it is drawn, and it still isn't there: it was open for a moment only, such as to rename something. */
const MISSING_MS = 5000
/** Its words come with it, or a moment later. What was only looked for isn't kept. */
const WORDS_MS = 1500
/** What is drawn around it may ask for the keyboard as well. */
const SETTLE_MS = 1500

interface LeftField {
  place: string
  name: string
  /** Among those that are called the same, and hold words if it does. */
  index: number
  isWritten: boolean
}
const nameOf = (field: Element): string =>
  field.getAttribute('aria-label') ??
  (field as HTMLInputElement).labels?.[0]?.textContent.trim() ??
  field.getAttribute('placeholder') ??
  field.tagName
/** What it shows has another pane each time. */
function describePlace(field: Element): string | null {
  if (field.closest(INBOX)) return INBOX
  const place = findPlace(field) as HTMLElement | null
  if (place?.dataset.paneId) return `[data-pane-id="${CSS.escape(place.dataset.paneId)}"]`
  const attribute = ['data-shortcut-scope', 'data-window-part'].find(name => place?.hasAttribute(name))
  return attribute ? `[${attribute}="${place!.getAttribute(attribute)}"]` : null
}
const isWritten = (field: Element) => textOf(field).trim() !== ''
const findAlike = (place: Element, name: string, hasWords: boolean) =>
  findFields(place).filter(field => nameOf(field) === name && (!hasWords || isWritten(field)))

function describeField(): LeftField | null {
  const field = findHolder().closest(FIELDS)
  const selector = field && !field.closest(SHELLS) && describePlace(field)
  const place = selector ? field.closest(selector) : null
  if (!field || !selector || !place) return null
  const [name, hasWords] = [nameOf(field), isWritten(field)]
  return {
    place: selector,
    name,
    index: findAlike(place, name, hasWords).indexOf(field),
    isWritten: hasWords,
  }
}
function takeStored(): LeftField | null {
  try {
    const stored = JSON.parse(localStorage.getItem(KEY) ?? 'null') as LeftField | null
    localStorage.removeItem(KEY)
    return stored
  } catch {
    return null
  }
}
function store(): void {
  const field = describeField()
  try {
    if (field) localStorage.setItem(KEY, JSON.stringify(field))
  } catch {}
}

/** Writing goes on behind the last word. */
function enter(field: HTMLElement): void {
  field.focus({ preventScroll: true })
  field.scrollIntoView({ block: 'nearest' })
  const { editor } = field as { editor?: { commands: { focus: (at: 'end') => void } } }
  if (editor) editor.commands.focus('end')
  else if (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) {
    const { length } = field.value
    // Numbers and the like have no caret to set.
    if (field.selectionStart !== null) field.setSelectionRange(length, length)
  }
}

/** `returnAtOnce` gives the keyboard to the pane in use, if the field doesn't come back. */
export function goOnInLeftField(returnAtOnce: () => void): void {
  window.addEventListener('pagehide', store)
  const left = takeStored()
  if (!left) return
  let field: HTMLElement | null = null
  let placeAt = Infinity
  let fieldAt = Infinity
  const giveBack = keepFree(taker => taker === field)
  const awaited = expectField(holder => holder === field)

  function find(): HTMLElement | null {
    const place = document.querySelector(left!.place)
    const now = performance.now()
    if (!place?.checkVisibility()) return null
    placeAt = Math.min(placeAt, now)
    const alike = findAlike(place, left!.name, false) as HTMLElement[]
    if (alike.length) fieldAt = Math.min(fieldAt, now)
    const written = left!.isWritten ? alike.filter(isWritten) : alike
    return (
      written[left!.index] ?? (now - fieldAt > WORDS_MS ? (written[0] ?? alike[left!.index] ?? null) : null)
    )
  }
  const timer = setInterval(() => {
    if (awaited.isOver()) return end()
    field = find()
    if (field) {
      clearInterval(timer)
      enter(field)
      setTimeout(giveBack, SETTLE_MS)
    } else if (performance.now() - placeAt > MISSING_MS) {
      awaited.callOff()
      end()
    }
  }, LOOK_AGAIN_MS)
  function end(): void {
    clearInterval(timer)
    giveBack()
    returnAtOnce()
  }
}
