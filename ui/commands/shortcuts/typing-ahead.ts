import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { takeKeyboardFromPage } from '@/platform/guest-views.ts'
import { isWriting } from '@/platform/hand.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { isEditableElement, isPageLevelTarget } from './scope-resolution.ts'

// A hand doesn't wait for what it has asked for. From the moment at which something is to open until it has the keyboard,
// what is typed is kept for it, and no key reaches what was there before. Everything that opens by a key or from a list
// comes here: panes, dialogs and the assistant by themselves, as each has a state that says so; what takes its time before
// that by `expectOpening`.

/** What is to have the keyboard soon. */
interface Place {
  contains: (holder: Element) => boolean
  /** It has a field, though a button may have the keyboard before. */
  needsField?: boolean
  /** False once it was called off. */
  isWanted?: () => boolean
  isPane?: boolean
  /** It is no pane; those may ask for the keyboard as something else closes. */
  isOver?: boolean
  /** Nobody knows yet where it will be, nor whether it comes at all. The pane in which the person was isn't it. */
  from?: { paneId: string | null; layer: Element | null }
}

/** What isn't there by then has failed to open. */
const PATIENCE_MS = 5000
/** Just after the start everything takes its time. */
const START_PATIENCE_MS = 20_000
/** A pane is there at once; only what it holds may take its time. */
const PANE_PATIENCE_MS = 1500
/** A dialog that stands gives its field the keyboard by then, or has none: its own keys work again. */
const DIALOG_FIELD_MS = 700
/** What closes at the same time may give the keyboard back to where it was, and the new one takes it again. */
const SETTLE_MS = 100
/** A pane may give the keyboard to one of its fields, and at once to another. */
const FIELD_SETTLE_MS = 30
/** Keys that follow each other quicker belong to one sentence. */
const PAUSE_MS = 600
/** Who presses a key twice means what stood there at the first time. */
const TWICE_MS = 400

const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta', 'AltGraph', 'CapsLock'])
const RAIL = '[data-shortcut-scope="aiRailPane"]'
const BUTTONS = 'button, [role="button"]'
/** Its list writes the sentence, and needs the blanks. */
const INBOX_ROW = '[data-inbox-key]'
/** They have the keyboard until a field takes it: a form or dialog while what its fields hold is being sent, a task until its own are there. */
const RESTING_PLACES = 'form, [role="dialog"], [data-shortcut-pane], [data-shortcut-scope="taskPane"]'
const MENU = '[role="menu"]'
const SHELLS = '[data-shortcut-scope^="terminalP"]'
const DIALOGS = '[role="dialog"], [role="alertdialog"]'
/** Enter chooses there what was looked for, also when it is typed before the search is there. */
const SEARCH = '[data-chooses-by-enter]'
/** What stays in front of the workspace. Panes may lie in such a layer as well. */
const LAYERS =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"]):not([data-state="closed"], [inert], [data-glance-host], [data-pane-overlay-type])'

/** A phone, which has no keys, does without. */
let isListening = false
let awaited: Place | null = null
let patience = 0
/** What had the keyboard when it was asked for. */
let holderBefore: Element | null = null
let typed = ''
/** The keyboard came to something whose field is still to come. */
let isForField = (_: Element) => true
/** Of a pane alone it is known that a whole line was meant for it, which a terminal runs. */
let isForPane = false
let typedAt = 0
/** The pane in which that was, before it had a field. */
let typedIn: Element | null = null
/** Where the last key went, if it was one that sends or presses something, and whether it led to what came. */
let last = { press: '', at: 0, place: null as Element | null, dialog: null as Element | null }
let isByPress = false
/** When a letter was last typed where nobody writes, from where the keyboard may go on to a button. */
let writtenAt = -Infinity
/** Words were typed in a menu. A single one looks for an entry, which Enter chooses. */
let isSentence = false
let getActivePaneId: () => string | null = () => null
let settling: ReturnType<typeof setTimeout> | undefined
let waiting: ReturnType<typeof setTimeout> | undefined

const findHolder = () => document.activeElement ?? document.body
export const isInPane = (holder: Element | null, paneId: string): boolean =>
  holder?.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId === paneId
const isCommand = (event: KeyboardEvent) =>
  (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph')

/** It has taken the keyboard from the pane that asked for it, such as the field for the name of a tab. */
const isInOtherField = (holder: Element) =>
  awaited?.isPane === true && isEditableElement(holder) && holder !== holderBefore

function give(): void {
  const holder = findHolder()
  if (!typed || !isEditableElement(holder) || !isForField(holder)) return
  const [text = '', ...next] = typed.split('\n')
  const insert = (words: string) => document.execCommand('insertText', false, words)
  const isCommandLine = (awaited ? awaited.isPane === true : isForPane) && holder.closest(SHELLS) !== null
  typed = ''
  if (!next.length || !(isCommandLine || holder.matches(SEARCH))) return void insert(text + next.join(''))
  insert(text)
  // The line must have been read by its editor.
  if (isCommandLine) {
    typed = next.join('\n')
    return queueMicrotask(() => {
      pressEnter(holder)
      give()
    })
  }
  pressEnter(holder)
  // What follows is for what opens then.
  if (awaited) typed = next.join('\n')
  else if (findHolder() === holder) insert(next.join(''))
}
function pressEnter(holder: Element): void {
  const init = { key: 'Enter', keyCode: 13, bubbles: true, cancelable: true }
  const enter = new KeyboardEvent('keydown', init)
  passedOn.add(enter)
  holder.dispatchEvent(enter)
  // A terminal takes no words while a key is down.
  holder.dispatchEvent(new KeyboardEvent('keyup', init))
}
function endWaiting(): void {
  awaited = null
  clearTimeout(waiting)
}
function giveUp(): void {
  endWaiting()
  typed = ''
}
/** Anew with each key: the rest of a line without its beginning could be another command. */
function wait(): void {
  clearTimeout(waiting)
  waiting = setTimeout(giveUp, patience)
}
function settle(): void {
  const holder = findHolder()
  if (awaited) {
    const isInField = isEditableElement(holder)
    if (isInOtherField(holder)) awaited.contains = () => true
    if (!awaited.contains(holder)) return
    if (awaited.needsField && !isInField) {
      if (awaited.isOver) {
        clearTimeout(waiting)
        waiting = setTimeout(endWaiting, DIALOG_FIELD_MS)
      }
      return
    }
    if (awaited.from && !isInField) typed = ''
    isForField = awaited.contains
    isForPane = awaited.isPane === true
    endWaiting()
    typedAt = performance.now()
  }
  // A terminal takes its time, and no key means anything else there until then.
  const isLate = performance.now() - typedAt > (holder.closest(SHELLS) ? PATIENCE_MS : PANE_PATIENCE_MS)
  if (isLate) typed = ''
  give()
}
function settleSoon(): void {
  clearTimeout(settling)
  if (awaited || typed) settling = setTimeout(settle, awaited ? SETTLE_MS : FIELD_SETTLE_MS)
}

/** Keeps what is typed until the keyboard is there, unless somebody writes: they ask for nothing. Gives back what calls it off. */
function expectKeyboard(place: Place, patienceMs = PATIENCE_MS): () => void {
  if (!isListening || isWriting()) return () => {}
  // What was typed for the way there is meant for its end.
  if (!awaited) {
    const isKept = performance.now() - typedAt < PANE_PATIENCE_MS
    if (!isKept || !typedIn || !place.isPane || !place.contains(typedIn)) typed = ''
    isByPress = last.press !== '' && performance.now() - last.at < TWICE_MS
  }
  takeKeyboardFromPage()
  awaited = place
  holderBefore = findHolder()
  isForField = place.contains
  patience = patienceMs
  wait()
  settleSoon()
  return () => {
    if (awaited === place) giveUp()
  }
}
export const isKeyboardExpected = (): boolean => awaited !== null
/** Whether the person waits for that, so that it is no surprise. */
export const isExpected = (place: Element): boolean => awaited?.contains(place) ?? false
/** The pane that was last asked to take the keyboard, and what had it then. */
let asked: { paneId: string; holder: Element } | null = null
/**
 * Whether a pane, or what it shows, that is there only now may take the keyboard: not from a field, menu or dialog to
 * which somebody has gone since the pane was asked for.
 */
export function mayTakeKeyboard(paneId: string): boolean {
  const holder = findHolder()
  const isAsked = asked?.paneId === paneId
  if (isPageLevelTarget(holder) || (isAsked && asked?.holder === holder)) return true
  const isOwn = isInPane(holder, paneId)
  // The hidden field of a terminal gives way to what is written around it.
  if (isOwn && holder.closest('.xterm')) return true
  return (isAsked || isOwn) && !isEditableElement(holder) && !holder.closest(LAYERS)
}
/** For a dialog or page that the person has asked for. Gives back what calls it off. */
export function expectDialog({ isWrittenIn }: { isWrittenIn: boolean }): () => void {
  const before = findHolder().closest(DIALOGS)
  const contains = (holder: Element) => {
    const dialog = holder.closest(DIALOGS)
    return dialog !== null && dialog !== before
  }
  return expectKeyboard({ contains, needsField: isWrittenIn, isOver: true })
}
/** For what comes beside that which the person reads, with a field that may take a while. */
export function expectFieldIn(selector: string): void {
  expectKeyboard({ contains: holder => holder.closest(selector) !== null, needsField: true, isOver: true })
}
/**
 * Does something that opens a pane or dialog, perhaps only after a while. If nothing asks for the keyboard in the end, what
 * was typed belongs to where the person still is; if it fails, to nothing. `mayFillPane`: the pane in which the person was
 * may show it.
 */
export async function expectOpening(
  open: () => unknown,
  { mayFillPane = false, patienceMs = PANE_PATIENCE_MS } = {},
): Promise<void> {
  if (!isListening) {
    await open()
    return
  }
  const from = { paneId: mayFillPane ? null : getActivePaneId(), layer: findHolder().closest(LAYERS) }
  const place: Place = { contains: () => false, from }
  const callOff = expectKeyboard(place, isStarting ? START_PATIENCE_MS : PATIENCE_MS)
  const stay = () => {
    if (awaited !== place) return
    isForField = place.contains = () => true
    settleSoon()
  }
  if (isStarting) void areDialogsWatched.then(() => setTimeout(stay, patienceMs))
  else setTimeout(stay, patienceMs)
  try {
    if ((await open()) === false) return callOff()
  } catch (error) {
    callOff()
    throw error
  }
  await areDialogsWatched
  // What comes late may only have begun.
  requestIdleCallback(stay, { timeout: SETTLE_MS * 4 })
}
/** Dialogs are watched only once the first window stands. */
let isStarting = true
export let tellDialogsAreWatched = () => {}
const areDialogsWatched = new Promise<void>(
  resolve =>
    (tellDialogsAreWatched = () => {
      isStarting = false
      resolve()
    }),
)
/** For a dialog whose field is about to have the keyboard. */
export function typeIntoNextField(text: string): void {
  const contains = (holder: Element) => holder.closest(DIALOGS) !== null
  const before = takeTypedAhead()
  expectKeyboard({ contains, needsField: true, isOver: true })
  typed = before + text
  typedAt = performance.now()
  if (!isEditableElement(findHolder())) return
  give()
  endWaiting()
}
/** For a field that gets the keyboard back once a menu has closed. */
export function goOnInField(field: Element, text: string): void {
  const from = { paneId: null, layer: findHolder().closest(LAYERS) }
  expectKeyboard({ contains: holder => holder === field, needsField: true, isOver: true, from })
  typed = text
  typedAt = performance.now()
}
/** For a field that gets the keyboard back: what was typed on meanwhile. */
export function keepForField(field: Element, text: string): void {
  typed = text
  typedAt = performance.now()
  isForField = holder => holder === field
}
/** What was typed before there was a field, for those who have another use for it. */
export function takeTypedAhead(): string {
  const text = performance.now() - typedAt > PATIENCE_MS ? '' : typed.replaceAll('\n', '')
  typed = ''
  return text
}

/** A pane without a field got the keyboard: what is typed is kept in case that one comes. */
function keepForLateField({ key }: KeyboardEvent): void {
  if (isEditableElement(document.activeElement)) give()
  else if (key.length > 1 && key !== 'Enter') typed = ''
}
/**
 * Whether a press is the second half of one that led here, such as from a list to a prompt with a draft, which it would send.
 * In a terminal two fields take turns.
 */
function isSecondHalf({ ctrlKey, key, metaKey, repeat, timeStamp: at }: KeyboardEvent): boolean {
  const holder = findHolder()
  const isInField = isEditableElement(holder)
  const press = key === 'Enter' || key === ' ' ? `${ctrlKey || metaKey} ${key}` : ''
  const place = (isInField && holder.closest(SHELLS)?.closest('[data-pane-id]')) || holder
  const isTwice = press !== '' && press === last.press && at - last.at < TWICE_MS
  // What closed with the first half leaves the keyboard with what lay behind it.
  const hasClosed = last.dialog !== null && !last.dialog.contains(holder)
  const isSecond = isTwice && (isInField ? place !== last.place : isByPress || hasClosed)
  if (isSecond) {
    if (repeat) last.at = at
  } else {
    last = { press, at, place, dialog: holder.closest(DIALOGS) }
    if (press) isByPress = false
  }
  return isSecond
}
/** Whether the key is kept, or means nothing any more. */
function holds(event: KeyboardEvent): boolean {
  const { key } = event
  const holder = findHolder()
  const isInField = isEditableElement(holder)
  const isPress = key === 'Enter' || key === ' '
  // A question came in the middle of a sentence: the blank between two words is no answer.
  const isInSentence = event.timeStamp - writtenAt < PAUSE_MS
  const isForList = key === ' ' && holder.matches(INBOX_ROW)
  const isMeant = holder.closest(MENU)
    ? key === 'Enter' && !isSentence
    : isForList || !holder.matches(BUTTONS)
  const isWritingOn = isPress && isInSentence && !isMeant
  isSentence = isInSentence && (isSentence || isWritingOn)
  writtenAt = isWritingOn ? event.timeStamp : -Infinity
  if (isWritingOn) {
    // The words around it wait for a field.
    if (typed && key === ' ') typed += key
    return true
  }
  if (!awaited) {
    keepForLateField(event)
    return false
  }
  if (isCommand(event) || (!typed && isInOtherField(holder))) return false
  const isText = key.length === 1 || key === 'Backspace' || key === 'Enter'
  if (awaited.contains(holder)) {
    const place = awaited
    give()
    // What was chosen by that opens something itself.
    if (awaited !== place) return holds(event)
    // Until the field comes, only who is in the middle of a sentence doesn't mean a button.
    const isForField = !isInField && isText && (typed || (awaited.needsField && key.length === 1 && !isPress))
    if (!isForField) {
      // Who goes on from there by hand needs no further help.
      if (key === 'Tab') endWaiting()
      return false
    }
  } else {
    const layer = holder.closest(LAYERS)
    const isCalledOff = awaited.isWanted?.() === false || (layer !== null && layer !== awaited.from?.layer)
    // With other keys the person goes on where they are.
    if (isCalledOff || (awaited.from && !isText)) {
      giveUp()
      return false
    }
  }
  typedAt = performance.now()
  if (awaited) wait()
  if (key.length === 1) typed += key
  else if (key === 'Backspace') typed = typed.slice(0, -1)
  else if (key === 'Enter' && typed) typed += '\n'
  else if (key === 'Escape') typed = ''
  return true
}
function noteWritten(event: KeyboardEvent): void {
  const { key, timeStamp } = event
  const holder = findHolder()
  const isWritten = key.length === 1 && key !== ' ' && !isCommand(event)
  if (isWritten && !isEditableElement(holder)) writtenAt = timeStamp
}
/** Keys that were heard where they were pressed, and are only handed to another place. */
const passedOn = new WeakSet<Event>()
/** For a key whose own place has no use for it: what has the keyboard by now hears it as if it were pressed there. */
export function passKeyOn(event: KeyboardEvent): void {
  event.stopImmediatePropagation()
  const again = new KeyboardEvent(event.type, event)
  passedOn.add(again)
  if (!document.activeElement?.dispatchEvent(again)) event.preventDefault()
}
function hear(event: KeyboardEvent): void {
  if (passedOn.has(event)) return
  const { isComposing, key } = event
  // Fingers on glass, and input methods, say what they wrote only afterwards.
  if (isComposing || MODIFIERS.has(key) || key === 'Unidentified' || key === 'Process') return
  if (!isSecondHalf(event) && !holds(event)) return
  noteWritten(event)
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Listens for the whole page, before everybody else. */
export function useTypingAhead({
  activePaneId,
  railComposerFocusPending,
  state,
  visiblePaneIds,
}: Pick<Velmora, 'activePaneId' | 'railComposerFocusPending' | 'visiblePaneIds'> & {
  state: Pick<Velmora['state'], 'paneFocusRequest'>
}): void {
  isListening = true
  getActivePaneId = () => activePaneId.value
  const options = { capture: true }
  useEventListener(window, 'keydown', hear, options)
  // Also what was pasted or spoken is written there.
  useEventListener(window, 'input', () => (last.press = ''), options)
  useEventListener(window, 'focusin', settleSoon, options)
  // Who goes on by hand begins anew there.
  useEventListener(window, 'pointerdown', giveUp, options)
  // Keys that do something by themselves end before this event.
  useEventListener(window, 'keypress', event => {
    noteWritten(event)
    const { key, target } = event
    const isNowhere = isPageLevelTarget(target) || (target as Element).matches(RESTING_PLACES)
    const isKept = performance.now() - typedAt < PANE_PATIENCE_MS
    const isLineEnd = key === 'Enter' && isKept && typed !== ''
    if (!isNowhere || isCommand(event) || (key.length !== 1 && !isLineEnd)) return
    typed = (isKept ? typed : '') + (isLineEnd ? '\n' : key)
    isForPane = true
    typedAt = performance.now()
    const pane = (target as Element).closest?.('[data-shortcut-pane]')
    typedIn = pane
    isForField = holder => (pane ?? document).contains(holder)
  })

  watch(
    () => state.paneFocusRequest,
    request => {
      asked = request && { paneId: request.paneId, holder: findHolder() }
      if (!request) return
      const { paneId } = request
      if (awaited?.isOver || awaited?.from?.paneId === paneId) return
      const contains = (holder: Element) => isInPane(holder, paneId)
      if (!awaited && contains(findHolder())) return
      const isWanted = () => state.paneFocusRequest === request && visiblePaneIds.value.has(paneId)
      expectKeyboard({ contains, isWanted, isPane: true }, PANE_PATIENCE_MS)
    },
    { flush: 'sync' },
  )
  watch(
    railComposerFocusPending,
    (isPending, _, onCleanup) => {
      if (!isPending) return
      const contains = (holder: Element) => holder.closest(RAIL) !== null
      const callOff = expectKeyboard({ contains, needsField: true, isOver: true })
      // Its editor may need another moment to take it.
      onCleanup(() => setTimeout(() => requestIdleCallback(callOff, { timeout: 1000 }), SETTLE_MS))
    },
    { flush: 'sync' },
  )
}
