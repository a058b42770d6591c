/*
 * Applies agent events to the sessions that the page keeps itself, which are those that aren't
 * views. The router finds the session by its backend id and has the event reduced into it. If that
 * ends a turn, its statistics and file changes are added before the hooks run. Since the session
 * is changed in place, values needed for a comparison are read before the event is applied. The
 * router does this as well, to end a snooze when something new waits for the user.
 */
import { joinStreamedText, reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import { turnFileChanges } from '@shared/ai/turn-file-changes.ts'
import { toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { forgetMissingPaths } from '../../app/path-exists-cache.ts'
import { saveAgentAvailableCommands, saveAgentConfigOptions } from '../ai-storage.ts'
import { finishTurnTiming, recordTurnTimingEvent } from '../turn-timings.ts'

export interface SessionEventHooks {
  onSessionReady: (session: PageAiSession) => unknown
  onPendingPermission: (session: PageAiSession) => unknown
  onSessionError: (session: PageAiSession) => unknown
}

/** Applies an agent's event to a session without a backend thread. Lists are replaced, not changed. */
function applyAiSessionEvent(state: AppState, session: PageAiSession, event: AiSessionEvent): void {
  // The reducer works on a shallow copy of the raw object, and the reactive session gets the
  // result afterwards.
  const next: PageAiSession = { ...toRaw(session), turns: [...session.turns] }
  reduceSessionEvent(next, event, joinStreamedText)
  Object.assign(session, next)
  if (event.kind === 'config-options-update') {
    // Kept by provider as well, because a session without options of its own falls back on these
    // when its settings change.
    state.agentConfigOptions[session.provider] = session.configOptions
    saveAgentConfigOptions(state)
  } else if (event.kind === 'available-commands-update') {
    state.agentAvailableCommands[session.provider] = session.availableCommands
    saveAgentAvailableCommands(state)
  }
}

/**
 * Clears the start time at once, so a turn is counted once: if `turn-complete` is followed by
 * `done`, the second finds null and returns.
 */
function recordTurnStats(session: PageAiSession, now: number): void {
  const startedAtMs = session.turnStartedAtMs
  if (startedAtMs === null) return
  session.turnStartedAtMs = null
  const durations = finishTurnTiming(session, now)
  const { totalInputTokens: inputTokens, totalOutputTokens: outputTokens, totalCostUsd: costUsd } = session
  // The clock can be set back during a turn. With a start at 5000 and an end at 4000, the duration
  // is 0 and not -1000.
  const durationMs = Math.max(0, now - startedAtMs)
  const stats = { durationMs, ...durations, inputTokens, outputTokens, costUsd, completedAtMs: now }
  // Without an assistant turn the index is -1 and `turn` is undefined. The statistics are then
  // still recorded, with a null `turnId`.
  const index = session.turns.findLastIndex(({ role }) => role === 'assistant')
  const turn = session.turns[index]
  if (turn) session.turns = session.turns.with(index, { ...turn, completionStats: stats })
  if (!session.threadId) return
  // Defaults for durations that weren't measured. They are spread before `stats`, so that measured
  // values replace them.
  const unknown = {
    toolCallsDurationMs: null,
    thinkingDurationMs: null,
    messageGenerationDurationMs: null,
  }
  invokeBackend('record_ai_turn_stats', {
    threadId: session.threadId,
    turnId: turn?.id ?? null,
    ...unknown,
    ...stats,
  }).catch((error: unknown) => console.error('[ai-session] record_ai_turn_stats failed:', error))
}
function updateTurnFileChanges(session: PageAiSession): void {
  const index = session.turns.findLastIndex(({ role }) => role === 'assistant')
  const turn = session.turns[index]
  if (turn) session.turns = session.turns.with(index, { ...turn, fileChanges: turnFileChanges(turn) })
  // The agent may have created files. Paths that were missing are checked again, so that links to them work.
  forgetMissingPaths()
}

function applySessionEventWithHooks(
  state: AppState,
  session: PageAiSession,
  event: AiSessionEvent,
  hooks: SessionEventHooks,
): void {
  // One time for both the timing and the statistics, so that the last event and the end of the
  // turn coincide.
  const now = Date.now()
  recordTurnTimingEvent(session, event, now)
  // The former list can be compared by length later only because the reducer's lists are replaced.
  // If a request were pushed to the same list, both lengths would be equal.
  const { status, error, pendingPermissions } = session
  applyAiSessionEvent(state, session, event)
  const isCancelled = event.kind === 'done' && event.reason === 'cancelled'
  const isOver = event.kind === 'turn-complete' || (event.kind === 'done' && !isCancelled)
  // A turn with an open request isn't finished yet. Its start time is kept, so the wait counts
  // towards the duration that is recorded later.
  if (isOver && !hasPendingInput(session)) {
    recordTurnStats(session, now)
    updateTurnFileChanges(session)
  }
  // Called after the finished turn is complete, because this may send a queued prompt, which begins the next turn.
  if (session.status === 'ready' && status !== 'ready' && !isCancelled) hooks.onSessionReady(session)
  if (session.pendingPermissions.length > pendingPermissions.length) hooks.onPendingPermission(session)
  // An error that was already there isn't reported again with each further event.
  if (session.error && session.error !== error) hooks.onSessionError(session)
}

export function createLegacySessionEventRouter(
  state: AppState,
  hooks: SessionEventHooks,
  dropSnooze: (key: string) => void,
): (payload: { sessionKey: string; event: AiSessionEvent }) => void {
  // Session keys that were already warned about, so that a stream of events for one of them logs a
  // single line.
  const unknown = new Set<string>()
  const asks = ({ pendingPermissions, pendingQuestions }: PageAiSession) => [
    ...pendingPermissions.map(({ requestId }) => requestId),
    ...pendingQuestions.map(pendingQuestionKey),
  ]
  return ({ sessionKey, event }) => {
    // Views are passed over even if their id matches, because they get their content from the
    // backend.
    const found = Object.entries(state.aiSessions).find(
      ([, session]) => session.backendSessionId === sessionKey && !isAiSessionView(session),
    )
    if (!found) {
      if (!unknown.has(sessionKey))
        console.warn('[ai-session] received event for unknown session:', sessionKey, event.kind)
      unknown.add(sessionKey)
      return
    }
    const [key, session] = found
    // Must be read before the event is applied, which overwrites these fields.
    const [before, plan, badge] = [asks(session), session.pendingPlan, session.unreadBadge]
    applySessionEventWithHooks(state, session, event, hooks)
    // The event has been applied by now. An archived session just keeps its snooze.
    if (session.archived) return
    // Ids are compared, not counts. From `[p1]` to `[p2]` is news although the length is the same,
    // while from `[p1, p2]` to `[p1]` isn't.
    const hasNews =
      asks(session).some(id => !before.includes(id)) ||
      (session.pendingPlan !== null && session.pendingPlan !== plan) ||
      (session.unreadBadge === 'completion' && badge !== 'completion')
    if (hasNews) dropSnooze(key)
  }
}
