import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSession } from '@shared/ai/session-records.ts'
import { toRaw } from 'vue'
import {
  accumulateTurnTiming,
  newTurnTiming,
  type TurnDurations,
  type TurnTiming,
  turnTimingBreakdown,
} from '@/model/ai/turn-timing.ts'

/** Of the running turns; one goes with its session. */
const timings = new WeakMap<AiSession, TurnTiming>()

export function startTurnTiming(session: AiSession, startedAtMs: number): void {
  timings.set(toRaw(session), newTurnTiming(startedAtMs))
}
export function recordTurnTimingEvent(session: AiSession, event: AiSessionEvent, at: number): void {
  const timing = timings.get(toRaw(session))
  if (timing) accumulateTurnTiming(timing, event, at)
}
export function finishTurnTiming(session: AiSession, at: number): TurnDurations | null {
  const timing = timings.get(toRaw(session))
  timings.delete(toRaw(session))
  return timing ? turnTimingBreakdown(timing, at) : null
}
export function discardTurnTiming(session: AiSession): void {
  timings.delete(toRaw(session))
}
