import { FIELDS, findPlace, keepFree } from '@/platform/hand.ts'
import { expectField, findFields, findHolder, SHELLS, textOf } from './waiting-words.ts'

// Who closes the window in the middle of a sentence opens it and writes on at once. Here stands in which field that was: the
// keyboard is kept free for it until its words are back, and what is typed by then follows them.

const KEY = 'velmora:field-left'
const INBOX = '[data-inbox-overlay]'
const DRAWN = `[data-pane-id], ${INBOX}`
const LOOK_AGAIN_MS = 40
/** The window is drawn, and it still isn't there: it was open for a moment only, such as to rename something. */
const MISSING_MS = 8000
/** Its words come with it, or once their thread was read: what is written before that would stand beside them. */
const WORDS_MS = 15_000
/** What was only looked for isn't kept. */
const SEARCH_MS = 1000
/** What is drawn around it may ask for the keyboard as well. */
const SETTLE_MS = 1500

interface LeftField {
  place: string
  name: string
  /** Among those that are called the same, and hold words if it does. */
  index: number
  isWritten: boolean
  /** How much stands behind the caret. */
  rest: number
}
/** An editor's own element. */
interface Edited extends Element {
  editor?: {
    state: { doc: { content: { size: number } }; selection: { to: number } }
    commands: { focus: (at: number) => void }
  }
}
const nameOf = (field: Element): string =>
  field.getAttribute('aria-label') ??
  (field as HTMLInputElement).labels?.[0]?.textContent.trim() ??
  field.getAttribute('placeholder') ??
  field.tagName
function describePlace(field: Element): string | null {
  // What it shows has another pane each time.
  const { subject } = field.closest<HTMLElement>(`${INBOX} [data-subject]`)?.dataset ?? {}
  if (subject) return `${INBOX} [data-subject="${CSS.escape(subject)}"]`
  const place = findPlace(field) as HTMLElement | null
  if (place?.dataset.paneId) return `[data-pane-id="${CSS.escape(place.dataset.paneId)}"]`
  const attribute = ['data-shortcut-scope', 'data-window-part'].find(name => place?.hasAttribute(name))
  return attribute ? `[${attribute}="${place!.getAttribute(attribute)}"]` : null
}
const isWritten = (field: Element) => textOf(field).trim() !== ''
const findAlike = (place: Element, name: string, hasWords: boolean) =>
  findFields(place).filter(field => nameOf(field) === name && (!hasWords || isWritten(field)))

function countRest(field: Edited): number {
  if (field.editor) return field.editor.state.doc.content.size - field.editor.state.selection.to
  const { selectionEnd, value } = field as unknown as HTMLInputElement
  return typeof selectionEnd === 'number' ? value.length - selectionEnd : 0
}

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
    rest: countRest(field),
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

/** A name is saved as its field is left, also with the window. */
function leaveName(): void {
  const field = document.activeElement
  if (field instanceof HTMLElement && field.matches('[data-name-field]')) field.blur()
}

/** Writing goes on where the caret was. */
function enter(field: HTMLElement, rest: number): void {
  field.focus({ preventScroll: true })
  field.scrollIntoView({ block: 'nearest' })
  const { editor } = field as Edited
  if (editor) return editor.commands.focus(Math.max(0, editor.state.doc.content.size - rest))
  const { selectionEnd, value } = field as HTMLInputElement
  // Numbers and the like have none.
  if (typeof selectionEnd !== 'number') return
  const at = Math.max(0, value.length - rest)
  ;(field as HTMLInputElement).setSelectionRange(at, at)
}

/** `returnAtOnce` gives the keyboard to the pane in use, if the field doesn't come back. */
export function goOnInLeftField(returnAtOnce: () => void): void {
  window.addEventListener('pagehide', store)
  // Before the arrangement is saved.
  window.addEventListener('pagehide', leaveName, { capture: true })
  const left = takeStored()
  if (!left) return
  let field: HTMLElement | null = null
  let drawnAt = Infinity
  let fieldAt = Infinity
  const giveBack = keepFree(taker => taker === field)
  const awaited = expectField(holder => holder === field)

  function find(): HTMLElement | null {
    const now = performance.now()
    if (document.querySelector(DRAWN)) drawnAt = Math.min(drawnAt, now)
    const place = document.querySelector(left!.place)
    if (!place?.checkVisibility()) return null
    const alike = findAlike(place, left!.name, false) as HTMLElement[]
    if (alike.length) fieldAt = Math.min(fieldAt, now)
    const written = left!.isWritten ? alike.filter(isWritten) : alike
    return (
      written[left!.index] ??
      (now - fieldAt > (alike[0]?.matches('input') ? SEARCH_MS : WORDS_MS)
        ? (written[0] ?? alike[left!.index] ?? null)
        : null)
    )
  }
  /** The inbox opens at something else: what was dealt with there has nothing more to tell. */
  const isElsewhere = () =>
    left.place.startsWith(INBOX) &&
    document.querySelector(`${INBOX} [data-subject]`)?.matches(left.place) === false
  const timer = setInterval(() => {
    if (awaited.isOver()) return end()
    if (isElsewhere()) {
      awaited.callOff()
      return end()
    }
    field = find()
    if (field) {
      stop()
      enter(field, left.rest)
      setTimeout(giveBack, SETTLE_MS)
    } else if (fieldAt === Infinity && performance.now() - drawnAt > MISSING_MS) {
      awaited.callOff()
      end()
    }
  }, LOOK_AGAIN_MS)
  function stop(): void {
    clearInterval(timer)
    removeEventListener('pointerdown', turnAway, { capture: true })
  }
  function end(): void {
    stop()
    giveBack()
    returnAtOnce()
  }
  /** Who presses somewhere goes on there. */
  function turnAway(): void {
    stop()
    awaited.callOff()
    giveBack()
    // The press itself may give it the keyboard.
    setTimeout(returnAtOnce)
  }
  addEventListener('pointerdown', turnAway, { capture: true })
}
