import type { QueuedPrompt } from './session-records.ts'

/** Reasons why a queued prompt wasn't sent. */
export const FAILED = 'The turn before it failed.'
export const ENDED = 'Orvo ended before it was sent.'
export const UNANSWERED = 'Orvo ended before the agent answered.'
export const STOPPED = 'You stopped the agent before it was sent.'
/** Why a prompt by an agent with fewer rights waits: that agent could have another one do what it was refused itself. */
export const FROM_LESS_FREE =
  'Another agent wrote this, which may do less by itself than this one. Send it if you agree.'
/** Why an agent's prompt waits at the end of a long chain. Without the person, agents could keep each other at work for ever. */
export const FROM_LONG_CHAIN =
  'Agents and automations keep setting each other off, and this would go on with it. Send it if you agree.'
/** Why an event for which an agent waits doesn't wake it. Without the person, an agent could wake itself for ever. */
export const WOKEN_OFTEN =
  'Monitors keep waking this agent without a word from you, so they are paused. Send this or write something, and they go on.'
/** The prompt's turn came while the person was editing it, or another one before it. It is sent once the edit is finished. */
export const UNSAVED = 'A change was not saved when its turn came.'
/** Whether an edit of the prompt was abandoned. Then only the person can send it. */
export const wasLeft = ({ correction, dispatchError }: QueuedPrompt): boolean =>
  dispatchError === UNSAVED && correction !== undefined
/** Whether lists of threads show the prompt as a question to the person. */
export const needsPerson = ({ dispatchError }: QueuedPrompt): boolean =>
  [UNANSWERED, FROM_LESS_FREE, FROM_LONG_CHAIN, WOKEN_OFTEN].some(reason => reason === dispatchError)
const REASONS: readonly unknown[] = [FAILED, ENDED, UNANSWERED, STOPPED, UNSAVED, WOKEN_OFTEN]

/**
 * The queued prompts that are sent, in order, when the person sends something again. Prompts that need the person's consent
 * aren't included, and nothing goes before a prompt with an unsaved edit.
 */
export function listHeld(queue: readonly QueuedPrompt[]): QueuedPrompt[] {
  const changed = queue.findIndex(({ correction }) => correction)
  return queue
    .slice(0, changed < 0 ? undefined : changed)
    .filter(({ dispatchError }) => REASONS.includes(dispatchError))
}
