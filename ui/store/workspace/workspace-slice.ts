import type { AppState } from '@/model/app/app-state.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { recordError } from '../app/app-log.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import { type AiThreadTabs, createAiThreadTabs } from './panes/ai-thread-tabs.ts'
import { createDashboardSaves, type DashboardSaves } from './base/dashboard-saves.ts'
import { createEnvSwitching, type EnvSwitching } from './projects/env-switching.ts'
import { createDashboards, type Dashboards } from './tabs/dashboards.ts'
import { createLayoutHistory, type LayoutHistory } from './base/layout-history.ts'
import { createDetachedPanes, type DetachedPanes } from './panes/detached-panes.ts'
import { createGlances, type Glances } from './panes/glances.ts'
import { createNavigationHistory } from './base/navigation-history.ts'
import { createNewPaneCommands, type NewPaneCommands } from './panes/new-pane-commands.ts'
import { createOpenPaneResolver } from './panes/open-pane.ts'
import { createPaneDialogs, type PaneDialogs } from './panes/pane-dialogs.ts'
import { createPaneKindHooks } from './panes/pane-kind-hooks.ts'
import { createPaneOpeners, type PaneOpeners } from './panes/pane-openers.ts'
import { createPaneOperations, type PaneOperations } from './panes/pane-operations.ts'
import { createPaneOverlays, type PaneOverlays } from './panes/pane-overlays.ts'
import { createPanePlacer } from './panes/pane-placement.ts'
import { createPaneRuntimeRelease } from './base/pane-runtimes.ts'
import { createPaneViewState, type PaneViewState } from './panes/pane-view-state.ts'
import { createProjectActivityIndex, type ProjectActivityIndex } from './project-activity-index.ts'
import { createPendingProjects, type PendingProjects } from './tabs/pending-projects.ts'
import { createProjectSpaces, type ProjectSpaces } from './tabs/project-spaces.ts'
import { createShellNames, type ShellNames } from './base/shell-names.ts'
import { createSpaceTabs, type SpaceTabs } from './base/space-tabs.ts'
import { createTerminalFoldState, type TerminalFoldState } from './panes/terminal-fold-state.ts'
import { createProjectEnvs, type ProjectEnvs } from './base/project-envs.ts'
import { createTabFocus, type TabFocus } from './base/tab-focus.ts'
import { createTabOperations, type TabOperations } from './tabs/tab-operations.ts'
import { createTemplates, type Templates } from './templates/templates.ts'
import type { WorkspaceContext } from './base/workspace-context.ts'
import { createWorkspaceSelectors, type WorkspaceSelectors } from './base/workspace-selectors.ts'

/** The tabs with their panes, and everything that can be done with them. */
export interface WorkspaceSlice
  extends
    WorkspaceSelectors,
    ProjectEnvs,
    EnvSwitching,
    Pick<LayoutHistory, 'canUndo' | 'canRedo' | 'undo' | 'redo'>,
    Pick<
      TabFocus,
      'activateTab' | 'focusPane' | 'requestPaneFocus' | 'togglePaneFullscreen' | 'exitPaneFullscreen'
    >,
    Pick<SpaceTabs, 'activeSpace' | 'pendingProject' | 'visibleTabs' | 'tabsOfSpace' | 'lastAutoSwitchFrom'>,
    ProjectSpaces,
    PendingProjects,
    ProjectActivityIndex,
    Omit<Dashboards, 'saveWorkspaceAsDashboard'>,
    TabOperations,
    PaneOperations,
    ShellNames,
    PaneOpeners,
    NewPaneCommands,
    PaneDialogs,
    DetachedPanes,
    Glances,
    PaneOverlays,
    PaneViewState,
    TerminalFoldState,
    AiThreadTabs,
    Templates,
    Pick<DashboardSaves, 'changeLayout' | 'markDashboardDirty'> {
  canNavigateBack: () => boolean
  canNavigateForward: () => boolean
}

type Others = Parameters<typeof createPaneRuntimeRelease>[1] &
  Parameters<typeof createPaneKindHooks>[0] &
  Parameters<typeof createPaneOpeners>[2] &
  Parameters<typeof createNewPaneCommands>[2] &
  Parameters<typeof createAiThreadTabs>[2] &
  Parameters<typeof createEnvSwitching>[1] &
  Parameters<typeof createTemplates>[2]

export function createWorkspaceSlice(state: AppState, store: Others): WorkspaceSlice {
  const selectors = createWorkspaceSelectors(state)
  const spaces = createSpaceTabs(state, selectors)
  const envs = createProjectEnvs(state, selectors)
  const saves = createDashboardSaves(state)
  const runtimes = createPaneRuntimeRelease(state, store)
  const navigation = createNavigationHistory(state)
  const focus = createTabFocus(state, saves, navigation, spaces)
  const history = createLayoutHistory(state, saves, focus, navigation, runtimes)
  const shells = createShellNames(state)
  const context: WorkspaceContext = {
    state,
    showUndoToast: createUndoToastManager(state, useToastQueue),
    setError: error => recordError(state, 'workspace', error),
    ...selectors,
    ...spaces,
    ...envs,
    ...saves,
    ...runtimes,
    ...navigation,
    ...focus,
    ...history,
    ...shells,
  }
  const dashboards = createDashboards(context)
  const tabs = createTabOperations(context, dashboards)
  const placer = createPanePlacer(context)
  const detached = createDetachedPanes(context)
  const { placePaneOverlay, resolveOverlayRequest, ...overlays } = createPaneOverlays(context, detached)
  const panes = createPaneOperations(context, tabs, placer, overlays)
  const kinds = createPaneKindHooks(store, context.setError)
  const envSwitching = createEnvSwitching(context, store)
  const threadTabs = createAiThreadTabs(context, envSwitching, store)
  const overlayPlacer = { placePaneOverlay, resolveOverlayRequest }
  const openPane = createOpenPaneResolver(context, placer, kinds, overlayPlacer, threadTabs)
  const viewState = createPaneViewState(context)
  const { activateTab, focusPane, requestPaneFocus, togglePaneFullscreen, exitPaneFullscreen } = focus
  const { canUndo, canRedo, undo, redo } = history
  const { activeSpace, pendingProject, visibleTabs, tabsOfSpace, lastAutoSwitchFrom } = spaces
  const projectSpaces = createProjectSpaces(context)
  const { saveWorkspaceAsDashboard: _, ...dashboardOperations } = dashboards
  return {
    ...selectors,
    ...envs,
    ...envSwitching,
    ...threadTabs,
    ...dashboardOperations,
    ...tabs,
    ...panes,
    ...shells,
    ...createPaneOpeners(openPane, state, store),
    ...createNewPaneCommands(context, openPane, store),
    ...createPaneDialogs(context, openPane),
    ...detached,
    ...overlays,
    ...createGlances(context, { ...detached, ...envSwitching, ...threadTabs }),
    ...viewState,
    ...createTerminalFoldState(context, viewState),
    ...projectSpaces,
    ...createPendingProjects(context, projectSpaces),
    ...createProjectActivityIndex(state, selectors),
    ...createTemplates(context, tabs, store),
    activeSpace,
    pendingProject,
    visibleTabs,
    tabsOfSpace,
    lastAutoSwitchFrom,
    activateTab,
    focusPane,
    requestPaneFocus,
    togglePaneFullscreen,
    exitPaneFullscreen,
    changeLayout: saves.changeLayout,
    markDashboardDirty: saves.markDashboardDirty,
    canUndo,
    canRedo,
    undo,
    redo,
    canNavigateBack: () => navigation.canNavigate('back'),
    canNavigateForward: () => navigation.canNavigate('forward'),
  }
}
