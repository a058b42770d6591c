/*
 * Creates, stops, clears and removes the sessions in `state.aiSessions`. Two kinds are told apart
 * throughout: views, whose thread the backend keeps and which are addressed by thread id, and the
 * page's own sessions, which are addressed by the id of their backend session and saved as
 * snapshots. A new session is available at once, and its thread is loaded afterwards. During such
 * waits a session can be removed or replaced, so callbacks look it up by its key again. Watches of
 * settings belong to a key, too, and have to move along when the key changes.
 */
import { isAssistantStreaming, isSessionBusy } from '@shared/ai/session-status.ts'
import { createThreadId } from '@shared/ids.ts'
import type { AiSession } from '@shared/ai/session-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { finishTurnItems } from '@shared/ai/reduce-session-event.ts'
import { isOmpAgentId, modeForAgent } from '@/model/agents/agents.ts'
import { optimisticSubmittedTurn } from '@/model/ai/transcript/optimistic-turn.ts'
import { isAiSessionView, isSessionViewReply, type PageAiSession } from '@/model/ai/page-session.ts'
import { normalizeModelId } from '@/model/ai/models/models.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'
import { until } from '@vueuse/core'
import { recordError } from '../../app/app-log.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import type { AiContext } from '../ai-context.ts'
import { loadAiPaneLastSettings, usualModel, usualPermissionMode } from '../ai-storage.ts'
import { loadPromptHistory } from '../prompts/sent-prompts.ts'
import { holdSession } from './held-sessions.ts'
import { createSessionSnapshotter } from './session-snapshots.ts'
import { discardTurnTiming } from '../turn-timings.ts'

const BACKEND_AWAY = "Orvo's backend is being restarted, and the turn ends with it."
const NOT_STOPPED = 'Not stopped yet: the computer is out of reach. The turn ends as soon as it is back.'

type Choices = Pick<
  AiSession,
  'model' | 'effort' | 'speed' | 'mode' | 'permissionMode' | 'extendedContext' | 'projectRootPath' | 'target'
>
export interface EnsureSessionOptions extends Partial<Choices> {
  skipRecovery?: boolean
}

export interface SessionLifecycle {
  /**
   * Returns the session with this key. If there is none, creates one with the settings that were used last, and loads its thread.
   */
  ensureAiSession: (
    key: string,
    provider: string,
    cwd: string,
    label: string,
    threadId?: string | null,
    options?: EnsureSessionOptions,
  ) => PageAiSession
  /** Never rejects. If the agent can't be stopped, the session's error says why. */
  stopAiSession: (key: string, options?: { pauseGoal?: boolean }) => Promise<void>
  clearAiSession: (key: string) => void
  closeAiSession: (key: string) => Promise<void>
  /** Releases a thread that is no longer shown in any pane. Its agent continues. */
  detachAiSessionForClosedPane: (key: string) => Promise<void>
  /** Saves the settings of a session after each change, if it has no backend thread. */
  watchSettings: (key: string) => void
  stopSettingsWatch: (key: string) => void
  flushSnapshot: (session: AiSession) => void
}

/**
 * Ends an answer that is still streaming. With no turns `last` is undefined, and the check also
 * keeps `with(-1)` from throwing on an empty list.
 */
export function endLastTurn(session: AiSession): void {
  const last = session.turns.at(-1)
  if (last?.role === 'assistant' && last.streaming)
    session.turns = session.turns.with(-1, finishTurnItems(last))
}

export function createSessionLifecycle(context: AiContext): SessionLifecycle {
  const { state, ai, dropSnooze, leases, syncPaneStatusesAround: synced } = context
  const snapshots = createSessionSnapshotter()
  // For each watched key, the function that ends its watch.
  const settingsWatches = new Map<string, () => void>()

  function stopSettingsWatch(key: string): void {
    settingsWatches.get(key)?.()
    settingsWatches.delete(key)
  }

  // Uses the given options first, then the settings used last, then defaults. For model, effort,
  // speed and permission mode it counts whether the option is present: `{ effort: null }` gives
  // null even if `high` was used last, while `{}` gives `high`. For the other fields null and
  // undefined both mean that nothing was chosen.
  function newSession(
    provider: string,
    cwd: string,
    label: string,
    threadId: string | null,
    options: EnsureSessionOptions,
  ): PageAiSession {
    const { settings } = state
    const last = loadAiPaneLastSettings()
    const isOmp = isOmpAgentId(provider)
    const model = 'model' in options ? options.model : usualModel(settings, provider)
    // A saved speed of null is a choice as well, so the default applies only if the field is
    // absent.
    const usualSpeed = last && 'speed' in last ? last.speed : settings.defaultAiSpeed
    const permissionMode =
      'permissionMode' in options ? options.permissionMode : usualPermissionMode(state, provider)
    const session = createAiSession(provider, cwd, label, threadId ?? createThreadId(), {
      model: normalizeModelId(model),
      effort: ('effort' in options ? options.effort : last?.effort) ?? null,
      speed: ('speed' in options ? options.speed : usualSpeed) ?? null,
      mode: modeForAgent(provider, options.mode ?? last?.mode ?? 'agent'),
      permissionMode: isOmp ? null : (permissionMode ?? null),
      extendedContext: options.extendedContext ?? last?.extendedContext ?? false,
      projectRootPath: options.projectRootPath ?? null,
      target: options.target ?? last?.target ?? 'local',
    })
    return { ...session, recovering: !options.skipRecovery }
  }

  // Removes the session from the page before the backend is told, so it is gone at once, even if
  // the command fails. In that case the returned promise rejects. The given command is meant for
  // views: the page's own session is closed in either case, and without a backend session there is
  // nothing to send.
  async function end(key: string, command: 'close_ai_session_thread' | 'detach_ai_session_thread') {
    const session = state.aiSessions[key]
    if (!session) return
    const { threadId, backendSessionId } = session
    stopSettingsWatch(key)
    const isView = isAiSessionView(session)
    if (!isView) snapshots.flush(session)
    leases.release(backendSessionId)
    delete state.aiSessions[key]
    dropSnooze(key)
    if (isView) await synced(() => invokeBackend(command, { threadId }))
    else if (backendSessionId)
      await synced(() => invokeBackend('close_ai_session', { sessionId: backendSessionId }))
  }

  // If the stop fails, the former status returns together with the error, since the turn may still
  // be running.
  async function stopOwnSession(session: PageAiSession, sessionId: string): Promise<void> {
    const before = session.status
    session.status = 'cancelling'
    try {
      await synced(() => invokeBackend('stop_ai_session', { sessionId }))
    } catch (error) {
      console.error('[ai-session] stop failed:', error)
      Object.assign(session, { status: before, error: toErrorMessage(error) })
      return
    }
    Object.assign(session, { status: 'ready', pendingQuestions: [], turnStartedAtMs: null })
    discardTurnTiming(session)
    endLastTurn(session)
    // Comes last, because a queued prompt may begin the next turn. The steps above would otherwise
    // end that one instead of the stopped one.
    await ai.drainQueueOnce(session)
  }

  async function clearThread(threadId: string): Promise<void> {
    // Created before the request, so that it can tell afterwards whether the reply still counts.
    const isCurrent = createStaleResultGuard(state)
    // The composer is cleared first: text that is written while the agent stops belongs to the new conversation.
    ai.updateAiSessionComposer(aiThreadSessionKey(threadId), { text: '', attachments: [] })
    try {
      const view = await synced(() => invokeBackend('clear_ai_session_thread', { threadId }))
      if (isCurrent() && isSessionViewReply(view)) ai.applyView(view)
    } catch (error) {
      recordError(state, 'ai', error, { what: 'The conversation was not cleared' })
    }
  }

  /** Stops the turn as soon as the connection to the computer is back, because the user may have put the phone away. */
  async function stopOnceInReach(
    key: string,
    session: PageAiSession,
    stop: () => Promise<void>,
  ): Promise<void> {
    session.error = NOT_STOPPED
    await until(() => state.backendHealth.status).toBe('ready')
    // Removes no message but its own: another error may have taken its place during the wait, or
    // the session may be gone.
    const now = state.aiSessions[key]
    if (now?.error === NOT_STOPPED) now.error = null
    // If this request is lost too, `stop` comes back here and waits again.
    await stop()
  }

  /** Loads what ArrowUp recalls in the composer of a thread that has no prompts of its own yet. */
  async function recallPrompts(key: string): Promise<void> {
    // Called before and after loading. A prompt that is sent in the meantime gives the session a
    // history of its own, which must not be overwritten.
    const findNew = () => {
      const session = state.aiSessions[key]
      return session?.promptHistory.length ? undefined : session
    }
    const session = findNew()
    const sent = session && (await loadPromptHistory(session).catch(() => []))
    const now = findNew()
    if (now && sent) now.promptHistory = sent
  }

  const lifecycle: SessionLifecycle = {
    // For a known key the other arguments are ignored, and nothing is loaded. Otherwise the caller
    // gets the new session without waiting for its thread.
    ensureAiSession(key, provider, cwd, label, threadId = null, options = {}) {
      const known = state.aiSessions[key]
      if (known) return known
      const session = holdSession(state, key, newSession(provider, cwd, label, threadId, options))
      // Prompts are recalled after the thread is loaded, as the thread may bring its own history.
      // A failure of the load ends up as the session's error.
      ai.ensureWithTimeout(key, session)
        .then(() => recallPrompts(key))
        .catch((error: unknown) => {
          console.error('[ai-session] ensure backend view failed:', error)
          ai.markRecoveryFailed(key, error)
        })
      return state.aiSessions[key] ?? session
    },
    async stopAiSession(key, { pauseGoal } = {}) {
      const session = state.aiSessions[key]
      if (!session) return
      const { threadId, backendSessionId, status } = session
      if (!isAiSessionView(session)) {
        // Without a backend session there is no turn to stop there, so prompts that are still on
        // their way are stopped by thread id.
        if (backendSessionId) await stopOwnSession(session, backendSessionId)
        else ai.stopEarlyPrompts(threadId)
        return
      }
      // An agent that waits for an answer is in a turn, too, which can be stopped.
      const isAsking = status === 'awaiting-input' && isAssistantStreaming(session)
      if (!isSessionBusy(session) && !isAsking) return
      session.status = 'cancelling'
      const sent = optimisticSubmittedTurn(session)
      // A prompt that was just submitted takes precedence over the last user turn in the list.
      // Without either, the id is undefined.
      const userTurnId = sent?.userTurnId ?? session.turns.findLast(({ role }) => role === 'user')?.id
      // Built once and used again by later attempts. A stop that is delayed by a lost connection
      // thus still names the turn it was meant for, and not one that began since. `pauseGoal` is
      // sent only if it is false.
      const request = { threadId, userTurnId, ...(pauseGoal === false && { pauseGoal }) }
      const stop = async (): Promise<void> => {
        try {
          await synced(() => invokeBackend('stop_ai_session_thread', request))
        } catch (error) {
          console.error('[ai-session] stop failed:', error)
          const now = state.aiSessions[key]
          if (!now) return
          // The status is put back only if it is still the one set above. An update that arrived
          // during the request knows better.
          if (now.status === 'cancelling') now.status = status
          // Not awaited, so `stopAiSession` resolves now, while the wait for the connection goes
          // on in the background.
          if (isRequestLost(error)) return void stopOnceInReach(key, now, stop)
          const isAway = state.backendHealth.status !== 'ready'
          // Offers no "Retry", as that would send an earlier prompt again.
          Object.assign(now, { error: isAway ? BACKEND_AWAY : toErrorMessage(error), errorRecovery: null })
        }
      }
      await stop()
    },
    // A view keeps its key and is cleared by the backend. The page's own session gets a new thread
    // id instead, and with it usually a new key.
    clearAiSession(key) {
      const session = state.aiSessions[key]
      if (!session) return
      if (isAiSessionView(session)) return void clearThread(session.threadId)
      // Runs while the session still has its old thread id.
      ai.resetBackendSession(session, { clearTurns: true, clearMetrics: true })
      const threadId = createThreadId()
      const root = session.projectRootPath
      // The thread is replaced by a new one, which begins in the project's own folder and not in the old worktree.
      const home = root ? { cwd: root, projectRootPath: null, target: 'local' as const } : {}
      Object.assign(session, { threadId, ...home })
      ai.updateSessionBindings(key, { threadId, ...home })
      const next = aiThreadSessionKey(threadId)
      // A key that doesn't begin with `ai:` isn't derived from the thread, so the session stays
      // under it and just its thread id changes.
      if (next === key || !key.startsWith('ai:')) return
      // The watch looks the session up by the old key and would find nothing after the move. The
      // session is held under the new key before the old entry is deleted, so it is never absent
      // from the state.
      stopSettingsWatch(key)
      holdSession(state, next, session)
      delete state.aiSessions[key]
      // Needs `this`, so `clearAiSession` has to be called as a method of an object that also has
      // `watchSettings`.
      this.watchSettings(next)
    },
    closeAiSession: key => end(key, 'close_ai_session_thread'),
    detachAiSessionForClosedPane: key => end(key, 'detach_ai_session_thread'),
    watchSettings(key) {
      // Ends a former watch first, so that a key has at most one. The new one gets a function and
      // not the session, and so follows whichever session the key holds.
      stopSettingsWatch(key)
      settingsWatches.set(
        key,
        snapshots.follow(() => state.aiSessions[key]),
      )
    },
    stopSettingsWatch,
    flushSnapshot: snapshots.flush,
  }
  return lifecycle
}
