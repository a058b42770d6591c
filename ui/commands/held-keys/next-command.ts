import { PAUSE_MS } from '@/platform/hand.ts'
import { findShortcutActionsForEvent } from '../shortcuts/key-events.ts'
import { isEditableElement } from '../shortcuts/scope-resolution.ts'
import { useShortcutBindings } from '../shortcuts/shortcut-labels.ts'
import { findQuestion } from './question-above.ts'
import { findSendingDialog } from './sending-dialog.ts'
import {
  edit,
  findHolder,
  hold,
  isCommand,
  isLetter,
  leadElsewhere,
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

/** They mean nothing to a name that is on its way, and lead on from where the person is then. */
export const WALKS = /^(?:ArrowUp|ArrowDown|F\d)/

/** What was typed for the place below is written there first. */
const AFTER_WORDS_MS = 60

/** Keys, and what was typed behind them. */
let next: { steps: (KeyboardEvent | string)[]; dialog: Element; isQuestion: boolean; at: number } | null =
  null

function callOff(): void {
  const words = next?.steps.filter(step => typeof step === 'string') ?? []
  next = null
  tellLost(words.join(' '))
}
function type(key: string): void {
  const { steps } = next!
  const last = steps.at(-1)
  const text = typeof last === 'string' ? last : ''
  if (text) steps.pop()
  const now = key === 'Enter' ? text && `${text}\n` : edit(text, key)
  if (now) steps.push(now)
}
export function isForNextCommand(event: KeyboardEvent): boolean {
  const { key, timeStamp: at } = event
  const sending = findSendingDialog()
  const dialog = sending ?? findQuestion()
  const isOff = sending && !isEditableElement(findHolder())
  const leads = (sending && WALKS.test(key)) || (isCommand(event) && (isOff || leadsElsewhere(event)))
  if (dialog && leads) {
    if (next?.dialog !== dialog) next = { steps: [], dialog, isQuestion: !sending, at }
    next.at = at
    if (!event.repeat) next.steps.push(event)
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
  type(key)
  next.at = at
  return true
}
function press(key: KeyboardEvent): void {
  const again = new KeyboardEvent(key.type, key)
  passedOn.add(again)
  findHolder().dispatchEvent(again)
}
/** For when a layer closes. */
export function pressNextCommand(layer: Element): void {
  if (!next || !layer.contains(next.dialog)) return
  setTimeout(() => {
    const { isQuestion = false, steps = [] } = next ?? {}
    next = null
    let isMeant: Parameters<typeof hold>[1]
    for (const step of steps) {
      if (typeof step === 'string') hold(step, isMeant, { isAnswered: isQuestion })
      else isMeant = leadElsewhere(() => press(step))
    }
    settleSoon()
  }, AFTER_WORDS_MS)
}
