/*
 * Measures how long a turn spent on tool calls, thinking and writing. `startTurnTiming` stores a
 * record for the session, `recordTurnTimingEvent` turns events into intervals on it, and
 * `finishTurnTiming` removes it and adds the intervals up. Without a start, events are ignored and
 * finishing returns null. Thinking and writing close each other, but both can overlap a running
 * tool, so the three durations may add up to more than the turn took.
 */
import type { AiSessionEvent } from './session-events.ts'
import type { AiSession, TurnCompletionStats } from './session-records.ts'

type Interval = readonly [start: number, end: number]
type Durations = Required<
  Pick<TurnCompletionStats, 'toolCallsDurationMs' | 'thinkingDurationMs' | 'messageGenerationDurationMs'>
>

/** When an agent used tools, thought and wrote during a turn. Several tools may run at the same time. */
export interface TurnTiming {
  startedAtMs: number
  toolIntervals: Interval[]
  thinkingIntervals: Interval[]
  messageIntervals: Interval[]
  activeToolStarts: Map<string, number>
  thinkingStartMs: number | null
  messageStartMs: number | null
  finishedDurations: Durations | null
}

const createTurnTiming = (startedAtMs: number): TurnTiming => ({
  startedAtMs,
  toolIntervals: [],
  thinkingIntervals: [],
  messageIntervals: [],
  activeToolStarts: new Map(),
  thinkingStartMs: null,
  messageStartMs: null,
  finishedDurations: null,
})

function closeThinking(timing: TurnTiming, at: number): void {
  if (timing.thinkingStartMs !== null) timing.thinkingIntervals.push([timing.thinkingStartMs, at])
  timing.thinkingStartMs = null
}
function closeMessage(timing: TurnTiming, at: number): void {
  if (timing.messageStartMs !== null) timing.messageIntervals.push([timing.messageStartMs, at])
  timing.messageStartMs = null
}

function accumulateTurnTiming(timing: TurnTiming, event: AiSessionEvent, now: number): void {
  if (timing.finishedDurations) return
  // A time before the turn's start counts as the start, so no interval begins earlier than the
  // turn.
  const at = Math.max(timing.startedAtMs, now)
  switch (event.kind) {
    case 'tool-start':
      closeThinking(timing, at)
      closeMessage(timing, at)
      // A repeated start of the same call keeps the first time.
      if (!timing.activeToolStarts.has(event.toolId)) timing.activeToolStarts.set(event.toolId, at)
      return
    case 'pending-input-resolved':
      // Restarts the clock of a call that had to wait for an answer, so the wait isn't counted:
      // started at 1000, answered at 5000 and completed at 6000 gives 1000 ms.
      if (event.begins && timing.activeToolStarts.has(event.begins.toolId))
        timing.activeToolStarts.set(event.begins.toolId, at)
      return
    case 'tool-complete': {
      closeThinking(timing, at)
      closeMessage(timing, at)
      const start = timing.activeToolStarts.get(event.toolId)
      if (start !== undefined && at > start) timing.toolIntervals.push([start, at])
      timing.activeToolStarts.delete(event.toolId)
      return
    }
    case 'reasoning-delta':
      closeMessage(timing, at)
      // Only the first delta sets the start; later ones extend the same interval until something
      // closes it.
      timing.thinkingStartMs ??= at
      return
    case 'text-delta':
      closeThinking(timing, at)
      timing.messageStartMs ??= at
      return
    case 'reasoning-complete':
    case 'text-complete':
      closeThinking(timing, at)
      closeMessage(timing, at)
      return
    default:
  }
}

/**
 * Counts overlapping time once: [0, 10], [5, 12] and [20, 25] give 10 + 2 + 5 = 17. Sorting by
 * start is needed because `reached` only moves forward.
 */
function intervalUnionLength(intervals: readonly Interval[]): number {
  let [length, reached] = [0, -Infinity]
  for (const [start, end] of intervals.toSorted(([one], [other]) => one - other)) {
    // The lower bound of 0 covers an interval that lies within an earlier one, or that ends before
    // it starts because the clock went back.
    length += Math.max(0, end - Math.max(start, reached))
    reached = Math.max(reached, end)
  }
  return length
}

/** The durations up to `now`. The first call ends the measurement. */
function turnTimingBreakdown(timing: TurnTiming, now: number): Durations {
  if (timing.finishedDurations) return timing.finishedDurations
  const at = Math.max(timing.startedAtMs, now)
  closeThinking(timing, at)
  closeMessage(timing, at)
  // Calls that haven't completed count up to the end of the turn.
  for (const start of timing.activeToolStarts.values()) timing.toolIntervals.push([start, at])
  timing.activeToolStarts.clear()
  return (timing.finishedDurations = {
    toolCallsDurationMs: intervalUnionLength(timing.toolIntervals),
    thinkingDurationMs: intervalUnionLength(timing.thinkingIntervals),
    messageGenerationDurationMs: intervalUnionLength(timing.messageIntervals),
  })
}

/**
 * Keyed by the session object itself, so a copy of a session has no timing. The weak keys let an
 * unfinished timing go away with its session.
 */
const timings = new WeakMap<AiSession, TurnTiming>()
/** Starts timing a new turn, in place of the previous one. */
export function startTurnTiming(session: AiSession, startedAtMs: number): void {
  timings.set(session, createTurnTiming(startedAtMs))
}
export function recordTurnTimingEvent(session: AiSession, event: AiSessionEvent, at: number): void {
  const timing = timings.get(session)
  if (timing) accumulateTurnTiming(timing, event, at)
}
/** Ends the timing of a turn and returns its durations; null if no turn was timed. */
export function finishTurnTiming(session: AiSession, at: number): Durations | null {
  const timing = timings.get(session)
  timings.delete(session)
  return timing ? turnTimingBreakdown(timing, at) : null
}
export function discardTurnTiming(session: AiSession): void {
  timings.delete(session)
}
