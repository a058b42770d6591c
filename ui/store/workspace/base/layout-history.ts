import type { SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf, mapLayoutPanes, resolveVisiblePaneId } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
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

/** Layout trees are immutable, so snapshots share them with the state. */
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
   * Refused, with the ids of the panes in the way, if the step would remove a pane that is at work or a used terminal: work would
   * go on unseen, and redo would bring back an empty terminal.
   */
  undo: () => Promise<readonly string[]>
  redo: () => Promise<readonly string[]>
  /**
   * Runs a change as one undo step; nested calls join it. Returns the step's number, or null if nothing changed or the call was
   * nested. `dashboardsBefore` is for a change that follows an awaited write of dashboards: undo restores these too, and the wait
   * isn't part of the step.
   */
  commitHistoryMutation: (change: () => void, dashboardsBefore?: SavedDashboard[]) => number | null
  /** Like `commitHistoryMutation`, for a change that may be asynchronous. A synchronous one is done when the call returns. */
  commitHistoryMutationAsync: (change: () => MaybePromise<unknown>) => Promise<number | null>
  /** For changes that only follow navigation: they create no undo step. */
  changeWithoutStep: (change: () => void) => void
  /** Removes tabs whose project or folder is gone, also from all snapshots: undo can't restore them. */
  removeForGood: (isGone: (tab: WorkspaceTab) => boolean, remove: () => void) => void
  /** Marks the step as one that closed panes. `putBack` restores them once there are later steps, when undo no longer would. */
  noteClosing: (step: number | null, closed?: Omit<ClosedPanes, 'at'>) => void
  /** Whether the next undo restores closed panes. */
  canReopen: () => boolean
  /** The panes closed last, unless they are open again. */
  findClosed: () => ClosedPanes | null
  /** Whether nothing was changed, undone or redone since this step. */
  isLastStep: (step: number) => boolean
  /** `performance.now()` of the last step. */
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

/** Undo restores what a pane shows and its title, but keeps its current view, such as the scroll position. */
function withCurrentViews(
  root: LayoutNode | null,
  find: (paneId: string) => LayoutLeaf | null,
): LayoutNode | null {
  return (
    root &&
    mapLayoutPanes(root, leaf => {
      const current = find(leaf.id)
      if (!current || current === leaf || !equal(current.binding, leaf.binding)) return leaf
      const { binding, scriptId, titleOverride, envBindings, pinnedEnvId } = leaf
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
  /** Snapshots share the copy of an unchanged tab. */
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
  /** Moving the focus or switching tabs alone is no undo step. */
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
    // A save under way would write the layout that is being undone.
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
    // Dashboards that changed, or whose save was under way, are saved again as restored.
    state.tabs.filter(({ dirty, id }) => dirty || unsaved.has(id)).forEach(saves.markDashboardDirty)
    runtimes.queuePaneDetach(removed())
    return true
  }
  /** The panes whose work would continue without a pane after the restore. */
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
