import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSession } from '@shared/ai/session-records.ts'
import * as timings from '@shared/ai/turn-timing.ts'
import { toRaw } from 'vue'

// Timings are stored by session object. `toRaw` gives the same object for all its reactive proxies.
export const startTurnTiming = (session: AiSession, startedAtMs: number): void =>
  timings.startTurnTiming(toRaw(session), startedAtMs)
export const recordTurnTimingEvent = (session: AiSession, event: AiSessionEvent, at: number): void =>
  timings.recordTurnTimingEvent(toRaw(session), event, at)
export const finishTurnTiming = (
  session: AiSession,
  at: number,
): ReturnType<typeof timings.finishTurnTiming> => timings.finishTurnTiming(toRaw(session), at)
export const discardTurnTiming = (session: AiSession): void => timings.discardTurnTiming(toRaw(session))
