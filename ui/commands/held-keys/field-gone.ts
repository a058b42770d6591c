import { FIELDS, findPlace, getFieldWrittenIn, PAUSE_MS } from '@/platform/hand.ts'
import { isPageLevelTarget } from '../shortcuts/scope-resolution.ts'
import { isSentField } from './sending-dialog.ts'
import * as words from './waiting-words.ts'
import { edit, findFields, findHolder, isLetter, isThere, textOf } from './waiting-words.ts'

// The field of a sentence goes: the rest was meant for nobody else, least of all for the agent whose prompt comes to the front.

/** Eyes that are on the words see only by then that their field has gone. What is drawn anew is there again. */
const UNSEEN_MS = 1000
/** The last letters may not have been kept yet. */
const LATE_LETTERS = 8

let cut: {
  field: Element
  place: Element | null
  /** Null after Enter. Once somebody writes elsewhere, they have gone on. */
  writtenIn: Element | null
  text: string
  lines: string
  rest: string
} | null = null
let timer: ReturnType<typeof setTimeout> | undefined
/** The field in which Enter was the last key: it goes once its words are saved. */
let savedIn: Element | null = null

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
  if (!sentence || getFieldWrittenIn() !== sentence.writtenIn || isThere(sentence.field)) return
  if (sentence.rest && findHolder().matches(FIELDS) && goesOn(sentence)) words.insert(sentence.rest)
  else words.tellLost(sentence.text + sentence.rest, sentence.lines + sentence.rest)
}
function endIn(ms: number): void {
  clearTimeout(timer)
  timer = setTimeout(endCutOffSentence, ms)
}
export function noteSaving({ key }: KeyboardEvent): void {
  savedIn = key === 'Enter' ? findHolder().closest(FIELDS) : null
}
/** The keyboard leaves a field, perhaps as that goes. */
export function noteLeaving({ target }: Event): void {
  const writtenIn = getFieldWrittenIn()
  if (!(target instanceof Element) || (target !== writtenIn && target !== savedIn)) return
  endCutOffSentence()
  // The command line of a terminal comes and goes with each command, and what is typed meanwhile is its own.
  if (target.closest(words.SHELLS) || isSentField(target)) return
  const isSaved = target !== writtenIn
  const text = isSaved ? '' : textOf(target)
  // Editors have an element for each line.
  const lines = text && !('value' in target) ? (target as HTMLElement).innerText : text
  cut = { field: target, place: findPlace(target), writtenIn, text, lines, rest: '' }
  endIn(isSaved ? PAUSE_MS : UNSEEN_MS)
}
/** The words were saved, and the button that began them has the keyboard again: what is written on at once isn't for that. */
export function isWrittenAfterSaving(event: KeyboardEvent): boolean {
  const holder = findHolder()
  const isOnButton = holder.matches('button:not([role])') && findPlace(holder) === cut?.place
  if (!cut || cut.writtenIn || !isOnButton || !isLetter(event) || isThere(cut.field)) return false
  cut.rest = event.key
  endIn(PAUSE_MS)
  return true
}
export function isForCutOffSentence(event: KeyboardEvent): boolean {
  const { key } = event
  if (!cut || isThere(cut.field) || !(cut.writtenIn || cut.rest)) return false
  const isText = isLetter(event) || key === 'Enter' || key === 'Backspace'
  // It may have gone on elsewhere, with its words.
  if (!isText || getFieldWrittenIn() !== cut.writtenIn || goesOn(cut)) {
    endCutOffSentence()
    return false
  }
  cut.rest = edit(cut.rest, key)
  endIn(PAUSE_MS)
  return true
}
