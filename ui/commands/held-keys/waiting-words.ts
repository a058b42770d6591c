import type { Editor } from '@tiptap/core'
import { watch } from 'vue'
import { takeKeyboardFromPage } from '@/platform/guest-views.ts'
import { FIELDS, isDoneByItself, isWriting, noteTurning, PAUSE_MS } from '@/platform/hand.ts'
import { hideText } from '@/store/app/kept-texts.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { isEditableElement, isPageLevelTarget } from '../shortcuts/scope-resolution.ts'

// A hand doesn't wait for what it has asked for, nor for what it wrote in to come back. Here stand the words that nobody could
// take yet, and for whom they are. From the moment at which something is to open until it has the keyboard, that is the one:
// panes, dialogs and the assistant come here by themselves, as each has a state that says so; what takes its time before that
// by `expectOpening`. What becomes of each key is decided in hear-keys.ts.

/** What is to have the keyboard soon, or the words. */
export interface Place {
  contains: (holder: Element) => boolean
  /** It has a field, though a button may have the keyboard before. */
  needsField?: boolean
  /** False once it was called off. */
  isWanted?: () => boolean
  /** Also a whole line may be meant for it, which a terminal runs. */
  isPane?: boolean
  /** Nobody knows yet where it will be, nor whether it comes at all. The pane in which the person was isn't it. */
  from?: { paneId: string | null }
  /** Nothing came, and the person goes on in the field that they had left for the command: its Enter counts there, too. */
  isBack?: boolean
  /** It may as well never come, and other keys than letters mean what is there. */
  isUnsure?: boolean
  patience?: number
}

/** What isn't there by then has failed to open. */
const PATIENCE_MS = 5000
/** Just after the start everything takes its time. Later nobody waits so long for what may not come. */
const START_PATIENCE_MS = 20_000
/** A pane is there at once; only what it holds may take its time. */
const PANE_PATIENCE_MS = 1500
/** A dialog that stands gives its field the keyboard by then, or has none: its own keys work again. */
const DIALOG_FIELD_MS = 700
/** What closes at the same time may give the keyboard back to where it was, and the new one takes it again. */
const SETTLE_MS = 100
/** A pane may give the keyboard to one of its fields, and at once to another. */
const FIELD_SETTLE_MS = 30

export const DIALOGS = '[role="dialog"], [role="alertdialog"]'
export const TASK_CARD = '[data-task-card]'
/** Letters look up there what to choose. */
export const MENUS = ':is([role="menu"], [role="listbox"])[data-state="open"]'
const ENTRIES = '[role^="menuitem"], [role="option"]'
/** The entry of a menu whose name begins so. */
export function findEntry(menu: Element, text: string): HTMLElement | undefined {
  const plain = (words: string) => words.trimStart().replace(/\s+/g, ' ').toLowerCase()
  return [...menu.querySelectorAll<HTMLElement>(ENTRIES)].find(({ textContent }) =>
    plain(textContent).startsWith(plain(text)),
  )
}
export const SHELLS = '[data-shortcut-scope^="terminalP"]'
const RAIL = '[data-shortcut-scope="aiRailPane"]'
/** Enter chooses there what was looked for, also when it is typed before the search is there. */
const SEARCH = '[data-chooses-by-enter]'
/** What stays in front of the workspace. Panes may lie in such a layer as well. */
const IN_FRONT =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"]):not([inert], [data-glance-host], [data-pane-overlay-type])'

/** A phone, which has no keys, does without. */
let isListening = false
let getActivePaneId: () => string | null = () => null
let awaited: Place | null = null
export let awaitedSince = -Infinity
/** What had the keyboard when it was asked for, and what was in front then: that may still stand for a moment. */
let holderBefore: Element | null = null
let frontBefore: Element | null = null

/** Whichever field has the keyboard next. */
const NEXT: Place = { contains: () => true }
const words = {
  text: '',
  place: NEXT,
  at: 0,
  /** The pane or dialog that had the keyboard, but no field. */
  typedIn: null as Element | null,
  /** They were written in a field, or on from there: if nobody takes them, they can be copied. */
  isSentence: false,
  /** A question was answered since: what that leads to comes to the front, and doesn't wait as if somebody wrote. */
  isAnswered: false,
  /** They were begun in another field, and may have nothing to do with what stands in this one. */
  isFromElsewhere: false,
}
let offerCopy = (_text: string, _isSecret: boolean): void => {}
/** Where a letter was last written: what nobody could take may go on with that. */
let isInSecret = false
export const noteField = (field: Element): void => void (isInSecret = field.matches(SECRET))
/** Words that are kept for later, as they may be shown. */
export const showKept = (text: string): string => (isInSecret ? hideText(text) : text)
/** Until then the panes may still be on their way. */
let startEndsAt = -Infinity
const isStarting = () => performance.now() < startEndsAt
let settling: ReturnType<typeof setTimeout> | undefined
let waiting: ReturnType<typeof setTimeout> | undefined

export const isCommand = (event: KeyboardEvent): boolean =>
  (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph')
export const isLetter = (event: KeyboardEvent): boolean => event.key.length === 1 && !isCommand(event)
/** What a key makes of words that stand in no field. */
export function edit(text: string, key: string): string {
  if (key === 'Backspace') return text.slice(0, -1)
  return key.length === 1 ? text + key : text
}
export const insert = (text: string): boolean => document.execCommand('insertText', false, text)

export const findHolder = (): Element => document.activeElement ?? document.body
/** A web page belongs to its pane, though it only lies over it. */
export function isInPane(holder: Element | null, paneId: string): boolean {
  const place = holder?.closest<HTMLElement>('[data-pane-id], [data-guest-of-pane]')
  return (place?.dataset.guestOfPane ?? place?.dataset.paneId) === paneId
}
export const isThere = (element: Element): boolean =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')
/** What is written there may be a password. */
const SECRET = '[type="password"], .xterm-helper-textarea'
/** What may not be shown, and what holds no words, have none. */
export function textOf(field: Element): string {
  if (field.matches(SECRET)) return ''
  return 'value' in field ? String(field.value) : (field.textContent ?? '')
}
export const findFields = (place: ParentNode): Element[] =>
  [...place.querySelectorAll(FIELDS)].filter(isThere)

/** For words that nobody takes, unless they stand somewhere already. `lines`: the same, as they were seen. */
export function tellLost(text: string, lines = text): void {
  const lost = text.trim()
  // A single letter is typed again sooner than it is copied.
  if (lost.length > 1 && !findFields(document).some(field => textOf(field).includes(lost)))
    offerCopy(lines.trim(), isInSecret)
}
function takeWords(): string {
  const { text } = words
  Object.assign(words, {
    text: '',
    typedIn: null,
    isSentence: false,
    isAnswered: false,
    isFromElsewhere: false,
  })
  return text
}
function drop(): void {
  const isSentence = words.isSentence || words.place.isUnsure
  const text = takeWords()
  // Two words are no command that nobody heard.
  if (isSentence || /\S\s+\S/.test(text)) tellLost(text)
}
export function giveUp(): void {
  awaited = null
  clearTimeout(waiting)
  drop()
}
/** Anew with each key: the rest of a line without its beginning could be another command. */
function wait(ms = PATIENCE_MS): void {
  clearTimeout(waiting)
  waiting = setTimeout(giveUp, words.text && isStarting() ? START_PATIENCE_MS : ms)
}
function endWaiting(): void {
  awaited = null
  clearTimeout(waiting)
  if (words.isSentence) wait()
}
const areLate = (ms: number) => !isStarting() && performance.now() - words.at > ms
/** What was typed before there was a field, for those who have another use for it. */
export function takeTypedAhead(): string {
  if (words.place.isUnsure) return ''
  const isLate = areLate(PATIENCE_MS)
  const text = takeWords()
  return isLate ? '' : text.replaceAll('\n', '')
}
/** Words for a field that is about to have the keyboard. */
export function hold(
  text: string,
  contains = NEXT.contains,
  how: { isAnswered?: boolean; isFromElsewhere?: boolean } = {},
): void {
  if (!text) return
  drop()
  const place = contains === NEXT.contains ? NEXT : { contains }
  Object.assign(words, { text, place, at: performance.now(), typedIn: null, isSentence: true, ...how })
  wait()
}

/** Keys that were heard where they were pressed, and are only handed to another place. */
export const passedOn = new WeakSet<Event>()
function pressEnter(holder: Element): void {
  const init = { key: 'Enter', keyCode: 13, bubbles: true, cancelable: true }
  const enter = new KeyboardEvent('keydown', init)
  passedOn.add(enter)
  holder.dispatchEvent(enter)
  // A terminal takes no words while a key is down.
  holder.dispatchEvent(new KeyboardEvent('keyup', init))
}
/** For a key whose own place has no use for it: what has the keyboard by now hears it as if it were pressed there. */
export function passKeyOn(event: KeyboardEvent): void {
  event.stopImmediatePropagation()
  const again = new KeyboardEvent(event.type, event)
  passedOn.add(again)
  if (!document.activeElement?.dispatchEvent(again)) event.preventDefault()
}
/** A sentence of its own stands below what is written there; one that goes on with that begins with a blank. */
function beginBelow(holder: Element & { editor?: Editor }, text: string): void {
  const before = textOf(holder)
  if (!before.trim() || /\s$/.test(before) || /^\s/.test(text)) return
  if (holder.editor) holder.editor.commands.splitBlock()
  else insert(holder.matches('textarea') && !holder.closest(SHELLS) ? '\n' : ' ')
}
/** Writes what waits into the field that has the keyboard, if it is for that. */
export function give(): void {
  const holder = findHolder()
  const { isAnswered, isFromElsewhere, place } = words
  if (!words.text || !isEditableElement(holder) || !place.contains(holder)) return
  if (isFromElsewhere) beginBelow(holder, words.text)
  const [text = '', ...next] = takeWords().split('\n')
  const isCommandLine = place.isPane === true && holder.closest(SHELLS) !== null
  const hearsEnter = isCommandLine || place.isBack || holder.matches(SEARCH)
  if (!next.length || !hearsEnter) {
    insert([text, ...next].join(place.isUnsure && holder.matches('textarea') ? '\n' : ''))
    if (isAnswered) noteTurning()
    return
  }
  insert(text)
  // What follows a search is for what opens then.
  Object.assign(words, { text: next.join('\n'), place: isCommandLine ? place : NEXT })
  const enter = () => {
    pressEnter(holder)
    give()
  }
  // The line must have been read by its editor.
  if (isCommandLine) queueMicrotask(enter)
  else enter()
}
function keep(key: string): void {
  words.at = performance.now()
  words.isAnswered = false
  if (key === 'Escape') words.text = ''
  else words.text = key === 'Enter' && words.text ? `${words.text}\n` : edit(words.text, key)
}
/** For a key that means something else there, while the words around it wait for a field. */
export const keepOn = (key: string): void => void (words.text &&= edit(words.text, key))
/**
 * They have the keyboard until a field takes it: a form or dialog while what its fields hold is being sent, a task until its
 * own are there. A board of tasks comes back with its last card.
 */
const RESTING_PLACES = `form, [role="dialog"], [data-shortcut-pane], [data-shortcut-scope="taskPane"], ${TASK_CARD}`
/** Whether somebody has written on where no field was, and the next one is for that. */
const isSentenceWaiting = (): boolean => words.text !== ''
/** Something may lie there that a blank moves or scrolls, but not in the middle of a sentence. */
export const isSentenceKeptAt = (holder: Element): boolean =>
  isSentenceWaiting() && (isPageLevelTarget(holder) || holder.matches(RESTING_PLACES))
/** What is typed where nothing hears it, and nobody writes, waits a while for a field there. */
export function keepTypedNowhere({ key, target }: KeyboardEvent): void {
  const holder = target as Element
  // A dialog begins at a button, and gives the keyboard to its field a moment later.
  const dialog = holder.matches('button') ? holder.closest(DIALOGS) : null
  const isResting = isPageLevelTarget(holder) || holder.matches(RESTING_PLACES)
  if (!isResting && !dialog) return
  // A question is answered by that; what was typed there before was meant for something else.
  if (dialog && key === 'Enter' && !findFields(dialog).length) return drop()
  if (areLate(PANE_PATIENCE_MS)) drop()
  const around = dialog ?? holder.closest('[data-shortcut-pane]')
  if (!words.isSentence)
    words.place = { contains: field => (around ?? document).contains(field), isPane: !dialog }
  words.typedIn = around
  keep(key)
  if (!awaited) wait()
}

/** It has taken the keyboard from the pane that asked for it, such as the field for the name of a tab. */
const isInOtherField = (holder: Element) =>
  awaited?.isPane === true && isEditableElement(holder) && holder !== holderBefore

function settle(): void {
  const holder = findHolder()
  if (awaited) {
    const isInField = isEditableElement(holder)
    if (isInOtherField(holder)) awaited.contains = () => true
    if (!awaited.contains(holder)) return
    if (awaited.needsField && !isInField) {
      clearTimeout(waiting)
      waiting = setTimeout(endWaiting, DIALOG_FIELD_MS)
      return
    }
    endWaiting()
    words.at = performance.now()
  }
  // A terminal takes its time, and no key means anything else there until then.
  if (areLate(holder.closest(SHELLS) ? PATIENCE_MS : PANE_PATIENCE_MS)) drop()
  give()
}
export function settleSoon(): void {
  clearTimeout(settling)
  if (awaited || words.text) settling = setTimeout(settle, awaited ? SETTLE_MS : FIELD_SETTLE_MS)
}

/** Keeps what is typed until the keyboard is there, unless somebody writes: they ask for nothing. Gives back what calls it off. */
function expectKeyboard(place: Place): () => void {
  if (!isListening || isWriting()) return () => {}
  // What was typed for the way there is meant for its end, and so is what was typed nowhere as something closed.
  const isForPane = place.isPane && (!words.typedIn || place.contains(words.typedIn))
  const isOnTheWay = words.place === (awaited ?? NEXT) || (isForPane && !areLate(PANE_PATIENCE_MS))
  if (!isOnTheWay && !words.isSentence) drop()
  if (isOnTheWay || !words.text) words.place = place
  takeKeyboardFromPage()
  if (!awaited) awaitedSince = performance.now()
  awaited = place
  holderBefore = findHolder()
  frontBefore = place.isPane ? null : holderBefore.closest(IN_FRONT)
  wait(place.patience)
  settleSoon()
  return () => {
    if (awaited === place) giveUp()
  }
}
export const isKeyboardExpected = (): boolean => awaited !== null
/** Whether the person waits for that, so that it is no surprise. */
export const isExpected = (place: Element): boolean => awaited?.contains(place) ?? false

/** For a dialog or page that the person has asked for. Gives back what calls it off. */
export function expectDialog({ isWrittenIn }: { isWrittenIn: boolean }): () => void {
  const before = findHolder().closest(DIALOGS)
  const contains = (holder: Element) => {
    const dialog = holder.closest(DIALOGS)
    return dialog !== null && dialog !== before
  }
  return expectKeyboard({ contains, needsField: isWrittenIn })
}
/** What was typed while the window opened is for whatever has the keyboard first. */
export function keepFirstKeys(): void {
  const keys = window.sidecar?.takeFirstKeys?.()
  if (keys) startEndsAt = performance.now() + START_PATIENCE_MS
  keys?.forEach(keep)
}
/** For a field that was there when the window closed. */
export function expectField(contains: Place['contains']): { isOver: () => boolean; callOff: () => void } {
  const place = { contains, needsField: true, isUnsure: true, patience: START_PATIENCE_MS }
  const callOff = expectKeyboard(place)
  return { isOver: () => awaited !== place, callOff }
}
/** For what comes beside that which the person reads, with a field that may take a while. */
export const expectFieldIn = (selector: string): (() => void) =>
  expectKeyboard({ contains: holder => holder.closest(selector) !== null, needsField: true })
/**
 * Does something that opens a pane or dialog, perhaps only after a while. If nothing asks for the keyboard in the end, what
 * was typed belongs to where the person still is; if it fails, to nothing. `mayFillPane`: the pane in which the person was
 * may show it.
 */
export async function expectOpening(
  open: () => unknown,
  { mayFillPane = false, patienceMs = PANE_PATIENCE_MS } = {},
): Promise<void> {
  if (isDoneByItself()) {
    await open()
    return
  }
  const from = { paneId: mayFillPane ? null : getActivePaneId() }
  const before = new Set(document.querySelectorAll(IN_FRONT))
  // Nobody else tells of each dialog.
  const contains = (holder: Element) => {
    const front = holder.closest(IN_FRONT)
    return front !== null && !before.has(front)
  }
  const place: Place = { contains, from, patience: START_PATIENCE_MS }
  const callOff = expectKeyboard(place)
  const stay = () => {
    if (awaited !== place) return
    place.contains = () => true
    place.isBack = true
    settleSoon()
  }
  void areDialogsWatched.then(() => setTimeout(stay, patienceMs))
  try {
    if ((await open()) === false) callOff()
    // What comes late may only have begun.
    else void areDialogsWatched.then(() => requestIdleCallback(stay, { timeout: SETTLE_MS * 4 }))
  } catch (error) {
    callOff()
    throw error
  }
}
/** While what stands in a form is on its way, its fields are off. What is typed meanwhile is for whatever has the keyboard then. */
export async function expectEnd<Result>(send: () => Promise<Result>): Promise<Result> {
  const place: Place = { contains: () => false, from: { paneId: null }, patience: START_PATIENCE_MS }
  expectKeyboard(place)
  try {
    return await send()
  } finally {
    if (awaited === place) {
      place.contains = () => true
      words.isFromElsewhere = true
      settleSoon()
    }
  }
}
/** That is so only once the first window stands. */
export let tellDialogsAreWatched = (): void => {}
const areDialogsWatched = new Promise<void>(resolve => (tellDialogsAreWatched = resolve))
/** For a field that is about to have the keyboard. */
export function typeIntoNextField(
  text: string,
  contains: Place['contains'] = holder => holder.closest(DIALOGS) !== null,
): void {
  const all = takeTypedAhead() + text
  expectKeyboard({ contains, needsField: true })
  hold(all, contains)
  settleSoon()
}

/** While something is to open, keys are for that. */
export function isForAwaited(event: KeyboardEvent): boolean {
  const { key } = event
  const holder = findHolder()
  const isInField = isEditableElement(holder)
  const isText = key.length === 1 || key === 'Backspace' || key === 'Enter'
  const place = awaited
  if (!place || place.contains(holder)) give()
  // What was chosen by that opens something itself.
  if (awaited !== place) return isForAwaited(event)
  if (!place) {
    // A pane that has no field yet may still get one, unless the person goes on by other keys.
    const isToBeWritten = isInField || isLetter(event) || key === 'Enter' || key === 'Backspace'
    if (!isToBeWritten && !words.isSentence) drop()
    // The next letters follow the others, whoever would take them to a field before these.
    const isTypedOn = words.text && words.isSentence && !areLate(PAUSE_MS)
    if (!isTypedOn || isInField || !isText || isCommand(event)) return false
    keep(key)
    wait()
    return true
  }
  if (isCommand(event)) {
    // What comes back from before may not get what is typed for the place to which that leads.
    if (place.isUnsure) giveUp()
    return false
  }
  if (!words.text && isInOtherField(holder)) return false
  if (place.contains(holder)) {
    // Who goes on from there by hand needs no further help.
    if (key === 'Tab') endWaiting()
    // Until the field comes, only who is in the middle of a sentence doesn't mean a button.
    const isInSentence = words.text || (place.needsField && key.length === 1 && key !== ' ')
    if (isInField || !isText || !isInSentence) return false
  } else {
    const front = holder.closest(IN_FRONT)
    const isCalledOff = place.isWanted?.() === false || (front !== null && front !== frontBefore)
    // With other keys the person goes on where they are.
    if (isCalledOff || ((place.from || place.isUnsure) && !isText)) {
      giveUp()
      return false
    }
  }
  if (!words.text) words.place = place
  keep(key)
  wait(place.patience)
  return true
}

/** The pane that was last asked to take the keyboard, and what had it then. */
let asked: { paneId: string; holder: Element; isBeforePress?: boolean } | null = null
/** The key that is pressed just now may lead somewhere at once. */
let isPressing = false
export function noteAnyKey(): void {
  isPressing = true
  if (asked) asked.isBeforePress = true
  setTimeout(() => (isPressing = false))
}
/**
 * Who has gone elsewhere by key since a pane was asked for isn't called back there, however late it or its field comes. What is
 * pressed or dragged may be for that pane.
 */
export function noteGoing({ target }: Event): void {
  if (!isPressing || !asked?.isBeforePress || isInPane(target as Element, asked.paneId)) return
  asked = null
  if (awaited?.isPane) awaited = null
}
/** Presses what leads elsewhere. Gives back what tells whether a field is there, also when something else leads on from there at once. */
export function leadElsewhere(press: () => void): Place['contains'] {
  const before = asked
  press()
  const paneId = asked === before ? undefined : asked?.paneId
  return paneId === undefined ? NEXT.contains : holder => isInPane(holder, paneId)
}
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
  return (isAsked || isOwn) && !isEditableElement(holder) && !holder.closest(IN_FRONT)
}

type Wishes = Pick<Velmora, 'activePaneId' | 'railComposerFocusPending' | 'visiblePaneIds'> & {
  state: Pick<Velmora['state'], 'keptTexts' | 'paneFocusRequest'>
}
export function useExpectedPlaces(wishes: Wishes, offer: typeof offerCopy): void {
  const { activePaneId, railComposerFocusPending, state, visiblePaneIds } = wishes
  isListening = true
  offerCopy = offer
  getActivePaneId = () => activePaneId.value
  watch(
    () => state.paneFocusRequest,
    request => {
      asked = request && { paneId: request.paneId, holder: findHolder() }
      if (!request) return
      const { paneId } = request
      // A pane may ask as something else closes, over which another thing opens.
      const isCovered = awaited && !awaited.isPane && !awaited.from
      if (isCovered || awaited?.from?.paneId === paneId) return
      const contains = (holder: Element) => isInPane(holder, paneId)
      if (!awaited && contains(findHolder())) return
      const isWanted = () => state.paneFocusRequest === request && visiblePaneIds.value.has(paneId)
      expectKeyboard({ contains, isWanted, isPane: true, patience: PANE_PATIENCE_MS })
    },
    { flush: 'sync' },
  )
  watch(
    railComposerFocusPending,
    (isPending, _, onCleanup) => {
      if (!isPending) return
      const callOff = expectFieldIn(RAIL)
      // Its editor may need another moment to take it.
      onCleanup(() => setTimeout(() => requestIdleCallback(callOff, { timeout: 1000 }), SETTLE_MS))
    },
    { flush: 'sync' },
  )
}
