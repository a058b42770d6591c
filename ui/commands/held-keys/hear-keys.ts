import { useEventListener } from '@vueuse/core'
import { PAUSE_MS } from '@/platform/hand.ts'
import { keepText } from '@/store/app/kept-texts.ts'
import { isTooSoonToAnswer } from '../shortcuts/answer-too-soon.ts'
import { isEditableElement, isPageLevelTarget } from '../shortcuts/scope-resolution.ts'
import { isPerhapsSentence, noteHand } from './answer-or-sentence.ts'
import { goesOnFromButton, goesOnFromMenu, notePress } from './button-beside.ts'
import {
  endCutOffSentence,
  isWrittenAfterSaving,
  isForCutOffSentence,
  noteLeaving,
  noteSaving,
} from './field-gone.ts'
import { goOnInLeftField } from './field-left.ts'
import { isForNextCommand, pressNextCommand, WALKS } from './next-command.ts'
import { isKeptByQuestion, isForSentenceBelow, noteOpening, returnsFrom } from './question-above.ts'
import { endSending, isForBelow, noteInput, noteSending } from './sending-dialog.ts'
import {
  awaitedSince,
  DIALOGS,
  findEntry,
  findHolder,
  give,
  giveUp,
  isCommand,
  isForAwaited,
  isKeyboardExpected,
  isLetter,
  isSentenceKeptAt,
  keepFirstKeys,
  keepOn,
  keepTypedNowhere,
  MENUS,
  noteAnyKey,
  noteField,
  noteGoing,
  passedOn,
  passKeyOn,
  settleSoon,
  SHELLS,
  TASK_CARD,
  useExpectedPlaces,
} from './waiting-words.ts'

/** Who presses a key twice means what stood there at the first time. */
const TWICE_MS = 400
/** Modifiers, fingers on glass, and input methods, which say what they wrote only afterwards. */
const SILENT = /^(?:Shift|Control|Alt|Meta|AltGraph|CapsLock|Unidentified|Process)$/
const BUTTONS = `button, [role="button"], ${TASK_CARD}`
/** Its list writes the sentence, and needs the blanks. */
const INBOX_ROW = '[data-inbox-key]'
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
/** Where the last key went, if it was one that sends or presses something. */
let last = { press: '', at: 0, place: null as Element | null, dialog: null as Element | null }
/**
 * Whether a press is the second half of one that led here, such as from a list to a prompt with a draft, which it would send.
 * In a terminal two fields take turns.
 */
function isSecondHalf({ ctrlKey, key, metaKey, repeat, timeStamp: at }: KeyboardEvent): boolean {
  const holder = findHolder()
  const isInField = isEditableElement(holder)
  const isAnswer = /^\d$/.test(key) && [holder, last.place].some(place => place?.matches(REQUEST))
  const press = key === 'Enter' || key === ' ' || isAnswer ? `${ctrlKey || metaKey} ${key}` : ''
  const place = (isInField && holder.closest(SHELLS)?.closest('[data-pane-id]')) || holder
  const isTwice = press !== '' && press === last.press && (repeat || at - last.at < TWICE_MS)
  // What closed with the first half leaves the keyboard with what lay behind it.
  const hasClosed = last.dialog !== null && !last.dialog.contains(holder)
  // An answer leads back at once, perhaps to a button.
  const hasAnswered = !!last.place?.closest(REQUEST) && !holder.closest(REQUEST)
  const isSecond =
    isTwice && (isInField ? place !== last.place : awaitedSince >= last.at || hasClosed || hasAnswered)
  if (!isSecond) last = { press, at, place, dialog: holder.closest(DIALOGS) }
  else if (repeat) last.at = at
  return isSecond
}

/** So long somebody may look at what they wrote before they take it back. */
const CORRECTING_MS = 2000
/** When a letter was last typed where nobody writes, from where the keyboard may go on to a button. */
let writtenAt = -Infinity
/** What was typed there without a pause. */
let written = ''
/** Words were typed in a menu that begin no entry of it: Enter chooses nothing. */
let isSentence = false
function noteLetter(event: KeyboardEvent): void {
  if (!isLetter(event) || event.key === ' ' || isEditableElement(findHolder())) return
  written += event.key
  writtenAt = event.timeStamp
}
/** Until then a menu remembers what was typed in it. */
const SEARCH_MS = 1000
/** By itself it finds an entry only by a single word: a blank would choose the one that is marked. */
function findsInMenu(event: KeyboardEvent): boolean {
  const name = written + event.key
  const menu = findHolder().closest(MENUS)
  if (!menu || !isLetter(event) || !/\S\s/.test(name) || event.timeStamp - writtenAt >= SEARCH_MS)
    return false
  const entry = isSentence ? undefined : findEntry(menu, name)
  entry?.focus()
  isSentence = !entry
  if (entry && event.key === ' ') {
    written = name
    writtenAt = event.timeStamp
  }
  return entry !== undefined
}
/**
 * A question came in the middle of a sentence: the blank between two words is no answer, nor does a sentence choose from a menu,
 * and Backspace takes back its letters, not what is marked there.
 */
function isBetweenWords({ key, timeStamp }: KeyboardEvent): boolean {
  const holder = findHolder()
  const isInSentence = timeStamp - writtenAt < (key === 'Backspace' ? CORRECTING_MS : PAUSE_MS)
  if (!isInSentence) written = ''
  const isMeant =
    key === 'Backspace'
      ? isEditableElement(holder)
      : holder.closest(MENUS)
        ? key === 'Enter' && !isSentence
        : !(holder.matches(BUTTONS) || (key === ' ' && isSentenceKeptAt(holder))) ||
          (key === ' ' && holder.matches(INBOX_ROW))
  const isWritingOn = /^(?:Enter|Backspace| )$/.test(key) && isInSentence && !isMeant
  isSentence = isInSentence && (isSentence || isWritingOn)
  writtenAt = isWritingOn ? timeStamp : -Infinity
  if (isWritingOn) keepOn(key === 'Enter' ? ' ' : key)
  return isWritingOn
}

/** Asked in this order whether a key ends there: it is kept for later, or means nothing any more. */
const DECISIONS: readonly ((event: KeyboardEvent) => boolean)[] = [
  isPerhapsSentence,
  isTooSoonToAnswer,
  isSecondHalf,
  isForCutOffSentence,
  isForNextCommand,
  event => !isKeptByQuestion() && isForBelow(event),
  goesOnFromMenu,
  isForAwaited,
  goesOnFromButton,
  isWrittenAfterSaving,
  isForSentenceBelow,
  findsInMenu,
  isBetweenWords,
]

/**
 * Hears each key before everybody else, and brings what is typed to whom it is meant for. `returnAtOnce` gives the keyboard back
 * to where the person worked.
 */
export function useHeldKeys(store: Parameters<typeof useExpectedPlaces>[0], returnAtOnce: () => void): void {
  useExpectedPlaces(store, (text, isSecret) => keepText(store.state, text, { isSecret }))
  keepFirstKeys()
  goOnInLeftField(returnAtOnce)
  function leave(): void {
    ;(document.activeElement as HTMLElement | null)?.blur()
    returnAtOnce()
  }
  /** A page that was closed has the keyboard until it is drawn anew, and nothing that is typed means it. */
  function leavesClosed(event: KeyboardEvent): boolean {
    const leadsOn = isLetter(event) || isCommand(event) || WALKS.test(event.key)
    const isLeft = leadsOn && !isKeyboardExpected() && findHolder().closest('[inert]') !== null
    if (isLeft) leave()
    return isLeft
  }
  const listen = <Name extends keyof WindowEventMap>(
    name: Name,
    act: (event: WindowEventMap[Name]) => unknown,
  ) => useEventListener(window, name, act, { capture: true })

  let pressedOn: Element | null = null
  listen('keydown', event => {
    pressedOn = findHolder()
    // It was kept until now, and may lead elsewhere.
    if (passedOn.has(event)) return noteAnyKey()
    if (event.isComposing || SILENT.test(event.key)) return
    const hasLeft = leavesClosed(event)
    if (DECISIONS.some(isKept => isKept(event))) {
      noteLetter(event)
      event.preventDefault()
      event.stopImmediatePropagation()
      return
    }
    // What is kept for later leads nowhere.
    noteAnyKey()
    noteSending(event)
    noteSaving(event)
    if (isLetter(event) && isEditableElement(event.target)) noteField(event.target as Element)
    if (hasLeft && (isCommand(event) || !isPageLevelTarget(document.activeElement))) passKeyOn(event)
  })
  // Keys that do something by themselves end before this event.
  listen('keypress', event => {
    // An Enter that chose from the list of a field would open it again: the button below has the keyboard by now.
    if (event.key === 'Enter' && findHolder() !== pressedOn && findHolder().matches(BUTTONS))
      event.preventDefault()
    // The key may have led to the field only now, and what was typed before it stands before it.
    if (isLetter(event)) give()
    noteLetter(event)
    if (isLetter(event) || event.key === 'Enter') keepTypedNowhere(event)
  })
  listen('input', event => {
    // Also what was pasted or spoken is written there.
    last.press = ''
    noteInput(event)
  })
  listen('focusin', noteGoing)
  listen('focusin', settleSoon)
  listen('focusout', noteLeaving)
  // Who goes on by hand begins anew there.
  listen('pointerdown', event => {
    writtenAt = -Infinity
    noteHand()
    endCutOffSentence()
    giveUp()
    endSending()
    notePress(event)
  })
  // Who presses something in a message goes on where they were. It keeps its clicks for itself.
  listen('click', ({ target }) => (target as Element).closest('.velmora-toast-overlay button') && leave())
  // The kit tells them only to whoever made the dialog; here they are heard for all of them.
  const options = { capture: true }
  function close(event: Event): void {
    const layer = event.target as Element
    const holder = findHolder()
    // Whoever has gone on to a field before it was gone stays there.
    const isWrittenOn = isEditableElement(holder) && !layer.contains(holder)
    if (returnsFrom(layer) || isWrittenOn) event.preventDefault()
    pressNextCommand(layer)
  }
  useEventListener(document, 'focusScope.autoFocusOnMount', noteOpening, options)
  useEventListener(document, 'focusScope.autoFocusOnUnmount', close, options)
}
