import type { QueuedPrompt } from './session-records.ts'

/** Why a prompt that waited wasn't sent. */
export const FAILED = 'The turn before it failed.'
export const ENDED = 'Orvo ended before it was sent.'
export const UNANSWERED = 'Orvo ended before the agent answered.'
export const STOPPED = 'You stopped the agent before it was sent.'
const REASONS: readonly unknown[] = [FAILED, ENDED, UNANSWERED, STOPPED]

/** Whoever sends something again goes on with it, in the order in which it was written. What they may not pay for needs a press. */
export const goesBeforeNext = ({ dispatchError }: QueuedPrompt): boolean => REASONS.includes(dispatchError)
