import { PAUSE_MS } from '@/platform/hand.ts'
import { findShortcutActionsForEvent } from '../shortcuts/key-events.ts'
import { useShortcutBindings } from '../shortcuts/shortcut-labels.ts'
import { findQuestion, findSendingDialog } from './sentences.ts'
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
// pressed again as soon as the dialog has gone, and what was typed since is for what it opens. So is that which was typed behind
// a key to another tab or pane as a question came in its way.

const LEADS = /^(?:focusAiPrompt|focusPane|goToWorkspaceTab|(?:next|previous)WorkspaceTab|openGitCommitPane)/
const leadsElsewhere = (event: KeyboardEvent) =>
  findShortcutActionsForEvent(event, useShortcutBindings().value, [
    'workspace',
    'paneNavigation',
    'aiPane',
  ]).some(id => LEADS.test(id))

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
  const sending = findSendingDialog()
  const dialog = sending ?? findQuestion()
  if (dialog && isCommand(event) && (sending || leadsElsewhere(event))) {
    if (!event.repeat) next = { press: event, dialog, text: '', at }
    return true
  }
  if (!next) return false
  // They have read the question, and answer it.
  if (dialog && !sending && key === 'Enter' && at - next.at > PAUSE_MS) return false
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
