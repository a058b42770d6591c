import type { SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf, mapLayoutPanes, resolveVisiblePaneId } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { computed, type ComputedRef, shallowRef, toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { MaybePromise } from '@/model/app/then-or-now.ts'
import { getPaneBindingMap, listRuntimeKeys } from '@/model/workspace/panes/pane-runtime-entries.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { findPaneNode, findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId, layoutValue } from '@/model/workspace/tabs/tabs.ts'
import { onAppStateReset } from '../../app/state-reset.ts'
import type { DashboardSaves } from './dashboard-saves.ts'
import { closeLayoutDialogs } from './layout-dialogs.ts'
import type { NavigationHistory } from './navigation-history.ts'
import type { PaneRuntimeRelease } from './pane-runtimes.ts'
import type { TabFocus } from './tab-focus.ts'
import type { WorkspaceSelectors } from './workspace-selectors.ts'

/** The layout before or after an undo step. Layout trees are immutable, so snapshots share them with the state. */
interface LayoutHistorySnapshot {
  tabs: WorkspaceTab[]
  activeTabId: string
  focusedPaneByTab: Record<string, string | null>
  fullscreenPane: PaneAddress | null
  recentTabIds: string[]
  dashboards: SavedDashboard[]
  savedShellIds: string[]
  shellLabels: Record<string, string>
}

interface ClosedPanes {
  at: number
  isGone: () => boolean
  putBack: () => void
}

export interface LayoutHistory {
  canUndo: ComputedRef<boolean>
  canRedo: ComputedRef<boolean>
  /**
   * Reverts the last change of tabs and panes. Refused if that would remove a pane in which something runs, or a terminal that
   * was used: the work would continue unseen, and redo would only bring back an empty terminal. Resolves to the ids of those
   * panes.
   */
  undo: () => Promise<readonly string[]>
  redo: () => Promise<readonly string[]>
  /**
   * Runs a change as one undo step. Nested calls belong to the same step. Returns the step's number, or null if nothing changed
   * or the call was nested. If a dashboard was saved before the change, pass the dashboards as they were before that: undo
   * restores these, too.
   */
  commitHistoryMutation: (change: () => void, dashboardsBefore?: SavedDashboard[]) => number | null
  /**
   * Like `commitHistoryMutation`, but the change may be asynchronous. If it is synchronous, it is done when this function
   * returns.
   */
  commitHistoryMutationAsync: (change: () => MaybePromise<unknown>) => Promise<number | null>
  /** Runs a change that creates no undo step, because it only follows navigation. */
  changeWithoutStep: (change: () => void) => void
  /** Removes tabs whose project or folder is gone. They are also removed from the history, because undo couldn't restore them. */
  removeForGood: (isGone: (tab: WorkspaceTab) => boolean, remove: () => void) => void
  /**
   * Records that a step has closed panes. If there are later steps, a plain undo no longer restores the panes, but `putBack`
   * does.
   */
  noteClosing: (step: number | null, closed?: Omit<ClosedPanes, 'at'>) => void
  /** Whether undo would bring back closed panes now. */
  canReopen: () => boolean
  /** Returns the panes that were closed last, or null if they are open again. */
  findClosed: () => ClosedPanes | null
  /** Lists the layouts of tabs that undo, redo or reopening a tab may bring back. */
  listFormerLayouts: () => (LayoutNode | null)[]
  /** Whether nothing was changed, undone or redone since this step. */
  isLastStep: (step: number) => boolean
  /** Time of the last step, as returned by `performance.now()`. */
  lastStepAt: () => number
}

function equal(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length &&
    keys.every(key => equal((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]))
  )
}

const isSamePage = (a: PaneBinding | null, b: PaneBinding | null) =>
  a?.kind === 'browser' && b?.kind === 'browser' && a.browserId === b.browserId

/**
 * Returns a layout from the history for undo. Panes that are still open keep their current view, such as the scroll position, and
 * web pages their address.
 */
function withCurrentViews(
  root: LayoutNode | null,
  find: (paneId: string) => LayoutLeaf | null,
): LayoutNode | null {
  return (
    root &&
    mapLayoutPanes(root, leaf => {
      const current = find(leaf.id)
      if (!current || current === leaf) return leaf
      const isPage = isSamePage(current.binding, leaf.binding)
      if (!isPage && !equal(current.binding, leaf.binding)) return leaf
      const { scriptId, titleOverride, envBindings, pinnedEnvId } = leaf
      const binding = isPage ? current.binding : leaf.binding
      return { ...current, binding, scriptId, titleOverride, envBindings, pinnedEnvId }
    })
  )
}

export function createLayoutHistory(
  state: AppState,
  saves: DashboardSaves,
  focus: TabFocus,
  navigation: NavigationHistory,
  runtimes: PaneRuntimeRelease,
  { isInUse }: Pick<WorkspaceSelectors, 'isInUse'>,
): LayoutHistory {
  let closed: ClosedPanes | null = null
  const undoStack = shallowRef<LayoutHistorySnapshot[]>([])
  const redoStack = shallowRef<LayoutHistorySnapshot[]>([])
  let step = 0
  let steppedAt = -Infinity
  let depth = 0
  let epoch = 0
  let restoring = false
  onAppStateReset(
    state,
    () => {
      undoStack.value = []
      redoStack.value = []
      closed = null
      depth = 0
      epoch++
      step++
    },
    { detached: true },
  )

  const closings = new WeakSet<LayoutHistorySnapshot>()
  const copies = new WeakMap<WorkspaceTab, WorkspaceTab>()
  /** Copies a tab for a snapshot. If the tab hasn't changed, the copy of the previous snapshot is used again. */
  function copyTab(tab: WorkspaceTab): WorkspaceTab {
    const current = toRaw(tab)
    const known = copies.get(current)
    if (known && equal(known, current)) return known
    const copy = { ...current }
    copies.set(current, copy)
    return copy
  }
  const capture = (): LayoutHistorySnapshot => ({
    tabs: state.tabs.map(copyTab),
    activeTabId: state.activeTabId,
    focusedPaneByTab: { ...state.focusedPaneByTab },
    fullscreenPane: state.fullscreenPane && { ...state.fullscreenPane },
    recentTabIds: [...state.recentTabIds],
    dashboards: toRaw(state.data.dashboards),
    savedShellIds: [...state.explorer.savedShellIds],
    shellLabels: { ...state.explorer.shellLabels },
  })
  /** Whether both snapshots have the same tabs and panes. Moving the focus or switching tabs alone is no undo step. */
  function isSameLayout(before: LayoutHistorySnapshot, after: LayoutHistorySnapshot): boolean {
    const { activeTabId, focusedPaneByTab, recentTabIds } = before
    return equal(before, { ...after, activeTabId, focusedPaneByTab, recentTabIds })
  }
  function push(before: LayoutHistorySnapshot): number | null {
    if (isSameLayout(before, capture())) return null
    navigation.pruneNavigationHistory()
    undoStack.value = [...undoStack.value, before]
    redoStack.value = []
    steppedAt = performance.now()
    return ++step
  }

  function within(change: () => void): void {
    depth++
    try {
      change()
    } finally {
      depth--
    }
  }

  async function restore(snapshot: LayoutHistorySnapshot): Promise<boolean> {
    const started = epoch
    if (!equal(snapshot.dashboards, toRaw(state.data.dashboards)))
      if (!(await saves.replaceSavedDashboards(() => snapshot.dashboards)) || epoch !== started) return false
    const removed = runtimes.snapshotPaneBindings()
    const find = (paneId: string) => findPaneNode(state, paneId)?.leaf ?? null
    const edits = new Map(state.tabs.map(({ id, templateEdit }) => [id, templateEdit]))
    // If a dashboard is being saved right now, the save contains the layout that is being undone.
    const unsaved = new Set(state.tabs.flatMap(({ dirty, id }) => (dirty ? id : [])))
    const tabs = snapshot.tabs.map(tab => ({
      ...tab,
      root: layoutValue(withCurrentViews(tab.root, find)),
      templateEdit: edits.has(tab.id) ? edits.get(tab.id) : tab.templateEdit,
    }))
    state.tabs = tabs
    state.activeTabId = tabs.some(({ id }) => id === snapshot.activeTabId)
      ? snapshot.activeTabId
      : tabs[0]!.id
    state.focusedPaneByTab = Object.fromEntries(
      tabs.map(({ id, root }) => [id, resolveVisiblePaneId(root, snapshot.focusedPaneByTab[id])]),
    )
    state.fullscreenPane = snapshot.fullscreenPane && { ...snapshot.fullscreenPane }
    state.recentTabIds = [...snapshot.recentTabIds]
    state.explorer.savedShellIds = [...snapshot.savedShellIds]
    state.explorer.shellLabels = { ...snapshot.shellLabels }
    closeLayoutDialogs(state)
    focus.validateFullscreenPane()
    focus.normalizeRecentTabIds()
    navigation.pruneNavigationHistory()
    const active = findWorkspaceTab(state, state.activeTabId)
    const paneId = active && getPreferredPaneId(state, active)
    if (paneId && findLeaf(active.root, paneId)) focus.requestPaneFocus(paneId)
    // Dashboards that have changed are saved again with the restored layout. So are those that were being saved.
    state.tabs.filter(({ dirty, id }) => dirty || unsaved.has(id)).forEach(saves.markDashboardDirty)
    runtimes.queuePaneDetach(removed())
    return true
  }
  /** Returns the panes that undo must not remove, because their work would continue without a pane. */
  function listPanesToKeep(target: LayoutHistorySnapshot): string[] {
    const [now, then] = [state.tabs, target.tabs].map(tabs => getPaneBindingMap(tabs.map(({ root }) => root)))
    const stays = new Set([...then!.values()].flatMap(listRuntimeKeys))
    return [...now!.values()].flatMap(runtime =>
      listRuntimeKeys(runtime).some(key => !stays.has(key) && isInUse(key)) ? runtime.paneId : [],
    )
  }
  async function travel(from: typeof undoStack, to: typeof undoStack): Promise<readonly string[]> {
    const target = from.value.at(-1)
    if (!target || restoring) return []
    const kept = listPanesToKeep(target)
    if (kept.length) return kept
    const started = epoch
    const current = capture()
    restoring = true
    try {
      if (!(await restore(target)) || epoch !== started) return []
      from.value = from.value.filter(snapshot => snapshot !== target)
      to.value = [...to.value, current]
      steppedAt = performance.now()
      step++
      return []
    } finally {
      restoring = false
    }
  }

  return {
    canUndo: computed(() => undoStack.value.length > 0),
    canRedo: computed(() => redoStack.value.length > 0),
    undo: () => travel(undoStack, redoStack),
    redo: () => travel(redoStack, undoStack),
    noteClosing(number, panes) {
      if (number === null) return
      closings.add(undoStack.value.at(-1)!)
      closed = panes ? { ...panes, at: Date.now() } : null
    },
    findClosed: () => (closed?.isGone() ? closed : null),
    listFormerLayouts() {
      const steps = [...undoStack.value, ...redoStack.value]
      const tabs = [...steps.flatMap(step => step.tabs), ...state.recentlyClosedWorkspaces]
      return [...new Set([...tabs, ...state.data.dashboards].map(({ root }) => root))]
    },
    canReopen: () => undoStack.value.length > 0 && closings.has(undoStack.value.at(-1)!),
    isLastStep: number => number === step,
    lastStepAt: () => steppedAt,
    commitHistoryMutation(change, dashboardsBefore) {
      if (depth) {
        change()
        return null
      }
      const before = capture()
      if (dashboardsBefore) before.dashboards = toRaw(dashboardsBefore)
      within(change)
      return push(before)
    },
    changeWithoutStep: within,
    removeForGood(isGone, remove) {
      within(remove)
      closed = null
      for (const snapshot of undoStack.value) snapshot.tabs = snapshot.tabs.filter(tab => !isGone(tab))
      const now = capture()
      undoStack.value = undoStack.value.filter(
        (snapshot, index, steps) => snapshot.tabs.length && !isSameLayout(snapshot, steps[index + 1] ?? now),
      )
      redoStack.value = []
      navigation.pruneNavigationHistory()
      step++
    },
    async commitHistoryMutationAsync(change) {
      if (depth) {
        await change()
        return null
      }
      const started = epoch
      const before = capture()
      depth++
      try {
        const pending = change()
        if (pending instanceof Promise) await pending
      } finally {
        if (epoch === started) depth--
      }
      return epoch === started ? push(before) : null
    },
  }
}
