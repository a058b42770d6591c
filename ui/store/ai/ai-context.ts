import type { AppState } from '@/model/app/app-state.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { DashboardSaves } from '../workspace/base/dashboard-saves.ts'
import type { PaneStatusesSlice } from '../terminals/pane-statuses-slice.ts'
import type { PaneStatusSync } from '../terminals/pane-status-sync.ts'
import type { AgentProbe } from './agent-probe.ts'
import type { BackendSessions } from './sessions/backend-sessions.ts'
import type { PendingAnswerSync } from './requests/pending-answers.ts'
import type { PendingInputResponders } from './requests/pending-input.ts'
import type { PromptQueueActions } from './prompts/prompt-queue.ts'
import type { PaneBindings } from './sessions/pane-bindings.ts'
import type { SendPrompts } from './prompts/send-prompts.ts'
import type { UnsentPrompts } from './prompts/unsent-prompts.ts'
import type { SessionLifecycle } from './sessions/session-lifecycle.ts'
import type { SessionMarks } from './sessions/session-marks.ts'
import type { SessionRecovery } from './sessions/session-recovery.ts'
import type { SessionSettings } from './sessions/session-settings.ts'
import type { SessionViews } from './sessions/session-views.ts'
import type { ThreadGoals } from './thread-goals.ts'
import type { SessionEventLeases } from './sessions/view-interest.ts'

/** All operations of the AI area. Its files call each other through this object, and the store offers them to the other areas. */
export interface AiController
  extends
    SessionViews,
    BackendSessions,
    SessionLifecycle,
    SessionMarks,
    SessionRecovery,
    PaneBindings,
    SendPrompts,
    UnsentPrompts,
    ThreadGoals,
    PromptQueueActions,
    SessionSettings,
    AgentProbe,
    PendingInputResponders {}

/** Operations of the workspace that threads call. Declared here, because importing the workspace would be circular. */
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
  /** Incomplete while the store is being created. Only use its operations in functions that run later. */
  ai: AiController
  syncPaneStatusesAround: PaneStatusSync['syncPaneStatusesAround']
  answers: PendingAnswerSync
  /** Call when a thread has news or was closed. If the user has hidden its badge for some time, that ends. */
  dropSnooze: (key: string) => void
  leases: SessionEventLeases
  /**
   * Requests that are running, so that several callers can share one. The key is that of the session, or "hydrate:" or
   * "composer:" with the thread's id.
   */
  inflight: Map<string, Promise<unknown>>
  /** By thread id, if composer text is unsaved: the texts before it. The backend's composer may still contain any of them. */
  unsavedDrafts: Map<string, readonly string[]>
  /** Increases whenever the backend's running sessions are lost. Operations that began before that must stop. */
  losses: { count: number }
}

/** Returns a function that throws if the backend was lost or replaced after this call. */
export function createLossGuard({ losses }: AiContext, isCurrent: () => boolean): () => void {
  const before = losses.count
  return () => {
    if (!isCurrent() || losses.count !== before) throw new Error('AI session belongs to a previous backend.')
  }
}
