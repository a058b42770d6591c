import type { AppState } from '@/model/app/app-state.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { DashboardSaves } from '../workspace/base/dashboard-saves.ts'
import type { PaneStatusesSlice } from '../terminals/pane-statuses-slice.ts'
import type { PaneStatusSync } from '../terminals/pane-status-sync.ts'
import type { AgentProbe } from './agent-probe.ts'
import type { BackendSessions } from './sessions/backend-sessions.ts'
import type { PendingAnswerSync } from './prompts/pending-answers.ts'
import type { PendingInputResponders } from './prompts/pending-input.ts'
import type { PromptQueueActions } from './prompts/prompt-queue.ts'
import type { PromptStates } from './prompts/prompt-states.ts'
import type { SendPrompts } from './prompts/send-prompts.ts'
import type { SessionLifecycle } from './sessions/session-lifecycle.ts'
import type { SessionMarks } from './sessions/session-marks.ts'
import type { SessionRecovery } from './sessions/session-recovery.ts'
import type { SessionSettings } from './sessions/session-settings.ts'
import type { SessionViews } from './sessions/session-views.ts'
import type { ThreadGoals } from './thread-goals.ts'
import type { SessionEventLeases } from './sessions/view-interest.ts'

/** Operations of this area, for its own files and the rest of the store. */
export interface AiController
  extends
    SessionViews,
    BackendSessions,
    SessionLifecycle,
    SessionMarks,
    SessionRecovery,
    PromptStates,
    SendPrompts,
    ThreadGoals,
    PromptQueueActions,
    SessionSettings,
    AgentProbe,
    PendingInputResponders {}

/** Operations of the workspace that threads need; the workspace in turn needs threads. */
interface ThreadPlaces {
  followShownAiThread: (tabId: string, paneId: string) => void
  refreshProjectEnvs: (projectId: string) => Promise<void>
}

export interface AiContext {
  state: AppState
  store: ThreadPlaces &
    Pick<ProjectResolvers, 'getProjectForCwd'> &
    Pick<DashboardSaves, 'changeLayout' | 'markDashboardDirty'> &
    Pick<PaneStatusesSlice, 'loadPaneStatuses'>
  /** Complete only after all files have added their operations, so it may only be read within calls. */
  ai: AiController
  syncPaneStatusesAround: PaneStatusSync['syncPaneStatusesAround']
  answers: PendingAnswerSync
  /** Ends the snooze of a thread's badge, because the thread has news or was closed. */
  dropSnooze: (key: string) => void
  leases: SessionEventLeases
  /** Pending requests that callers share: by session key, or by "hydrate:" or "composer:" with the thread's id. */
  inflight: Map<string, Promise<unknown>>
  /** For threads with unsaved composer text: earlier texts that the backend's composer may still have. */
  unsavedDrafts: Map<string, readonly string[]>
  /** Increases whenever the backend's running sessions are lost. Operations that began before must not continue. */
  losses: { count: number }
}

/** Returns a check that throws if the backend was lost or replaced since. */
export function createLossGuard({ losses }: AiContext, isCurrent: () => boolean): () => void {
  const before = losses.count
  return () => {
    if (!isCurrent() || losses.count !== before) throw new Error('AI session belongs to a previous backend.')
  }
}
