import { canHoldFocus } from '@/platform/editor-focus.ts'
import { FIELDS, isWriting, noteTurning, PAUSE_MS } from '@/platform/hand.ts'
import { keyEventMatchesBinding } from '../shortcuts/key-events.ts'
import { isEditableElement } from '../shortcuts/scope-resolution.ts'
import { findLeft, returnsFromMenu } from './button-beside.ts'
import { addLater, asOneLine, findLayerAtWork, goOnBelow, returnsFromSending } from './sending-dialog.ts'
import * as words from './waiting-words.ts'
import { DIALOGS, edit, findFields, findHolder, hold, isLetter, isThere } from './waiting-words.ts'

// Who writes a sentence goes on with it, also when a question comes over it.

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
  /** They pressed a tab, and then something behind it. */
  isBehind?: boolean
  /** They marked all that they had written: the next letter replaces it, and with it what stands in the field. */
  isAllMarked?: boolean
  isReplaced?: boolean
}
/** In a command line the same key only leads to its beginning. */
const marksAll = (event: KeyboardEvent, { field }: Question) =>
  keyEventMatchesBinding(event, 'Mod+A') && isEditableElement(field) && !field!.closest(words.SHELLS)
const questions = new WeakMap<Element, Question>()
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
  const field = asking ?? (isKept || isEditableElement(holder) ? holder : findLeft())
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
  if (known?.text) return
  // What they press after a tab, or a button of the window, stands behind that one.
  if (known?.at === TURNED && leadsAway(known.field!) && !(field && leadsAway(field))) {
    known.isBehind = true
    return
  }
  if (!field) return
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
  if (isAtQuestion && marksAll(event, question)) {
    question.isAllMarked = true
    return true
  }
  // An arrow, say, leaves all of it as it is.
  if (!isLetter(event) && !words.isCommand(event) && key !== 'Backspace') question.isAllMarked = false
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
  if (question.isAllMarked) Object.assign(question, { text: '', isAllMarked: false, isReplaced: true })
  question.text = edit(question.text, key)
  // It says so (app.css): who doesn't see them writes them again.
  dialog.dataset.keptWords = words.showKept(asOneLine(question.text))
  return true
}
/** They have pressed what they go on with. */
export function isKeptByQuestion(): boolean {
  const holder = findHolder()
  return !isEditableElement(holder) && questions.get(holder)?.isKept === true
}
/** Whether the keyboard goes back to a sentence as a menu or dialog closes. */
export function returnsFrom(layer: Element): boolean {
  if (returnsFromMenu() || returnsFromSending(layer, !!questions.get(layer)?.text)) return true
  const question = questions.get(layer)
  questions.delete(layer)
  if (!question?.isKept) return false
  const { field } = question
  if (field && addLater(field, question.text)) return false
  const text = asOneLine(question.text)
  if (field?.matches(TABS)) {
    if (!text) return false
    noteTurning()
    // Nobody knows which field that was: in the next best one a message could go to another agent.
    if (question.isBehind) {
      if (isThere(field)) field.click()
      words.tellLost(text)
      return true
    }
    hold(text, isThere(field) ? words.leadElsewhere(() => field.click()) : undefined, { isAnswered: true })
    return true
  }
  hold(text, field ? holder => holder === field : undefined, { isAnswered: true })
  if (!field || !canHoldFocus(field)) return false
  field.focus({ preventScroll: true })
  if (text && question.isReplaced && findHolder() === field) document.execCommand('selectAll')
  return true
}
