import { canHoldFocus } from '@/platform/editor-focus.ts'
import { FIELDS, findPlace, getFieldWrittenIn, isWriting, noteTurning, PAUSE_MS } from '@/platform/hand.ts'
import { isEditableElement, isPageLevelTarget } from '../shortcuts/scope-resolution.ts'
import * as words from './waiting-words.ts'
import { DIALOGS, edit, findFields, findHolder, hold, isLetter, isThere, textOf } from './waiting-words.ts'

// Who writes a sentence goes on with it, whatever comes beside it, over it or in its place.

// --- They press a button or open a menu beside it

const POPOVER = '[data-reka-popper-content-wrapper] [role="dialog"]'
/** What somebody presses there has nothing to do with what they work on. */
const OVER = `[role="menu"], [role="listbox"], ${POPOVER}, .velmora-toast-overlay`
const OPEN = `${words.MENUS}, ${POPOVER}[data-state="open"]`
const RAIL = '[data-shortcut-scope="aiRailPane"]'
const PLACES = `[data-shortcut-pane], ${RAIL}, [data-shortcut-scope="gitMergeMessage"]`
/** What stands there has nothing to do with the sentence; buttons at the window's edge belong to whoever works on. */
const ELSEWHERE = `[data-pane-id], ${RAIL}, [role="dialog"], [role="tree"], [data-inbox-overlay]`
/** What one writes in; a field among others is only filled in. */
const WRITING = 'textarea, [contenteditable="true"], input[data-pane-focus-target]'
/** There a digit is an answer. */
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
/** The sentence is gone with the press, and the next key has nothing to do with it. */
const SENDS = '[data-sends-words]'
const LAYER = '[data-dismissable-layer]'
/** The buttons at its foot end a dialog, and turn while they are at it. A window without a foot marks its own. */
const AT_WORK = '[data-slot="footer"] .animate-spin, [data-ends-layer] .animate-spin'
export const isAtWork = (dialog: Element): boolean => dialog.querySelector(AT_WORK) !== null
const WALKING = /^(?:Arrow|Home|End|Page|Tab)/

/** The field that was left for a button beside it, or else for a menu. */
let left: HTMLElement | null = null
let isByButton = false
/** What was typed in the menu; null once somebody walks there by key. */
let search: string | null = ''
let isLeavingMenu = false

const isBeside = (button: Element, field: HTMLElement) =>
  !button.closest(ELSEWHERE) || !!button.closest(PLACES)?.contains(field)
export const findLeftSentence = (): HTMLElement | null => (isByButton ? left : null)

export function notePress({ button: hand, target }: PointerEvent): void {
  endSending()
  if (!(target instanceof Element) || target.closest(OVER)) return
  const holder = findHolder() as HTMLElement
  search = ''
  isLeavingMenu = false
  if (!isPageLevelTarget(holder) && !holder.matches('button')) left = holder.matches(WRITING) ? holder : null
  const button = target.closest('button')
  // Anything has a menu under the other button.
  const pressed = button ?? (hand === 2 ? target : null)
  if (!pressed || !left || !isBeside(pressed, left)) left = null
  isByButton = !!button && !button.matches(SENDS)
}
/** On the button each blank would press it again. Enter still belongs to it, and so does a blank where nothing is written yet. */
export function goesOnFromButton(event: KeyboardEvent): boolean {
  const { key } = event
  // Who walks on from the button by keyboard means the buttons.
  if (key === 'Tab') isByButton = false
  if (!left || !isByButton || !isLetter(event) || (key === ' ' && !textOf(left))) return false
  const holder = findHolder()
  // A button may be gone once it was pressed.
  if (!isPageLevelTarget(holder) && !(holder.matches('button') && isBeside(holder, left))) return false
  if ((/\d/.test(key) && holder.closest(REQUEST)) || !canHoldFocus(left)) return false
  left.focus({ preventScroll: true })
  // The letters before this one may still be waiting.
  words.give()
  return words.insert(key)
}
/** A single word looks for an entry of a menu; with the next one the menu closes, and all that was typed in it is for the sentence. */
export function goesOnFromMenu(event: KeyboardEvent): boolean {
  const { key } = event
  const field = left
  const holder = findHolder()
  const menu = field && !words.isKeyboardExpected() && holder.closest(OPEN)
  // Beside its search there may be buttons, which stay once they were pressed.
  if (!menu || (menu.querySelector(FIELDS) && !holder.matches('button'))) return false
  if (WALKING.test(key)) search = null
  if (search === null || !isLetter(event) || !canHoldFocus(field)) return false
  search += key
  // The first blank would choose what is ticked.
  if (!search.trim() || !search.includes(' ')) return key === ' ' && textOf(field) !== ''
  isLeavingMenu = true
  menu.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  words.typeIntoNextField(search, holder => holder === field)
  return true
}

// --- A dialog comes over it

const CONFIRMATION = '.velmora-popup-overlay'
/** So long it may take to see that a question has come. */
const READ_MS = 1000

interface Question {
  /**
   * Or the dialog that asks once more before it does what it was told: what is typed on is for what lies below both. Null where
   * nobody wrote: letters mean nothing to a question, so whoever types some believes to be elsewhere.
   */
  field: HTMLElement | null
  /** They wrote as it came, or have begun before they can have read it. */
  isKept: boolean
  text: string
  /** When it came, and then when they last wrote. */
  at: number
}
const questions = new WeakMap<Element, Question>()
/** A dialog whose words are on their way, or were refused: what is typed on is for what lies below. */
let sent: {
  layer: Element
  /** Null once somebody turns to something else there. */
  field: Element | null
  text: string
  /** What was written since in the field, and what after that, while it was off. No name that is refused ends with it. */
  rest: string
  later: string
  laterAt: number
} | null = null
function endSending(): void {
  if (sent) Object.assign(sent, { field: null, rest: '' })
}

const findLayerAtWork = (above: Element) =>
  [...document.querySelectorAll<HTMLElement>(LAYER)].findLast(
    layer => layer !== above && isThere(layer) && isAtWork(layer),
  )
/** Who pressed the button that sends a dialog writes on as well. */
function goOnBelow(layer: Element, field: Element): void {
  if (sent?.field && sent.layer === layer) return
  const later = sent?.layer === layer ? sent.later : ''
  sent = { layer, field, text: '', rest: '', later, laterAt: -Infinity }
}

/**
 * A dialog that comes while somebody writes, or is about to, has the keyboard, but none of its buttons has: what they write on
 * is kept for their field, and until their hands rest no key says anything to the question.
 */
export function noteOpening(event: Event): void {
  const dialog = event.target as HTMLElement
  const holder = findHolder() as HTMLElement
  if (!dialog.matches(DIALOGS)) return
  const isKept = isWriting()
  const asking = isKept ? null : findLayerAtWork(dialog)
  if (asking) goOnBelow(asking, holder)
  // They asked for it from a menu or by a button beside the sentence.
  const field = asking ?? (isKept || isEditableElement(holder) ? holder : left)
  if (!field && !dialog.matches(CONFIRMATION)) return
  questions.set(dialog, { field, isKept, text: '', at: performance.now() })
  if (!isKept) return
  event.preventDefault()
  dialog.focus()
}
/** A question without a field of its own, which somebody may not have expected. */
export function findQuestion(): Element | null {
  const dialog = findHolder().closest(DIALOGS)
  return dialog && questions.has(dialog) && !dialog.querySelector(FIELDS) ? dialog : null
}
/** Of the window, of a stack of panes, and of the threads in one. */
export const TABS = '[data-workspace-tab-id], [data-pane-id][role="tab"], [data-thread-id][data-active]'
export const BUTTONS = 'button, a[href]'
const TURNED = -Infinity
const leadsAway = (place: Element) => place.matches(TABS) || !place.closest('[data-pane-id]')
/**
 * Who pressed elsewhere as the question came, and hasn't read it, believes to be there; behind a tab once that is open. What a
 * button would have led to isn't there, so words for that are for no field.
 */
export function turnFromQuestion(dialog: HTMLElement, place: HTMLElement): void {
  const pressed = place.closest<HTMLElement>(TABS) ?? place.closest<HTMLElement>(BUTTONS)
  const field = pressed ?? (findFields(place)[0] as HTMLElement | undefined)
  const known = questions.get(dialog)
  // What they press after a tab, or a button of the window, stands behind that one.
  if (!field || known?.text) return
  if (known?.at === TURNED && leadsAway(known.field!) && !leadsAway(field)) return
  questions.set(dialog, { field, isKept: true, text: '', at: TURNED })
  dialog.focus()
}
export function isForSentenceBelow(event: KeyboardEvent): boolean {
  const { key, timeStamp: at } = event
  const holder = findHolder()
  const dialog = holder.closest<HTMLElement>(DIALOGS)
  const question = dialog && questions.get(dialog)
  if (!question) return false
  // What has a place of its own for the keyboard, such as a drawing or a field, has a use for letters.
  const isAtQuestion = (holder === dialog || holder.matches('button')) && !dialog.querySelector(FIELDS)
  if (
    !question.isKept &&
    isLetter(event) &&
    isAtQuestion &&
    (!question.field || at - question.at < READ_MS)
  ) {
    question.text += words.takeTypedAhead()
    // By itself it may be an answer.
    if (key === ' ') question.text = key
    else {
      question.isKept = true
      dialog.focus()
    }
  }
  // By hand they went on to what the question offers.
  if (!question.isKept || document.activeElement !== dialog) return false
  if (!isLetter(event) && key !== 'Backspace') {
    const isWritingOn = at - question.at < PAUSE_MS
    if (isWritingOn && key === 'Enter' && question.text) question.text += '\n'
    return isWritingOn
  }
  question.at = at
  question.text = edit(question.text, key)
  return true
}
/** A prompt, or the change of one. */
const PROMPT = '[data-shortcut-scope="aiPanePrompt"]:not([data-ai-prompt-suggestion-open])'
/** Enter sends what stands in a dialog; where lines are written, it does so only with Ctrl. */
export function noteSending(event: KeyboardEvent): void {
  if (isLetter(event) || event.key === 'Backspace') return
  endSending()
  const field = event.key === 'Enter' ? findHolder().closest(FIELDS) : null
  const layer = field?.closest(LAYER)
  const text = field ? textOf(field) : ''
  if (!field || !layer || !text) return
  const isPrompt = field.closest(PROMPT) !== null && !event.shiftKey
  if (!words.isCommand(event) && !field.matches('input') && !isPrompt) return
  const later = sent?.layer === layer ? sent.later : ''
  sent = { layer, field, text, rest: '', later, laterAt: -Infinity }
}
let carriedOn: Element | null = null
/** Whether what was written in there since is for what lies below, and comes there by itself. */
export const isCarriedOn = (place: Element): boolean =>
  [sent?.field, carriedOn].some(field => !!field && place.contains(field))
/** Whether somebody has written something there since, and isn't waiting for what becomes of it. */
export const isGoneOnFrom = (place: Element): boolean =>
  !!sent?.field && place.contains(sent.field) && (sent.rest + sent.later).trim() !== ''
/** The dialog that has the keyboard while its words are on their way. Its field may be off for that. */
export function findSendingDialog(): Element | null {
  const holder = findHolder()
  if (!sent?.field || !holder.contains(sent.field)) return null
  return holder !== sent.field || isAtWork(sent.layer) ? sent.layer : null
}
/** Its field is off for that, or was when they began the word that they are in. */
export function isForBelow(event: KeyboardEvent): boolean {
  const { key, timeStamp: at } = event
  if (!(isLetter(event) || key === 'Backspace' || key === 'Enter')) return false
  const holder = findHolder()
  const layer = isEditableElement(holder) ? null : holder.closest(LAYER)
  // They have pressed what they go on with.
  if (layer && layer === holder && questions.get(layer)?.isKept) return false
  const isBusy = !!layer && isAtWork(layer)
  if (isBusy) goOnBelow(layer, holder)
  if (!sent?.field) return false
  const isBack = !isBusy && sent.field.contains(holder)
  if (isBack ? at - sent.laterAt > PAUSE_MS : !isBusy && !holder.contains(sent.field)) return false
  // Nothing that waits is sent unseen, but what follows is another message.
  sent.later = key === 'Enter' && sent.later ? `${sent.later}\n` : edit(sent.later, key)
  sent.laterAt = at
  return true
}
/** Who corrects what they wrote before means the dialog. */
export function noteInput({ target }: Event): void {
  if (!sent?.field?.contains(target as Element)) return
  const text = textOf(sent.field)
  if (text.startsWith(sent.text)) sent.rest = text.slice(sent.text.length)
  else endSending()
}
/** Nothing that was kept is sent unseen, also where Enter was pressed behind it. */
const asOneLine = (text: string) => text.replace(/\n+$/, '').replaceAll('\n', ' ')
/** Whether the keyboard goes back to a sentence as a menu or dialog closes. */
export function returnsFrom(layer: Element): boolean {
  if (isLeavingMenu && left) {
    const field = left
    setTimeout(() => field.focus({ preventScroll: true }))
    return true
  }
  if (sent && layer.contains(sent.layer)) {
    const next = asOneLine(sent.rest + sent.later)
    // What follows a press elsewhere is for another field.
    if (questions.get(layer)?.text) words.tellLost(next)
    else hold(next)
    carriedOn = sent.field
    sent = null
    // Its field goes, but no sentence with it.
    noteTurning()
    const field = findLeftSentence()
    // The button that led there would have no use for them.
    if (next && field && canHoldFocus(field)) {
      field.focus({ preventScroll: true })
      return true
    }
  }
  const question = questions.get(layer)
  questions.delete(layer)
  if (!question?.isKept) return false
  const { field } = question
  if (field && sent?.layer === field) {
    sent.later += question.text
    return false
  }
  const text = asOneLine(question.text)
  if (field?.matches(TABS)) {
    if (!text) return false
    noteTurning()
    hold(text, isThere(field) ? words.leadElsewhere(() => field.click()) : undefined, true)
    return true
  }
  hold(text, field ? holder => holder === field : undefined, true)
  if (!field || !canHoldFocus(field)) return false
  field.focus({ preventScroll: true })
  return true
}

// --- Its field goes: the rest was meant for nobody else, least of all for the agent whose prompt comes to the front

/** Eyes that are on the words see only by then that their field has gone. What is drawn anew is there again. */
const UNSEEN_MS = 1000
/** The last letters may not have been kept yet. */
const LATE_LETTERS = 8

let cut: { field: Element; place: Element | null; text: string; lines: string; rest: string } | null = null
let timer: ReturnType<typeof setTimeout> | undefined

/** Whether the keyboard is, or may soon be, in a field to which the words have gone. */
function goesOn({ place, text }: NonNullable<typeof cut>): boolean {
  const { paneId = '' } = (place as HTMLElement | null)?.dataset ?? {}
  // The same pane may be drawn anew.
  const now = place?.isConnected ? place : document.querySelector(`[data-pane-id="${CSS.escape(paneId)}"]`)
  const kept = text.trim().slice(0, -LATE_LETTERS)
  const fields = now ? findFields(now).filter(field => textOf(field).includes(kept)) : []
  const holder = findHolder()
  if (!isPageLevelTarget(holder)) return fields.some(field => field.contains(holder))
  return fields.length > 0 && (!words.isKeyboardExpected() || words.isExpected(now!))
}
export function endCutOffSentence(): void {
  clearTimeout(timer)
  const sentence = cut
  cut = null
  if (!sentence || getFieldWrittenIn() !== sentence.field || isThere(sentence.field)) return
  if (sentence.rest && findHolder().matches(FIELDS) && goesOn(sentence)) words.insert(sentence.rest)
  else words.tellLost(sentence.text + sentence.rest, sentence.lines + sentence.rest)
}
function endIn(ms: number): void {
  clearTimeout(timer)
  timer = setTimeout(endCutOffSentence, ms)
}
/** The keyboard leaves a field, perhaps as that goes. */
export function noteLeaving({ target }: Event): void {
  if (!(target instanceof Element) || target !== getFieldWrittenIn()) return
  endCutOffSentence()
  // The command line of a terminal comes and goes with each command, and what is typed meanwhile is its own.
  if (target.closest(words.SHELLS) || target === sent?.field) return
  const text = textOf(target)
  // Editors have an element for each line.
  const lines = text && !('value' in target) ? (target as HTMLElement).innerText : text
  cut = { field: target, place: findPlace(target), text, lines, rest: '' }
  endIn(UNSEEN_MS)
}
export function isForCutOffSentence(event: KeyboardEvent): boolean {
  const { key } = event
  if (!cut || isThere(cut.field)) return false
  const isText = isLetter(event) || key === 'Enter' || key === 'Backspace'
  // It may have gone on elsewhere, with its words.
  if (!isText || getFieldWrittenIn() !== cut.field || goesOn(cut)) {
    endCutOffSentence()
    return false
  }
  cut.rest = edit(cut.rest, key)
  endIn(PAUSE_MS)
  return true
}
