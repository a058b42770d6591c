import { PAUSE_MS } from '@/platform/hand.ts'
import { findSendingDialog } from './sentences.ts'
import {
  edit,
  findHolder,
  hold,
  isCommand,
  isLetter,
  passedOn,
  settleSoon,
  tellLost,
} from './waiting-words.ts'

// A dialog stands until what it asked for is done, and who knows what comes next doesn't wait for it: the key that opens that is
// pressed again as soon as the dialog has gone, and what was typed since is for what it opens.

/** What was typed for the place below is written there first. */
const AFTER_WORDS_MS = 60

let next: { press: KeyboardEvent; dialog: Element; text: string; at: number } | null = null

function callOff(): void {
  const text = next?.text ?? ''
  next = null
  tellLost(text)
}
export function isForNextCommand(event: KeyboardEvent): boolean {
  const { key, timeStamp: at } = event
  const dialog = findSendingDialog()
  if (dialog && isCommand(event)) {
    if (!event.repeat) next = { press: event, dialog, text: '', at }
    return true
  }
  if (!next) return false
  // It was refused, and they correct what stands there; or they went on by hand.
  const isBack = !dialog && next.dialog.isConnected && next.dialog.contains(findHolder())
  const isText = isLetter(event) || key === 'Backspace' || key === 'Enter'
  if (!isText || (isBack && at - next.at > PAUSE_MS)) {
    callOff()
    return false
  }
  next.text = key === 'Enter' ? next.text && `${next.text}\n` : edit(next.text, key)
  next.at = at
  return true
}
/** For when a layer closes. */
export function pressNextCommand(layer: Element): void {
  if (!next || !layer.contains(next.dialog)) return
  setTimeout(() => {
    if (!next) return
    const { press, text } = next
    next = null
    const again = new KeyboardEvent(press.type, press)
    passedOn.add(again)
    findHolder().dispatchEvent(again)
    hold(text)
    settleSoon()
  }, AFTER_WORDS_MS)
}
