/*
 * Connects sessions with the backend again after a failed load or a restart. When the backend
 * ends, `markBackendSessionsLost` drops what refers to it, and once a new one runs,
 * `recoverBackendSessionsAfterRestart` loads the wanted threads. A retry by the user takes the
 * same path through `recover`. Guards are created before each wait, so that a result that is
 * outdated by then changes nothing. The attempts in `inflight` are shared through the context and
 * decide whether a failure is shown.
 */
import { clearStreamingFields } from '@shared/ai/reduce-session-event.ts'
import type { AiSession, AiSessionView } from '@shared/ai/session-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import type { AiContext } from '../ai-context.ts'
import { endLastTurn } from './session-lifecycle.ts'
import { aiSessionViewInterest, endAllSessionEventObservations } from './view-interest.ts'

export interface SessionRecovery {
  /** Loads the session's thread. Resolves with null if the backend has no thread for it, or if the reply is outdated. */
  ensureWithTimeout: (key: string, session: AiSession) => Promise<AiSessionView | null>
  markRecoveryFailed: (key: string, error: unknown) => void
  retryAiSessionRecovery: (key: string) => Promise<void>
  /** Call when the backend has ended. Turns that were running are shown as failed. */
  markBackendSessionsLost: (reason: string) => void
  /** Call after a restart of the backend. Loads the visible threads again, and those with unsaved text in their composer. */
  recoverBackendSessionsAfterRestart: () => Promise<void>
  clearAiSessionError: (key: string) => void
}

/**
 * With these statuses a turn was under way or about to begin. Sessions with another one, such as
 * `ready`, lose their backend without showing an error.
 */
const CUT_SHORT = ['submitted', 'streaming', 'cancelling', 'awaiting-input', 'authenticating']

export function createSessionRecovery(context: AiContext): SessionRecovery {
  const { state, ai, leases, inflight, losses, unsavedDrafts } = context
  const warned = new Set<string>()

  async function ensureWithTimeout(key: string, session: AiSession): Promise<AiSessionView | null> {
    const isCurrent = createStaleResultGuard(state)
    const run = ai.ensureBackendSessionView(key, session)
    let view: AiSessionView | null
    try {
      view = await run
    } catch (error) {
      // An outdated failure counts as no result, so the caller doesn't show an error for it.
      if (!isCurrent()) return null
      // A newer attempt may be stored under this key, so only this one's own entry is removed.
      // That has to happen before the error reaches `markRecoveryFailed`, which stays silent while
      // an entry exists.
      if (inflight.get(key) === run) inflight.delete(key)
      throw error
    }
    if (!isCurrent() || view) return isCurrent() ? view : null
    const held = state.aiSessions[key]
    // The backend has no thread for it, so the session goes on as the page's own and no longer
    // counts as loading.
    if (held) held.recovering = false
    if (!warned.has(key))
      console.warn('[ai-session] no backend session view; keeping the legacy session:', key)
    warned.add(key)
    return null
  }

  function markRecoveryFailed(key: string, error: unknown): void {
    const session = state.aiSessions[key]
    // No error is shown while another attempt to load the thread is running.
    if (session && !inflight.has(key))
      Object.assign(session, {
        recovering: false,
        status: 'error',
        error: toErrorMessage(error),
        errorRecovery: 'ensure',
      })
  }

  // Handles its own failures and doesn't reject, so several can run side by side without one
  // ending the others.
  async function recover(key: string, failure: string): Promise<void> {
    const session = state.aiSessions[key]
    if (!session) return
    const isCurrent = createStaleResultGuard(state)
    try {
      await ensureWithTimeout(key, session)
      const held = state.aiSessions[key]
      // If the load is outdated, the flag is left alone, as it may belong to a newer attempt.
      if (isCurrent() && held) held.recovering = false
    } catch (error) {
      if (!isCurrent()) return
      console.error(failure, error)
      markRecoveryFailed(key, error)
    }
  }

  function markLost(key: string, session: AiSession, reason: string): void {
    // Loads from the ended backend are forgotten. Left in place, the first entry would keep
    // `markRecoveryFailed` from showing later errors.
    inflight.delete(key)
    inflight.delete(`hydrate:${session.threadId}`)
    const isView = isAiSessionView(session)
    // The new backend may count from the beginning. A settings reply, for example, is taken only
    // if its revision isn't lower than the session's: after 57 a 3 would be ignored, but after -1
    // it is accepted.
    if (isView) session.revision = -1
    Object.assign(session, { backendSessionId: null, cliSessionId: null, recovering: false })
    clearStreamingFields(session)
    endLastTurn(session)
    // The connection is reset for every session that gets here, but the error is just for those
    // whose turn was cut short.
    if (!CUT_SHORT.includes(session.status)) return
    Object.assign(session, {
      status: 'error',
      error: reason,
      errorRecovery: isView ? 'ensure' : 'resend',
      turnStartedAtMs: null,
      optimisticSubmittedTurn: null,
    })
    // Questions of a backend thread stay open, as somebody may be writing an answer. The new backend sends them again.
    if (!isView) Object.assign(session, { pendingPermissions: [], pendingQuestions: [], pendingPlan: null })
  }

  return {
    ensureWithTimeout,
    markRecoveryFailed,
    // Clears the old error first, so the session shows that it is loading. If the attempt fails,
    // `recover` sets the error again.
    async retryAiSessionRecovery(key) {
      const session = state.aiSessions[key]
      if (!session) return
      Object.assign(session, { error: null, errorRecovery: null, status: 'ready', recovering: true })
      await recover(key, '[ai-session] retry recovery failed:')
    },
    markBackendSessionsLost(reason) {
      losses.count++
      leases.clear()
      endAllSessionEventObservations()
      // A session of the page's own that has no backend session has lost nothing and stays as it
      // is.
      for (const [key, session] of Object.entries(state.aiSessions))
        if (isAiSessionView(session) || session.backendSessionId) markLost(key, session, reason)
    },
    async recoverBackendSessionsAfterRestart() {
      // A thread with a draft is included even if no pane shows it.
      const wanted = new Set([...aiSessionViewInterest.threadIds(), ...unsavedDrafts.keys()])
      const candidates = Object.entries(state.aiSessions).filter(
        ([, { threadId, purpose }]) => wanted.has(threadId) && (purpose === 'default' || purpose === 'orvo'),
      )
      // Set for all candidates before the first load begins. While it is set, changed settings
      // aren't saved as the defaults for new panes.
      for (const [, session] of candidates) session.recovering = true
      await Promise.all(candidates.map(([key]) => recover(key, '[ai-session] restart recovery failed:')))
    },
    clearAiSessionError(key) {
      const session = state.aiSessions[key]
      if (!session) return
      // Another status stays, so that dismissing a message doesn't make a running session look
      // idle.
      if (session.status === 'error') session.status = 'ready'
      Object.assign(session, { error: null, errorRecovery: null })
    },
  }
}
