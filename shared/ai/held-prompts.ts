import type { QueuedPrompt } from './session-records.ts'

/** Why a prompt that waited wasn't sent. */
export const FAILED = 'The turn before it failed.'
export const ENDED = 'Orvo ended before it was sent.'
export const UNANSWERED = 'Orvo ended before the agent answered.'
export const STOPPED = 'You stopped the agent before it was sent.'
/** An agent that must ask could else have a freer one do what it was refused. */
export const FROM_LESS_FREE =
  'Another agent wrote this, which may do less by itself than this one. Send it if you agree.'
/** Its turn came while it, or one before it, was being changed. It goes on by itself once that is over. */
export const UNSAVED = 'A change was not saved when its turn came.'
/** Whoever finds it so comes back to a change that was left: it waits for a hand by now. */
export const wasLeft = ({ correction, dispatchError }: QueuedPrompt): boolean =>
  dispatchError === UNSAVED && correction !== undefined
/** What the lists of threads show as a question to the person. */
export const needsPerson = ({ dispatchError }: QueuedPrompt): boolean =>
  dispatchError === UNANSWERED || dispatchError === FROM_LESS_FREE
const REASONS: readonly unknown[] = [FAILED, ENDED, UNANSWERED, STOPPED, UNSAVED]

/**
 * Whoever sends something again goes on with these, in the order in which they were written. What they may not pay for needs
 * a press, and nothing overtakes a prompt with a change that isn't saved.
 */
export function listHeld(queue: readonly QueuedPrompt[]): QueuedPrompt[] {
  const changed = queue.findIndex(({ correction }) => correction)
  return queue
    .slice(0, changed < 0 ? undefined : changed)
    .filter(({ dispatchError }) => REASONS.includes(dispatchError))
}
