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

/** What the files of this area offer to each other and to the store. */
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

/** What threads ask of the tabs that show them, which in turn ask for threads. */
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
  /** Whole only when every file has added its part: read within calls. */
  ai: AiController
  syncPaneStatusesAround: PaneStatusSync['syncPaneStatusesAround']
  answers: PendingAnswerSync
  /** There is something new in the thread, or nobody holds it any more: its chip may tell of it again. */
  dropSnooze: (key: string) => void
  leases: SessionEventLeases
  /** Requests that several callers wait for, by session key, and by "hydrate:" and thread. */
  inflight: Map<string, Promise<unknown>>
  /** Of threads whose last written words the backend hasn't confirmed: what may stand there meanwhile. */
  unsavedDrafts: Map<string, readonly string[]>
  /** Moves whenever what ran in the backend is lost; an operation that began before must not go on. */
  losses: { count: number }
}

/** Throws once the backend that an operation began with is gone. */
export function createLossGuard({ losses }: AiContext, isCurrent: () => boolean): () => void {
  const before = losses.count
  return () => {
    if (!isCurrent() || losses.count !== before) throw new Error('AI session belongs to a previous backend.')
  }
}
