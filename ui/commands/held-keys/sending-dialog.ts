import { canHoldFocus } from '@/platform/editor-focus.ts'
import { FIELDS, noteTurning, PAUSE_MS } from '@/platform/hand.ts'
import { isEditableElement } from '../shortcuts/scope-resolution.ts'
import { findLeftSentence } from './button-beside.ts'
import * as words from './waiting-words.ts'
import { edit, findHolder, isLetter, isThere, textOf } from './waiting-words.ts'

// Who writes a sentence goes on with it, also while a dialog is sending what they wrote in it: that is for
// what lies below.

const LAYER = '[data-dismissable-layer]'
/** The buttons at its foot end a dialog, and turn while they are at it. A window without a foot marks its own. */
const AT_WORK = '[data-slot="footer"] .animate-spin, [data-ends-layer] .animate-spin'
export const isAtWork = (dialog: Element): boolean => dialog.querySelector(AT_WORK) !== null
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
export function endSending(): void {
  if (sent) Object.assign(sent, { field: null, rest: '' })
}

export const findLayerAtWork = (above: Element) =>
  [...document.querySelectorAll<HTMLElement>(LAYER)].findLast(
    layer => layer !== above && isThere(layer) && isAtWork(layer),
  )
/** Who pressed the button that sends a dialog writes on as well. */
export function goOnBelow(layer: Element, field: Element): void {
  if (sent?.field && sent.layer === layer) return
  const later = sent?.layer === layer ? sent.later : ''
  sent = { layer, field, text: '', rest: '', later, laterAt: -Infinity }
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
export const asOneLine = (text: string) => text.replace(/\n+$/, '').replaceAll('\n', ' ')
/** What was typed over a dialog that is at work, and is for what lies below that as well. */
export function addLater(layer: Element, text: string): boolean {
  if (sent?.layer !== layer) return false
  sent.later += text
  return true
}
export const isSentField = (field: Element): boolean => field === sent?.field
/** Brings what was written since to what lies below, unless they have pressed elsewhere; true when the keyboard is there. */
export function returnsFromSending(layer: Element, hasTurned: boolean): boolean {
  if (!sent || !layer.contains(sent.layer)) return false
  const next = asOneLine(sent.rest + sent.later)
  // What follows a press elsewhere is for another field.
  if (hasTurned) words.tellLost(next)
  else words.hold(next, undefined, { isFromElsewhere: true })
  carriedOn = sent.field
  sent = null
  // Its field goes, but no sentence with it.
  noteTurning()
  const field = findLeftSentence()
  // The button that led there would have no use for them.
  if (!next || !field || !canHoldFocus(field)) return false
  field.focus({ preventScroll: true })
  return true
}
