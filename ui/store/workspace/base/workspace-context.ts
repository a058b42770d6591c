/*
 * Describes what the parts of the workspace area share: the members of all of them, the state they
 * work on, and two ways to report to the user or the log.
 */
import type { AppState } from '@/model/app/app-state.ts'
import type { ShowUndoToast } from '../../app/undo-toasts.ts'
import type { DashboardSaves } from './dashboard-saves.ts'
import type { LayoutHistory } from './layout-history.ts'
import type { NavigationHistory } from './navigation-history.ts'
import type { PaneRuntimeRelease } from './pane-runtimes.ts'
import type { ShellNames } from './shell-names.ts'
import type { SpaceTabs } from './space-tabs.ts'
import type { ProjectEnvs } from './project-envs.ts'
import type { TabFocus } from './tab-focus.ts'
import type { WorkspaceSelectors } from './workspace-selectors.ts'

export interface WorkspaceContext
  extends
    WorkspaceSelectors,
    SpaceTabs,
    ProjectEnvs,
    DashboardSaves,
    NavigationHistory,
    TabFocus,
    LayoutHistory,
    PaneRuntimeRelease,
    ShellNames {
  state: AppState
  showUndoToast: ShowUndoToast
  /**
   * Takes whatever was thrown, so a `catch` can pass its value on unchecked.
   */
  setError: (error: unknown) => void
}
