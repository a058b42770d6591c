import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import type { NotificationDispatcher } from '../inbox/notification-dispatcher.ts'
import type { Velmora } from '../store-slices.ts'
import { createPaneStatusSync } from '../terminals/pane-status-sync.ts'
import { createAgentProbe } from './agent-probe.ts'
import type { AiContext, AiController } from './ai-context.ts'
import { type AiRail, createAiRail } from './ai-rail.ts'
import { createBackendSessions } from './backend-sessions.ts'
import { createThreadOpener, openRequestedThread, type ThreadOpener } from './open-thread.ts'
import { createPendingAnswerSync } from './pending-answers.ts'
import { createPendingInputResponders } from './pending-input.ts'
import { createPromptQueueActions } from './prompt-queue.ts'
import { createPromptStates } from './prompt-states.ts'
import { createRuntimeNews, type RuntimeNews } from './runtime-news.ts'
import { createSendPrompts } from './send-prompts.ts'
import { createSessionLifecycle } from './session-lifecycle.ts'
import { createSessionMarks } from './session-marks.ts'
import { createSessionRecovery } from './session-recovery.ts'
import { createSessionSettings } from './session-settings.ts'
import { createSessionViews } from './session-views.ts'
import { createThreadHistory, type ThreadHistory } from './thread-history.ts'
import { createThreadGoals } from './thread-goals.ts'
import { createThreadSummaries, type ThreadSummaries } from './thread-summaries.ts'
import { endAllSessionEventObservations, useSessionEventLeases } from './view-interest.ts'

/** Threads with AI agents. */
export interface AiOperations
  extends AiController, RuntimeNews, ThreadSummaries, ThreadOpener, ThreadHistory, AiRail {}

export function createAiArea(
  state: AppState,
  store: Velmora,
  notifications: NotificationDispatcher,
): StoreArea<AiOperations> {
  const ai = {} as AiController
  function dropSnooze(key: string): void {
    const snooze = state.explorer.panelChipSnooze
    if (snooze.aiSessionKeys.includes(key))
      snooze.aiSessionKeys = snooze.aiSessionKeys.filter(other => other !== key)
  }
  const context: AiContext = {
    state,
    store,
    ai,
    syncPaneStatusesAround: (action, options) =>
      createPaneStatusSync({ loadPaneStatuses: store.loadPaneStatuses }).syncPaneStatusesAround(
        action,
        options,
      ),
    answers: createPendingAnswerSync(state),
    dropSnooze,
    leases: useSessionEventLeases(),
    inflight: new Map(),
    losses: { count: 0 },
  }
  Object.assign(
    ai,
    createSessionViews(context),
    createBackendSessions(context),
    createSessionLifecycle(context),
    createSessionMarks(context),
    createSessionRecovery(context),
    createPromptStates(context),
    createSendPrompts(context),
    createThreadGoals(context),
    createPromptQueueActions(context),
    createSessionSettings(context),
    createAgentProbe(context),
    createPendingInputResponders(context),
  )
  onAppStateReset(
    state,
    () => {
      context.losses.count++
      context.leases.clear()
      endAllSessionEventObservations()
      context.inflight.clear()
    },
    { detached: true },
  )

  const news = createRuntimeNews(context, notifications)
  const summaries = createThreadSummaries(state, store, dropSnooze)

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
          if (reason !== 'start') await ai.recoverBackendSessionsAfterRestart()
          await Promise.all([
            summaries.loadAiThreadSummaries(),
            ai.loadActiveAiPromptStates(),
            ai.loadAiSessionViews(),
          ])
        },
      ],
    },
    markLiveWorkLost: ai.markBackendSessionsLost,
  }
}
