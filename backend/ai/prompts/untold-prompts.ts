import { UNANSWERED } from '@shared/ai/held-prompts.ts'
import type { AttachmentPayload, PaneContext } from '@shared/ai/prompt-records.ts'
import { noteUnread } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionView, QueuedPrompt } from '@shared/ai/session-records.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import type { ThreadRecord } from '../thread-record.ts'
import type { ThreadDetails } from '../thread-store.ts'

// Prompts stand in the transcript as soon as their turn begins. The agent gets them later, or never: its program may fail to start, or
// the person stops the turn before.

/** Tells if a prompt repeats an earlier one: the same text, with at least the same files and quotes. */
function isSameAgain(earlier: QueuedPrompt, { attachments, contexts = [], text }: QueuedPrompt): boolean {
  const isBrought = ({ name, size }: AttachmentPayload) =>
    attachments.some(file => file.name === name && file.size === size)
  const isQuoted = (quote: PaneContext) => contexts.some(other => other.text === quote.text)
  return (
    earlier.text === text && earlier.attachments.every(isBrought) && (earlier.contexts ?? []).every(isQuoted)
  )
}

/**
 * Keeps the prompt of a turn that begins. With `isOwn`, the person wrote it, and gets it back if Orvo ends before the agent has begun
 * to answer.
 */
export function keepUntold(
  { details }: ThreadRecord,
  turnId: string,
  prompt: QueuedPrompt,
  isOwn = true,
): void {
  // A prompt that is sent again counts once. Its files would otherwise be sent again for each failed attempt.
  const others = details.untold?.filter(earlier => !isSameAgain(earlier.prompt, prompt)) ?? []
  details.untold = [...others, { turnId, prompt }]
  details.unanswered = isOwn ? { turnId, prompt } : undefined
}
/** Forgets the last prompt once the agent has begun to answer, because the agent knows it then. */
export function forgetAnswered({ details, view }: ThreadRecord): void {
  delete details.unanswered
  const last = view.turns.at(-1)!.id
  if (details.untold?.some(({ turnId }) => turnId === last))
    details.untold = details.untold.filter(({ turnId }) => turnId !== last)
}
/**
 * Lists earlier prompts that never reached the agent, because their turns were stopped or failed before. The transcript shows them
 * like all others, so the person expects the agent to know them.
 */
export function listUntold(
  { details, view }: ThreadRecord,
  running: QueuedPrompt,
): NonNullable<ThreadDetails['untold']> {
  const isShown = (turnId: string) => view.turns.some(({ id }) => id === turnId)
  return (details.untold ?? []).filter(({ prompt, turnId }) => prompt !== running && isShown(turnId))
}
/**
 * Puts the last prompt back into the queue if the agent hadn't begun to answer it when Orvo ended. The person can then send it
 * again.
 */
export function requeueUnanswered(view: AiSessionView, { unanswered }: ThreadDetails): void {
  const { status, turns } = view
  const last = turns.at(-1)
  const isWaiting = (status === 'submitted' || status === 'streaming') && !hasPendingInput(view)
  if (!isWaiting || !unanswered || last?.id !== unanswered.turnId || last.items.length) return
  // Steering prompts that were meant for this turn may be queued, too. The prompt becomes one of them, so that all are sent
  // together.
  const kind = view.queuedPrompts.some(one => one.kind === 'steer') ? 'steer' : 'queue'
  const prompt: QueuedPrompt = { ...unanswered.prompt, kind, dispatchError: UNANSWERED }
  view.turns = turns.slice(0, -2)
  view.queuedPrompts = [prompt, ...view.queuedPrompts]
  view.status = 'ready'
  noteUnread(view)
}
