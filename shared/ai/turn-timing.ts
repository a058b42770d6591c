import type { AiSessionEvent } from './session-events.ts'
import type { AiSession, TurnCompletionStats } from './session-records.ts'

type Interval = readonly [start: number, end: number]
type Durations = Required<
  Pick<TurnCompletionStats, 'toolCallsDurationMs' | 'thinkingDurationMs' | 'messageGenerationDurationMs'>
>

/** When a turn's agent used tools, thought and wrote. Several tools may run at once. */
export interface TurnTiming {
  startedAtMs: number
  tools: Interval[]
  thinking: Interval[]
  messages: Interval[]
  runningTools: Map<string, number>
  thinkingSince: number | null
  messageSince: number | null
  finishedDurations: Durations | null
}

export const createTurnTiming = (startedAtMs: number): TurnTiming => ({
  startedAtMs,
  tools: [],
  thinking: [],
  messages: [],
  runningTools: new Map(),
  thinkingSince: null,
  messageSince: null,
  finishedDurations: null,
})

function closeThinking(timing: TurnTiming, at: number): void {
  if (timing.thinkingSince !== null) timing.thinking.push([timing.thinkingSince, at])
  timing.thinkingSince = null
}
function closeMessage(timing: TurnTiming, at: number): void {
  if (timing.messageSince !== null) timing.messages.push([timing.messageSince, at])
  timing.messageSince = null
}

export function accumulateTurnTiming(timing: TurnTiming, event: AiSessionEvent, now: number): void {
  if (timing.finishedDurations) return
  const at = Math.max(timing.startedAtMs, now)
  switch (event.kind) {
    case 'tool-start':
      closeThinking(timing, at)
      closeMessage(timing, at)
      if (!timing.runningTools.has(event.toolId)) timing.runningTools.set(event.toolId, at)
      return
    case 'tool-complete': {
      closeThinking(timing, at)
      closeMessage(timing, at)
      const start = timing.runningTools.get(event.toolId)
      if (start !== undefined && at > start) timing.tools.push([start, at])
      timing.runningTools.delete(event.toolId)
      return
    }
    case 'reasoning-delta':
      closeMessage(timing, at)
      timing.thinkingSince ??= at
      return
    case 'text-delta':
      closeThinking(timing, at)
      timing.messageSince ??= at
      return
    case 'reasoning-complete':
    case 'text-complete':
      closeThinking(timing, at)
      closeMessage(timing, at)
  }
}

export function intervalUnionLength(intervals: readonly Interval[]): number {
  let [length, reached] = [0, -Infinity]
  for (const [start, end] of intervals.toSorted(([one], [other]) => one - other)) {
    length += Math.max(0, end - Math.max(start, reached))
    reached = Math.max(reached, end)
  }
  return length
}

/** What the turn took by now; later events change it no more. */
export function turnTimingBreakdown(timing: TurnTiming, now: number): Durations {
  if (timing.finishedDurations) return timing.finishedDurations
  const at = Math.max(timing.startedAtMs, now)
  closeThinking(timing, at)
  closeMessage(timing, at)
  for (const start of timing.runningTools.values()) timing.tools.push([start, at])
  timing.runningTools.clear()
  return (timing.finishedDurations = {
    toolCallsDurationMs: intervalUnionLength(timing.tools),
    thinkingDurationMs: intervalUnionLength(timing.thinking),
    messageGenerationDurationMs: intervalUnionLength(timing.messages),
  })
}

const timings = new WeakMap<AiSession, TurnTiming>()
/** The running turn of a session; a new one replaces it. */
export function startTurnTiming(session: AiSession, startedAtMs: number): void {
  timings.set(session, createTurnTiming(startedAtMs))
}
export function recordTurnTimingEvent(session: AiSession, event: AiSessionEvent, at: number): void {
  const timing = timings.get(session)
  if (timing) accumulateTurnTiming(timing, event, at)
}
/** Null when no turn was timed. */
export function finishTurnTiming(session: AiSession, at: number): Durations | null {
  const timing = timings.get(session)
  timings.delete(session)
  return timing ? turnTimingBreakdown(timing, at) : null
}
export function discardTurnTiming(session: AiSession): void {
  timings.delete(session)
}
