/*
 * Measures a turn from its events. `accumulateTurnTiming` opens and closes intervals in one
 * mutable `TurnTiming`: tools are tracked by id because several can be open at once, while
 * thinking and writing have one open start each. `turnTimingBreakdown` closes what is still open
 * and adds up the intervals. It also ends the measurement: its result is stored, later events are
 * ignored and later calls return the same object.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { TurnCompletionStats } from '@shared/ai/session-records.ts'

interface Interval {
  startMs: number
  endMs: number
}
export type TurnDurations = Required<
  Pick<TurnCompletionStats, 'toolCallsDurationMs' | 'thinkingDurationMs' | 'messageGenerationDurationMs'>
>
/** How long the agent spent in tools, in thinking and in writing, as the events of its turn come in. */
export interface TurnTiming {
  startedAtMs: number
  toolIntervals: Interval[]
  thinkingIntervals: Interval[]
  messageIntervals: Interval[]
  activeToolStarts: Map<string, number>
  thinkingStartMs: number | null
  messageStartMs: number | null
  finishedDurations: TurnDurations | null
}

export const newTurnTiming = (startedAtMs: number): TurnTiming => ({
  startedAtMs,
  toolIntervals: [],
  thinkingIntervals: [],
  messageIntervals: [],
  activeToolStarts: new Map(),
  thinkingStartMs: null,
  messageStartMs: null,
  finishedDurations: null,
})

/**
 * Drops intervals without a start or without length, so callers can close something that was never
 * opened.
 */
function add(intervals: Interval[], startMs: number | null | undefined, endMs: number): void {
  if (startMs !== null && startMs !== undefined && endMs > startMs) intervals.push({ startMs, endMs })
}
function closeThinking(timing: TurnTiming, at: number): void {
  add(timing.thinkingIntervals, timing.thinkingStartMs, at)
  timing.thinkingStartMs = null
}
function closeMessage(timing: TurnTiming, at: number): void {
  add(timing.messageIntervals, timing.messageStartMs, at)
  timing.messageStartMs = null
}

export function accumulateTurnTiming(timing: TurnTiming, event: AiSessionEvent, at: number): void {
  if (timing.finishedDurations) return
  // An event stamped before the turn's start counts as happening at the start.
  const now = Math.max(timing.startedAtMs, at)
  switch (event.kind) {
    case 'tool-start':
      closeThinking(timing, now)
      closeMessage(timing, now)
      // A repeated start for a tool that is still open must not shorten its interval.
      if (!timing.activeToolStarts.has(event.toolId)) timing.activeToolStarts.set(event.toolId, now)
      return
    case 'tool-complete':
      closeThinking(timing, now)
      closeMessage(timing, now)
      add(timing.toolIntervals, timing.activeToolStarts.get(event.toolId), now)
      timing.activeToolStarts.delete(event.toolId)
      return
    case 'reasoning-delta':
      closeMessage(timing, now)
      // Only the first delta sets the start; the following ones extend the same interval.
      timing.thinkingStartMs ??= now
      return
    case 'text-delta':
      closeThinking(timing, now)
      timing.messageStartMs ??= now
      return
    case 'reasoning-complete':
    case 'text-complete':
      closeThinking(timing, now)
      closeMessage(timing, now)
  }
}

/** Tools may run side by side: time that they share counts once. */
export function intervalUnionLength(intervals: readonly Interval[]): number {
  let total = 0
  let end = -Infinity
  for (const { startMs, endMs } of intervals.toSorted((a, b) => a.startMs - b.startMs)) {
    // Counts only the part after the latest end so far, which needs the sorting by start. For
    // 0–10, 5–8 and 20–25 this adds 10, 0 and 5.
    total += Math.max(0, endMs - Math.max(startMs, end))
    end = Math.max(end, endMs)
  }
  return total
}

export function turnTimingBreakdown(timing: TurnTiming, at: number): TurnDurations {
  if (timing.finishedDurations) return timing.finishedDurations
  const now = Math.max(timing.startedAtMs, at)
  closeThinking(timing, now)
  closeMessage(timing, now)
  // Tools without a completion event count up to now.
  for (const start of timing.activeToolStarts.values()) add(timing.toolIntervals, start, now)
  timing.activeToolStarts.clear()
  return (timing.finishedDurations = {
    toolCallsDurationMs: intervalUnionLength(timing.toolIntervals),
    thinkingDurationMs: intervalUnionLength(timing.thinkingIntervals),
    messageGenerationDurationMs: intervalUnionLength(timing.messageIntervals),
  })
}
