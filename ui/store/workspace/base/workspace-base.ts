/*
 * Builds the parts of the workspace state once, around one shared `AppState`, and hands them out
 * as two views. `context` spreads in whole parts for the code of this area, while `operations` is
 * the narrower set that `WorkspaceBase` describes. Both views hold the same function objects, so a
 * change made through one is seen through the other. The exception is `undo`: in `context` it is
 * the plain one of the layout history, in `operations` it first looks for an undo that a toast
 * offers.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { recordError } from '../../app/app-log.ts'
import { createUndoToastManager, undoOfferedSince } from '../../app/undo-toasts.ts'
import { createDashboardSaves, type DashboardSaves } from './dashboard-saves.ts'
import { createLayoutHistory, type LayoutHistory } from './layout-history.ts'
import { createNavigationHistory } from './navigation-history.ts'
import { createPaneRuntimeRelease } from './pane-runtimes.ts'
import { createProjectEnvs, type ProjectEnvs } from './project-envs.ts'
import { createShellNames, type ShellNames } from './shell-names.ts'
import { createSpaceTabs, type SpaceTabs } from './space-tabs.ts'
import { createTabFocus, type TabFocus } from './tab-focus.ts'
import type { WorkspaceContext } from './workspace-context.ts'
import { createWorkspaceSelectors, type WorkspaceSelectors } from './workspace-selectors.ts'

/** The functions for tabs and panes that other areas may use. `WorkspaceContext` has more, which only this area uses. */
export interface WorkspaceBase
  extends
    WorkspaceSelectors,
    ProjectEnvs,
    ShellNames,
    Pick<DashboardSaves, 'changeLayout' | 'markDashboardDirty'>,
    Pick<LayoutHistory, 'canUndo' | 'canRedo' | 'lastStepAt' | 'listFormerLayouts' | 'undo' | 'redo'>,
    Pick<
      SpaceTabs,
      | 'activeSpace'
      | 'chooseTabProject'
      | 'enterSpace'
      | 'findSpaceElsewhere'
      | 'findTabProject'
      | 'lastAutoSwitchFrom'
      | 'pendingProject'
      | 'spaceBackOrigin'
      | 'tabsOfSpace'
      | 'visibleTabs'
    >,
    Pick<
      TabFocus,
      'activateTab' | 'focusPane' | 'requestPaneFocus' | 'togglePaneFullscreen' | 'exitPaneFullscreen'
    > {
  canNavigateBack: () => boolean
  canNavigateForward: () => boolean
}

/**
 * `store` is only passed on to the release of pane runtimes, and its type is taken from there, so
 * the two can't drift apart.
 */
export function createWorkspaceBase(
  state: AppState,
  store: Parameters<typeof createPaneRuntimeRelease>[1],
): { context: WorkspaceContext; operations: WorkspaceBase } {
  // The order matters, because each part receives the finished ones it depends on: `focus` needs
  // `saves`, `navigation` and `spaces`, and `history` needs `focus` as well. A constant that is
  // used above its declaration throws.
  const selectors = createWorkspaceSelectors(state)
  const spaces = createSpaceTabs(state, selectors)
  const envs = createProjectEnvs(state, selectors)
  const saves = createDashboardSaves(state)
  const runtimes = createPaneRuntimeRelease(state, store)
  const navigation = createNavigationHistory(state)
  const focus = createTabFocus(state, saves, navigation, spaces)
  const history = createLayoutHistory(state, saves, focus, navigation, runtimes, selectors)
  const shells = createShellNames(state)

  const { activeSpace, chooseTabProject, enterSpace, findTabProject, lastAutoSwitchFrom } = spaces
  const { findSpaceElsewhere, pendingProject, spaceBackOrigin, tabsOfSpace, visibleTabs } = spaces
  const { activateTab, exitPaneFullscreen, focusPane, requestPaneFocus, togglePaneFullscreen } = focus
  // `undo` is left out here on purpose of the name: `operations` defines its own below, which
  // still calls `history.undo`.
  const { canRedo, canUndo, lastStepAt, listFormerLayouts, redo } = history
  const { changeLayout, markDashboardDirty } = saves
  return {
    context: {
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
    },
    operations: {
      ...selectors,
      ...envs,
      ...shells,
      activeSpace,
      chooseTabProject,
      enterSpace,
      findSpaceElsewhere,
      findTabProject,
      lastAutoSwitchFrom,
      pendingProject,
      spaceBackOrigin,
      tabsOfSpace,
      visibleTabs,
      activateTab,
      exitPaneFullscreen,
      focusPane,
      requestPaneFocus,
      togglePaneFullscreen,
      canRedo,
      canUndo,
      lastStepAt,
      listFormerLayouts,
      redo,
      // A toast may have an undo of its own, which reverts more: for an archived thread, it also unarchives the thread.
      async undo() {
        // `lastStepAt` is read on each call, so the toast is compared with the latest layout step
        // at that moment.
        const takeBack = undoOfferedSince(state, lastStepAt())
        if (!takeBack) return history.undo()
        // If this rejects, the caller gets the error, and the layout history is not tried instead.
        await takeBack()
        // The layout history took no step on this path, so there is nothing of its to return.
        return []
      },
      changeLayout,
      markDashboardDirty,
      // Asks anew on each call, so callers get no stored answer that could go stale.
      canNavigateBack: () => navigation.canNavigate('back'),
      canNavigateForward: () => navigation.canNavigate('forward'),
    },
  }
}
