// What the person at the keyboard does, heard once for everybody who has to know it. One rule holds for the whole program:
// who writes in a field goes on writing there until they turn to something else themselves.

export const FIELDS =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable="true"]'
/** What is written in the page of a pane only that page knows. */
export const PAGES = 'controlledframe, iframe'
/** Its field is only the way to hear the keys, which nearly all belong to what runs there. */
const TERMINAL = '.xterm-helper-textarea'
const TERMINALS = '[data-terminal-surface]'
/** They correct what is written, or are only held with others. */
const WITHIN = /^(?:Arrow|Home|End|Page|Backspace|Delete|Shift|Control|Alt|Meta|Caps|Dead|Process|Unident)/
const BUTTONS = 'a, button, [role="button"], [contenteditable="false"]'
const TAB = '[data-workspace-tab-id]'
/** What belongs to a field may share the keyboard with it. */
const PLACES = '[data-pane-id], [role="dialog"], [data-shortcut-scope="aiRailPane"], [data-window-part]'
/** A dialog has the keyboard for itself, and keeps what is written on. Menus only come when somebody asks for them. */
const LAYERS = '[data-dismissable-layer]'
const TALKS = '[data-ai-thread-surface], [data-shortcut-scope="aiRailPane"]'

/** Between two words people rest for less. */
export const PAUSE_MS = 600
const LONGEST_WAIT_MS = 8000
/** The menu from which somebody asked for it closes only then. */
const LOOK_AGAIN_MS = 30
/** What opens may ask for the keyboard a while after it was asked to open. */
const SETTLE_MS = 1000
/** No window is busy for longer. */
const LATEST_MS = 3000
/** The field in which the last thing that somebody did was to write, or to press. */
let writtenIn: Element | null = null
let writtenAt = -Infinity
let commandedAt = -Infinity
/** When something was pressed, be it a key. */
let pressedAt = -Infinity
/** The prompt of who talks with an agent that does something in the window just now. */
let talkedIn: Element | null = null

/** Where nothing can be written nobody writes. */
function findField(target: EventTarget | null | undefined): HTMLElement | null {
  const field = target instanceof Element ? target.closest<HTMLElement>(FIELDS) : null
  return field && 'readOnly' in field && field.readOnly ? null : field
}
const isInUse = (field: Element | null): field is Element =>
  !!field?.contains(document.activeElement) && field.checkVisibility() && !field.closest('[inert]')

/** The last thing that somebody did was to go to a tab or pane. */
let hasArrived = false

/** What is done just now was asked for by nobody at the keyboard. */
let isByItself = false
export const isDoneByItself = (): boolean => isByItself
/** Begins what nobody at the keyboard asks for: they haven't turned to it, and no dialog of theirs is in its way. */
export function doByItself<Result>(act: () => Result): Result {
  isByItself = true
  try {
    return act()
  } finally {
    isByItself = false
  }
}

/** Somebody asks for something by other means than a key. */
export function noteTurning(): void {
  if (isByItself) return
  hasArrived = false
  writtenIn = talkedIn = isKeptFor = null
  writtenAt = -Infinity
}
function hearKey(event: KeyboardEvent): void {
  const { altKey, ctrlKey, key, metaKey, target, timeStamp } = event
  const field = findField(target)
  const isCommand = (altKey || ctrlKey || metaKey) && !event.getModifierState('AltGraph')
  const isForTerminal = field?.matches(TERMINAL) === true
  if (key === 'Enter' && field?.closest(TERMINALS)) commandedAt = timeStamp
  if (key === 'Tab' && !isForTerminal) noteTurning()
  else if (WITHIN.test(key)) {
    if (field && key === 'Backspace') writtenAt = timeStamp
  } else if (field && key !== 'Enter' && (isForTerminal || (key.length === 1 && !isCommand))) {
    writtenIn = field
    writtenAt = timeStamp
  } else {
    writtenIn = null
    // Who presses a button by key wants to be where it leads, however long something else is still being done.
    if (!field && /^(?:Enter| )$/.test(key) && isKeyboardKept()) isKeptFor = null
    // In a terminal the next line follows at once.
    writtenAt = isForTerminal ? timeStamp : -Infinity
  }
}
/** Who presses in a text is about to write there; what stands in it as a button asks for something. */
function hearPress({ button, ctrlKey, metaKey, target, timeStamp }: MouseEvent): void {
  noteTurning()
  pressedAt = timeStamp
  hasArrived = (target as Element).closest(`${BUTTONS}, ${TAB}`)?.matches(TAB) === true
  const field = findField(target)
  const isPlain = !button && !ctrlKey && !metaKey
  if (field && isPlain && !(target as Element).closest(BUTTONS)) writtenIn = field
}
/** Also what was pasted or spoken is written there, and a new line. */
const hearInput = ({ target }: Event) => void (writtenIn = findField(target) ?? writtenIn)
/** Who went into a page presses and writes unheard. From another window one comes back to the same sentence. */
const lookForPage = () =>
  setTimeout(() => {
    if (document.activeElement?.matches(PAGES)) writtenIn = document.activeElement
  })

/** Whether somebody is writing: what comes now was asked for before that, or by nobody, and opens beside them. */
export const isWriting = (): boolean => isInUse(writtenIn)

/** A key has only led somewhere. */
export const noteArrival = (): void => void (hasArrived ||= !isByItself)
/** Whether what opens now leaves somebody where they are: they went there, or write there, after it was asked for. */
export const staysHere = (): boolean => hasArrived || isWriting()

/** Also once it has gone from under their hands. */
export const getFieldWrittenIn = (): Element | null => writtenIn
export const findPlace = (element: Element | null): Element | null => element?.closest(PLACES) ?? null

/** When somebody pressed for what is done now: a busy window hears of it late. What nobody has pressed for is wanted now. */
export function askedAt(): number {
  const now = performance.now()
  return now - pressedAt < LATEST_MS ? pressedAt : now
}

/** When somebody last gave a command in a terminal, by the clock of the page. */
export const lastCommandAt = (): number => commandedAt

/** Whether the keyboard is where somebody may write at any moment. */
export const isAtField = (): boolean =>
  !!(findField(document.activeElement) ?? document.activeElement?.matches(PAGES))

/** The pane in which a sentence or command is half written. What a plain terminal holds nobody knows. */
export function findPaneWrittenIn(): string | null {
  const field = findField(globalThis.document?.activeElement)
  const text = field && 'value' in field ? field.value : field?.textContent
  const isWritten = !!text || field?.matches(TERMINAL)
  return (isWritten && field?.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId) || null
}

const OPEN_MENU = '[role="menu"][data-state="open"]'
/**
 * What comes by itself must not come under hands that are typing: the next key would be for it. Nor does it come under a menu,
 * with which it would be closed unread.
 */
export async function untilHandsRest(): Promise<void> {
  const start = performance.now()
  const isBusy = () => performance.now() - writtenAt < PAUSE_MS || document.querySelector(OPEN_MENU) !== null
  while (isBusy() && performance.now() - start < LONGEST_WAIT_MS)
    await new Promise(done => setTimeout(done, LOOK_AGAIN_MS))
}

/** Who talks with an agent goes on talking, whatever it opens. Gives how that ends. */
export function keepTalking(): () => void {
  const field = findField(document.activeElement)
  if (!field?.closest(TALKS)) return () => {}
  talkedIn = field
  const end = () => {
    if (talkedIn === field) talkedIn = null
  }
  return () => void setTimeout(end, SETTLE_MS)
}

/** Whom the keyboard is kept for until they are there. */
let isKeptFor: ((taker: Element) => boolean) | null = null
/** Nothing else takes it by itself until that is called which this gives, or somebody turns to something. */
export function keepFree(isFor: (taker: Element) => boolean): () => void {
  isKeptFor = isFor
  return () => {
    if (isKeptFor === isFor) isKeptFor = null
  }
}

let isForPlace: ((taker: Element) => boolean) | null = null
/** What comes into the workspace just now leaves the person where they are, also in a page that lies over it. */
export const isKeyboardKept = (): boolean => isKeptFor !== null && isKeptFor === isForPlace
/** Leaves the keyboard where it is, as long as that place is in sight. Gives how that ends. */
export function keepKeyboard(): () => void {
  const place = findPlace(document.activeElement)
  if (!place) return () => {}
  const isFor = (taker: Element) => !place.checkVisibility() || place.contains(taker)
  isForPlace = isFor
  const end = keepFree(isFor)
  return () => void setTimeout(end, SETTLE_MS)
}

function mayTakeKeyboard(taker: Element): boolean {
  if (isKeptFor && !taker.closest(LAYERS)) return isKeptFor(taker)
  const field = [writtenIn, talkedIn].find(isInUse)
  const place = field?.closest(PLACES)
  if (!field || !place || place.contains(taker) || taker.closest(LAYERS)) return true
  // Whatever follows the keyboard hears that it has stayed.
  queueMicrotask(() => field.dispatchEvent(new FocusEvent('focusin', { bubbles: true })))
  return false
}

/** An editor's own element. */
interface Field extends HTMLElement {
  editor?: { isDestroyed: boolean; view: { focus: () => void } }
}
/** Whatever wants the keyboard asks for it by these, the kit and the editors too. */
function guard(prototype: HTMLElement, name: 'focus' | 'select'): void {
  const own = Object.getOwnPropertyDescriptor(prototype, name)!
  const take = own.value as (this: HTMLElement, options?: FocusOptions) => void
  function ask(this: Field, options?: FocusOptions): void {
    if (!mayTakeKeyboard(this)) return
    const isThere = document.activeElement === this
    take.call(this, options)
    // In an editor one writes on where its caret is; the page would begin before the text.
    if (!isThere && document.activeElement === this && this.editor?.isDestroyed === false)
      this.editor.view.focus()
  }
  Object.defineProperty(prototype, name, { ...own, value: ask })
}

if (globalThis.document) {
  const options = { capture: true }
  // Keys that lead elsewhere, or are kept for what is about to open, end before this.
  document.addEventListener('keydown', hearKey, options)
  window.addEventListener(
    'keydown',
    ({ key, timeStamp }) => {
      pressedAt = timeStamp
      if (!WITHIN.test(key)) hasArrived = false
    },
    options,
  )
  document.addEventListener('input', hearInput, options)
  window.addEventListener('pointerdown', hearPress, options)
  window.addEventListener('drop', noteTurning, options)
  window.addEventListener('blur', lookForPage)
  guard(HTMLElement.prototype, 'focus')
  guard(HTMLInputElement.prototype, 'select')
  guard(HTMLTextAreaElement.prototype, 'select')
}
