/*
 * Assembles the AI part of the store. Factories for sessions, prompts, settings and probes share
 * one `context` and are merged into one `ai` object, through which they can call each other.
 * Runtime news, summaries, history, the thread opener and the rail are added beside it. The result
 * maps backend events to handlers and loads summaries, prompt states and session views. A state
 * reset clears the shared leases and running work.
 */
import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import type { NotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'
import { createPaneStatusSync } from '../terminals/pane-status-sync.ts'
import { createAgentProbe } from './agent-probe.ts'
import type { AiContext, AiController } from './ai-context.ts'
import { type AiRail, createAiRail } from './ai-rail.ts'
import { createBackendSessions } from './sessions/backend-sessions.ts'
import { createThreadOpener, openRequestedThread, type ThreadOpener } from './open-thread.ts'
import { createPendingAnswerSync } from './requests/pending-answers.ts'
import { createPendingInputResponders } from './requests/pending-input.ts'
import { createPromptQueueActions } from './prompts/prompt-queue.ts'
import { createPaneBindings } from './sessions/pane-bindings.ts'
import { createRuntimeNews, type RuntimeNews } from './sessions/runtime-news.ts'
import { createSendPrompts } from './prompts/send-prompts.ts'
import { createUnsentPrompts } from './prompts/unsent-prompts.ts'
import { createSessionLifecycle } from './sessions/session-lifecycle.ts'
import { createSessionMarks } from './sessions/session-marks.ts'
import { createSessionRecovery } from './sessions/session-recovery.ts'
import { createSessionSettings } from './sessions/session-settings.ts'
import { createSessionViews } from './sessions/session-views.ts'
import { createThreadHistory, type ThreadHistory } from './thread-history.ts'
import { createThreadGoals } from './thread-goals.ts'
import { createThreadSummaries, type ThreadSummaries } from './thread-summaries.ts'
import { endAllSessionEventObservations, useSessionEventLeases } from './sessions/view-interest.ts'

export interface AiOperations
  extends AiController, RuntimeNews, ThreadSummaries, ThreadOpener, ThreadHistory, AiRail {}

/**
 * Derived from the factories' parameters, so a factory that needs more of the store makes the
 * compiler ask for it here.
 */
type Others = AiContext['store'] &
  Parameters<typeof createThreadSummaries>[1] &
  Parameters<typeof createThreadOpener>[1] &
  Parameters<typeof createThreadHistory>[1] &
  Parameters<typeof createAiRail>[1] &
  Parameters<typeof openRequestedThread>[0]

export function createAiArea(
  state: AppState,
  store: Others,
  notifications: NotificationDispatcher,
): StoreArea<AiOperations> {
  // Empty at first, because the context needs a reference to it before its methods exist. The
  // object must be filled, not replaced, or the context would keep pointing to the empty one.
  const ai = {} as AiController
  function dropSnooze(key: string): void {
    const snooze = state.explorer.panelChipSnooze
    // The list is assigned only if the key is in it, so other calls cause no state change.
    if (snooze.aiSessionKeys.includes(key))
      snooze.aiSessionKeys = snooze.aiSessionKeys.filter(other => other !== key)
  }
  const context: AiContext = {
    state,
    store,
    ai,
    // Creates the sync at each call, so `loadPaneStatuses` is read from the store when it is
    // needed.
    syncPaneStatusesAround: (action, options) =>
      createPaneStatusSync({ loadPaneStatuses: store.loadPaneStatuses }).syncPaneStatusesAround(
        action,
        options,
      ),
    answers: createPendingAnswerSync(state, threadId => ai.refreshAiSessionThread(threadId)),
    dropSnooze,
    leases: useSessionEventLeases(),
    inflight: new Map(),
    unsavedDrafts: new Map(),
    losses: { count: 0 },
  }
  // All factories run before the first method is copied. While being created, they may therefore
  // keep `context.ai` but not call it. If two factories return the same name, the later one wins.
  Object.assign(
    ai,
    createSessionViews(context),
    createBackendSessions(context),
    createSessionLifecycle(context),
    createSessionMarks(context),
    createSessionRecovery(context),
    createPaneBindings(context),
    createSendPrompts(context),
    createUnsentPrompts(context),
    createThreadGoals(context),
    createPromptQueueActions(context),
    createSessionSettings(context),
    createAgentProbe(context),
    createPendingInputResponders(context),
  )
  onAppStateReset(
    state,
    () => {
      // Goes up instead of back to 0, so a number noted before a reset differs from the one after
      // it. `unsavedDrafts` isn't cleared here.
      context.losses.count++
      context.leases.clear()
      endAllSessionEventObservations()
      context.inflight.clear()
    },
    { detached: true },
  )

  // Created apart from `ai`, because the events below need their handlers by name.
  const news = createRuntimeNews(context, notifications)
  const summaries = createThreadSummaries(state, store, dropSnooze)

  // Methods are copied out of `ai` here, so this has to come after it is filled. A method added to
  // `ai` later would be missing from the operations.
  return {
    operations: {
      ...ai,
      ...news,
      ...summaries,
      ...createThreadOpener(state, store),
      ...createThreadHistory(state, store),
      ...createAiRail(state, store),
    },
    events: {
      'ai-session:event': news.handleAiSessionEvent,
      'ai-session-view:changed': ai.handleAiSessionViewChanged,
      'ai-session-view:patch': ai.handleAiSessionViewPatch,
      'ai-session:prompt-state-changed': ai.applyAiPromptStateChanged,
      'ai-thread:open-requested': request => openRequestedThread(store, request),
      'ai-thread-summary:changed': summaries.handleAiThreadSummaryChanged,
      'ai-thread-summary:removed': summaries.handleAiThreadSummaryRemoved,
    },
    loads: {
      load: [
        async ({ reason }) => {
          // Sessions are recovered before the lists are requested. If the recovery fails, the
          // error passes on and nothing below is loaded.
          if (reason === 'restart') await ai.recoverBackendSessionsAfterRestart()
          // The three loads don't depend on each other and run side by side. Without the
          // permission, the last entry is just `false`, which counts as done, and the session
          // views aren't loaded.
          await Promise.all([
            summaries.loadAiThreadSummaries(),
            ai.loadActiveAiPromptStates(),
            hasRemoteControlPermission(state.settings, 'allowAiSessions') && ai.loadAiSessionViews(),
          ])
        },
      ],
    },
    markLiveWorkLost: ai.markBackendSessionsLost,
  }
}
