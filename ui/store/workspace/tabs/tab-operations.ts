/*
 * Opens, renames, reorders, closes and reopens tabs, and moves between them by history or recent
 * use. Closing at the user's request runs through `closeTabsBatch`, which asks, saves dashboards,
 * records the tabs, takes them out of the state and offers Undo. Tabs of deleted things go through
 * `closeForGood` instead, without a question or a record. Reopening draws on two sources: the list
 * of closed workspaces in the state, and a map of former places that lives only as long as this
 * store. Recording must therefore come before removal, while the old order can still be read.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { createLayoutNodeId } from '@shared/ids.ts'
import { isSameFolder } from '@shared/paths.ts'
import { findLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { nextWorkspaceName } from '@shared/workspace/tab-answers.ts'
import { cloneLayoutWithNewIds } from '@/model/workspace/layout-copies.ts'
import {
  filterRecentlyClosedWorkspaces,
  pushClosedWorkspaces,
  removeClosedWorkspace,
  toClosedWorkspace,
} from '@/model/workspace/tabs/closed-workspaces.ts'
import { findTab, getTab, isTransientTabId, findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'
import {
  canCloseTab,
  getPreferredPaneId,
  layoutValue,
  otherTabIds,
  tabIdsToTheRight,
} from '@/model/workspace/tabs/tabs.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { askConfirmation } from '../../app/confirmation.ts'
import { createWorkspaceTab } from '../../app/state.ts'
import { undoOfferedSince } from '../../app/undo-toasts.ts'
import { mayClosePanes } from '../../app/words-at-risk.ts'
import type { Dashboards } from './dashboards.ts'
import { withShellLabels } from '../base/layout-changes.ts'
import { noteLeftRunning, showUndoToastFor } from '../base/layout-undo-toast.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

/**
 * Each press renews this period, so a walk ends 1.5 seconds after the last press, not after the
 * first. Presses at 0 and 1400 ms keep it going until 2900 ms.
 */
const CYCLE_MS = 1500

/** Position of a new tab. Without one, the tab is added at the end. */
export interface TabPosition {
  /**
   * If no open tab has this id, the new tab goes to the end, as it does without a position.
   */
  targetTabId: string
  placement: 'before' | 'after'
}

export interface TabOperations {
  newWorkspace: (position?: TabPosition) => { tabId: string }
  reorderTabs: (tabId: string, targetTabId: string, placement: 'before' | 'after') => void
  duplicateTab: (tabId: string) => void
  /** Renames a tab. If the tab has panes and isn't a dashboard yet, it is saved as one. */
  renameTab: (tabId: string, name: string) => Promise<void>
  closeTab: (tabId: string) => Promise<void>
  closeCurrentTab: () => Promise<void>
  closeTabsBatch: (tabIds: readonly string[]) => Promise<void>
  /** Closes tabs that only show something that was deleted, such as a task. They can't be reopened. */
  closeDeletedTabs: (isDeleted: (binding: PaneBinding) => boolean) => void
  /**
   * Closes tabs that only show the changes of a deleted worktree. With `staysInFront`, the active tab is kept, because somebody
   * may be working in it.
   */
  closeDeletedGitWorktreeTabs: (worktreePath: string, options?: { staysInFront?: boolean }) => void
  /** Call before a project is removed. Records the tabs that only show this project. The returned function closes them. */
  noteProjectTabs: (projectId: string) => () => void
  closeOtherTabs: (tabId: string) => Promise<void>
  closeTabsToTheRight: (tabId: string) => Promise<void>
  promptDeleteActiveTab: () => Promise<void>
  reopenClosedWorkspace: (id: string) => void
  /** Reopens what was closed last. That may be panes or threads of a tab, or a whole tab. */
  reopenLastClosedWorkspace: () => void
  navigateBack: () => void
  navigateForward: () => void
  /**
   * Activates the tab that was used before or after the current one. The order stays the same while the keys are pressed in quick
   * succession.
   */
  cycleRecentTabs: (direction: 'forward' | 'backward') => void
}

export function createTabOperations(context: WorkspaceContext, dashboards: Dashboards): TabOperations {
  const { state, commitHistoryMutation, selectTab, activateTab } = context

  // The target's index is looked up at the time of the call. With the target at index 2, `before`
  // inserts at 2 and `after` at 3. A tab that is being moved must be taken out of the list first,
  // or it would be listed twice.
  function insertTab(tab: WorkspaceTab, position?: TabPosition): void {
    const target = state.tabs.findIndex(({ id }) => id === position?.targetTabId)
    const index = target < 0 ? state.tabs.length : target + (position?.placement === 'after' ? 1 : 0)
    state.tabs.splice(index, 0, tab)
  }
  function newWorkspace(position?: TabPosition): { tabId: string } {
    const tab = { ...createWorkspaceTab(), name: nextWorkspaceName(state.tabs, null) }
    context.pinNewTabToActiveSpace(tab)
    // Inserting and selecting share one history step, so they are undone together.
    commitHistoryMutation(() => {
      insertTab(tab, position)
      selectTab(tab.id)
    })
    return { tabId: tab.id }
  }

  /**
   * By id of a closed tab, what is needed to reopen it: the order of tabs at that time, its focused pane, and the template that
   * was being edited in it.
   */
  const formerPlaces = new Map<
    string,
    { order: string[]; paneId: string | null } & Pick<WorkspaceTab, 'templateEdit'>
  >()
  // Puts an open tab next to the nearest former neighbour that is still open, preferring the left
  // side. If C of A, B, C, D is reopened while B is closed, it goes after A; if A is closed too,
  // it goes before D. Without a record the order is empty, and the tab stays where it is.
  function returnToFormerPlace(tabId: string): void {
    const tab = getTab(state, tabId)
    const { order = [], paneId = null } = formerPlaces.get(tabId) ?? {}
    const index = order.indexOf(tabId)
    const isOpen = (id: string) => !!findTab(state, id)
    const left = order.slice(0, index).findLast(isOpen)
    const right = order.slice(index + 1).find(isOpen)
    const targetTabId = left ?? right
    if (targetTabId) {
      // The tab is removed before `insertTab` looks up the target, because the removal may shift
      // the target's index.
      state.tabs.splice(state.tabs.indexOf(tab), 1)
      insertTab(tab, { targetTabId, placement: left ? 'after' : 'before' })
    }
    // The remembered pane may no longer be in the layout. In that case the tab is activated
    // without choosing a pane.
    if (paneId && findLeaf(tab.root, paneId)) context.focusPane(tabId, paneId)
    else activateTab(tabId)
  }

  // Call this before `takeOut`: the order is read from the state and must still contain the
  // closing tabs. Tabs of one batch share the same order, so each can find its place relative to
  // the others.
  function recordClosedWorkspaces(tabs: readonly WorkspaceTab[]): void {
    const order = state.tabs.map(({ id }) => id)
    for (const tab of tabs) {
      const { id, templateEdit } = tab
      formerPlaces.set(id, { order, paneId: getPreferredPaneId(state, tab), templateEdit })
    }
    // Tabs without panes aren't recorded. If a tab was emptied, it was already recorded when its last pane was closed.
    const filled = tabs.filter(({ root }) => root)
    const closed = filled.map(tab => toClosedWorkspace(tab, context.getTabLabel(tab.id) ?? tab.name))
    state.recentlyClosedWorkspaces = pushClosedWorkspaces(state.recentlyClosedWorkspaces, closed)
  }
  async function closeTabsBatch(tabIds: readonly string[]): Promise<void> {
    // This selection only serves the question and the saving. Both are awaited, and the tabs may
    // change meanwhile, so the tabs to close are read from the state again afterwards.
    const asked = state.tabs.filter(({ id }) => tabIds.includes(id))
    if (!(await mayClosePanes(asked.flatMap(({ root }) => listLayoutPanes(root))))) return
    await context.flushDirtyDashboards(asked)
    // Dashboards that couldn't be saved stay open.
    const closing = state.tabs.filter(({ id, dirty }) => tabIds.includes(id) && !dirty)
    if (!closing.length) return
    // The snapshot is taken before the mutation, and the function it returns is called after it,
    // to learn which bindings are gone.
    const removed = context.snapshotPaneBindings()
    const panes = closing.flatMap(({ root }) => listLayoutPanes(root))
    // Titles are read while the panes are still open, since the toast is only built after they
    // have left the state.
    const names = new Map(panes.map(({ id }) => [id, `“${context.getPaneTitle(id)}”`]))
    // The toast with Undo doesn't mention empty tabs.
    const filled = closing.filter(({ root }) => root)
    const labels = filled.map(({ id }) => `“${context.getTabLabel(id)}”`)
    const step = commitHistoryMutation(() => {
      recordClosedWorkspaces(closing)
      takeOut(closing.map(({ id }) => id))
    })
    const gone = removed()
    const running = noteLeftRunning(context, gone, names)
    // No toast is shown when only empty tabs were closed, so what is gone is queued for detaching
    // here. Otherwise it is handed over to the toast.
    if (!filled.length) return context.queuePaneDetach(gone)
    const title = filled.length > 1 ? 'Tabs closed' : 'Tab closed'
    showUndoToastFor(context, {
      title: running.length ? 'Closed while at work' : title,
      description: running.length ? running.map(id => names.get(id)!) : labels,
      step,
      panes: panes.map(({ id }) => id),
      gone,
      // Tabs return from left to right. If B and C of A, B, C were closed, B goes after A, and C
      // then finds B as its left neighbour.
      putBack: () => filled.forEach(({ id }) => reopenClosedWorkspace(id)),
    })
  }
  // Removes tabs from the state without asking or recording. Callers do that beforehand if the
  // tabs should be reopenable.
  function takeOut(ids: readonly string[]): void {
    const activeIndex = state.tabs.findIndex(({ id }) => id === state.activeTabId)
    // Counts the remaining tabs to the left of the active one. If A and C of A, B, C, D are closed
    // while C is active, the count is 1, which is the index of D in the new list B, D.
    const before = state.tabs.slice(0, activeIndex).filter(({ id }) => !ids.includes(id)).length
    ids.forEach(context.exitFullscreenBeforeTabMutation)
    state.tabs = state.tabs.filter(({ id }) => !ids.includes(id))
    for (const id of ids) delete state.focusedPaneByTab[id]
    context.syncActiveTabAfterRemoval(ids.includes(state.activeTabId) ? state.activeTabId : '', before)
  }
  // Matches only workspace tabs whose whole layout is a single pane. A split tab stays open even
  // if one of its panes shows something deleted, and dashboards stay as well.
  function closeDeletedTabs(isDeleted: (binding: PaneBinding) => boolean, keptId?: string): void {
    closeForGood(({ id, kind, root }) => {
      const binding = kind === 'workspace' && root?.kind === 'terminal' ? root.binding : null
      return id !== keptId && !!binding && isDeleted(binding)
    })
  }
  /** Closes tabs so that they can't be reopened. */
  function closeForGood(isGone: (tab: WorkspaceTab) => boolean): void {
    // The ids are collected before anything is removed. `takeOut` is skipped if no tab matches,
    // but `removeForGood` still gets the condition.
    const ids = state.tabs.filter(isGone).map(({ id }) => id)
    const removed = context.snapshotPaneBindings()
    context.removeForGood(isGone, () => ids.length && takeOut(ids))
    context.queuePaneDetach(removed())
  }
  // Whether the tab may be closed is judged by the visible tabs, not by all open ones. If it may
  // not, nothing happens.
  async function closeTab(tabId: string): Promise<void> {
    const tab = findTab(state, tabId)
    if (tab && canCloseTab(tab, context.visibleTabs.value)) await closeTabsBatch([tabId])
  }

  // Handles three cases: a dashboard is opened by its id, a tab that is open with panes is only
  // activated, and otherwise the tab is rebuilt from its closed entry.
  function reopenClosedWorkspace(id: string): void {
    const closed = state.recentlyClosedWorkspaces.find(entry => entry.id === id)
    if (!closed) return
    // The entry leaves the list first, so a second call with the same id does nothing.
    state.recentlyClosedWorkspaces = removeClosedWorkspace(state.recentlyClosedWorkspaces, id)
    const { dashboardId, spaceProjectId } = closed
    if (dashboardId)
      return void commitHistoryMutation(() => {
        const opened = dashboards.openDashboard(dashboardId, spaceProjectId)
        if (opened) returnToFormerPlace(opened.tabId)
      })
    // A tab whose last pane was closed may still be open under the same id, though it was recorded
    // as closed.
    const emptied = findTab(state, id)
    if (emptied?.root) return activateTab(id)
    // `closedAt` belongs to the list entry and must not end up in the tab. The other fields,
    // including the id, override the defaults of a new tab.
    const { closedAt: _, ...fields } = closed
    const root = layoutValue(withShellLabels(closed.root, state.explorer.shellLabels))
    const { templateEdit = null } = formerPlaces.get(id) ?? {}
    // The template may have been deleted since the tab was closed. The tab then reopens without
    // being in template editing.
    const isKnown = state.data.templates.some(template => template.id === templateEdit?.templateId)
    const tab = { ...createWorkspaceTab(), ...fields, root, templateEdit: isKnown ? templateEdit : null }
    context.pinNewTabToActiveSpace(tab)
    commitHistoryMutation(() => {
      // The empty tab is replaced rather than kept beside the new one, because both have the same
      // id.
      if (emptied) state.tabs.splice(state.tabs.indexOf(emptied), 1, tab)
      else insertTab(tab)
      returnToFormerPlace(id)
    })
  }

  // Takes a location from one history and puts the current one on the other, so that going back
  // can be reversed by going forward.
  function navigate(from: 'back' | 'forward', to: 'back' | 'forward'): void {
    const target = context.popLocation(from)
    if (!target) return
    // Must be read before the focus moves; afterwards it would be the target itself. The jump
    // skips the history because the location is pushed explicitly below.
    const here = context.currentLocation()
    const space = context.openSpaceKey()
    if (target.paneId) context.focusPane(target.tabId, target.paneId, { skipNavigationHistory: true })
    else selectTab(target.tabId, { skipNavigationHistory: true })
    context.pushLocation(to, here)
    if (context.openSpaceKey() !== space) context.lastAutoSwitchFrom.value = null
  }

  return {
    newWorkspace,
    closeTab,
    closeTabsBatch,
    closeDeletedTabs: isDeleted => closeDeletedTabs(isDeleted),
    closeDeletedGitWorktreeTabs: (path, { staysInFront = false } = {}) =>
      closeDeletedTabs(
        binding => binding.kind === 'gitWorktree' && isSameFolder(binding.worktreePath, path),
        staysInFront ? state.activeTabId : undefined,
      ),
    // The tabs are determined now, while the project still exists. Whether a tab has unsaved
    // changes is checked only when the returned function runs, and such tabs stay open.
    noteProjectTabs(projectId) {
      const ids = state.tabs.filter(tab => context.isTabOfOneProject(tab, projectId)).map(({ id }) => id)
      return () => closeForGood(({ dirty, id }) => ids.includes(id) && !dirty)
    },
    reopenClosedWorkspace,
    closeCurrentTab: async () => {
      if (context.activeTab.value) await closeTab(context.activeTab.value.id)
    },
    // Works on visible tabs only, so tabs hidden by the project filter aren't closed.
    closeOtherTabs: tabId => closeTabsBatch(otherTabIds(context.visibleTabs.value, tabId)),
    closeTabsToTheRight: tabId => closeTabsBatch(tabIdsToTheRight(context.visibleTabs.value, tabId)),
    reorderTabs(tabId, targetTabId, placement) {
      const tab = findWorkspaceTab(state, tabId)
      // Without these checks, a missing target would send the tab to the end, and so would the tab
      // itself as target, since it is removed before the lookup.
      if (!tab || tabId === targetTabId || !findTab(state, targetTabId)) return
      commitHistoryMutation(() => {
        state.tabs.splice(state.tabs.indexOf(tab), 1)
        insertTab(tab, { targetTabId, placement })
      })
    },
    duplicateTab(tabId) {
      const tab = findTab(state, tabId)
      if (!tab?.root || isTransientTabId(tabId)) return
      // The copy gets its own ids for the tab and its layout. `kind` and `dashboardId` aren't
      // taken over, so the copy isn't tied to the dashboard of the original.
      const copy: WorkspaceTab = {
        ...createWorkspaceTab(),
        id: createLayoutNodeId('workspace'),
        name: `${tab.name} (copy)`,
        root: layoutValue(cloneLayoutWithNewIds(tab.root)),
        activeEnvByProject: tab.activeEnvByProject ? { ...tab.activeEnvByProject } : null,
        spaceProjectId: tab.spaceProjectId ?? null,
      }
      context.pinNewTabToActiveSpace(copy)
      commitHistoryMutation(() => {
        insertTab(copy, { targetTabId: tabId, placement: 'after' })
        activateTab(copy.id)
      })
    },
    // A blank name is ignored. An empty tab has nothing to save and only gets the new name, as a
    // history step.
    async renameTab(tabId, text) {
      const name = text.trim()
      const tab = findTab(state, tabId)
      if (!name || !tab) return
      if (tab.kind === 'dashboard') return dashboards.renameDashboard(tabId, name)
      if (!tab.root) return void commitHistoryMutation(() => (getTab(state, tabId).name = name))
      // The user has only entered a name. The toast explains that the tab was saved, and where to find it.
      if (await dashboards.saveWorkspaceAsDashboard(tab, { name }))
        useToastQueue().add({
          title: `Saved as dashboard “${name}”`,
          description: 'Once closed, it is found under “Saved dashboards”.',
          icon: 'i-lucide-layout-dashboard',
        })
    },
    async promptDeleteActiveTab() {
      const tab = context.activeTab.value
      if (tab?.dashboardId) return dashboards.promptDeleteDashboard(tab.id)
      // Counts all open tabs, including hidden ones. The last one isn't deleted.
      if (!tab || state.tabs.length < 2) return
      const title = context.getTabLabel(tab.id)
      const confirmed = await askConfirmation({
        title: 'Delete workspace',
        description: title ? `Delete "${title}"?` : 'Delete this workspace?',
        confirmLabel: 'Delete',
        confirmColor: 'error',
      })
      // The tab is closed the usual way, so it can be reopened, and `mayClosePanes` is still
      // consulted.
      if (confirmed === true) await closeTab(tab.id)
    },
    reopenLastClosedWorkspace() {
      if (context.canReopen()) return void (undoOfferedSince(state, context.lastStepAt()) ?? context.undo)()
      const { data, recentlyClosedWorkspaces, tabs } = state
      const [closed] = filterRecentlyClosedWorkspaces(recentlyClosedWorkspaces, tabs, data.dashboards)
      // Panes and tabs are reopened by the time they were closed. A plain undo could revert a later change instead, such as
      // renaming a tab.
      const panes = context.findClosed()
      // If both were closed at the same time, the panes come first. Without a closed tab its time
      // counts as 0, so the panes are put back.
      if (panes && panes.at >= (closed?.closedAt ?? 0)) panes.putBack()
      else if (closed) reopenClosedWorkspace(closed.id)
    },
    navigateBack: () => navigate('back', 'forward'),
    navigateForward: () => navigate('forward', 'back'),
    cycleRecentTabs(direction) {
      context.normalizeRecentTabIds()
      const recent = state.recentTabIds.filter(context.isTabVisible)
      if (recent.length < 2) return
      const now = Date.now()
      const walk = state.recentTabCycle
      // A walk also ends when the number of visible recent tabs changes, since its stored order
      // would no longer fit.
      const goesOn = walk && walk.expiresAt >= now && walk.ids.length === recent.length
      const ids = goesOn ? walk.ids : [...recent]
      const from = goesOn ? walk.index : Math.max(0, ids.indexOf(state.activeTabId))
      // Adding the length keeps the result from going negative. With three tabs, backward from 0
      // gives (0 - 1 + 3) % 3 = 2, and forward from 2 gives 6 % 3 = 0.
      const index = (from + (direction === 'forward' ? 1 : -1) + ids.length) % ids.length
      state.recentTabCycle = { ids, index, expiresAt: now + CYCLE_MS }
      activateTab(ids[index]!, { fromCycle: true })
    },
  }
}
