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

/** Trees are values, so a snapshot shares them with the state and with other snapshots. */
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
   * Nothing that is at work leaves the page by such a step, as nobody would see that it goes on, and no terminal that was
   * used, as it would come back as a new one: the step isn't taken then, and the answer names the panes that hold it back.
   */
  undo: () => Promise<readonly string[]>
  redo: () => Promise<readonly string[]>
  /**
   * Runs a change as one step that can be undone; changes within it belong to it. Gives the number of the step, or null
   * when nothing changed or it is part of another. What follows a change of the saved dashboards, which had to be waited for,
   * names them as they were before: so the wait is no part of the step, and what is done meanwhile has steps of its own.
   */
  commitHistoryMutation: (change: () => void, dashboardsBefore?: SavedDashboard[]) => number | null
  /** The same for a change that may have to wait; one that needn't is done when the call returns. */
  commitHistoryMutationAsync: (change: () => MaybePromise<unknown>) => Promise<number | null>
  /** For what only follows where somebody goes: nobody wants to take that back by itself. */
  changeWithoutStep: (change: () => void) => void
  /** For tabs whose project or folder has gone: no step brings them back. */
  removeForGood: (isGone: (tab: WorkspaceTab) => boolean, remove: () => void) => void
  /** Notes that the last step closed something within a tab, if it was one, and how that comes back once there are later steps. */
  noteClosing: (step: number | null, closed?: Omit<ClosedPanes, 'at'>) => void
  /** Whether the next step back brings back what was closed so. */
  canReopen: () => boolean
  /** What was closed so last, if it isn't back. */
  findClosed: () => ClosedPanes | null
  /** Whether the step is still the last thing that happened. */
  isLastStep: (step: number) => boolean
  /** When that was. */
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

/** What a pane shows and how it is named is undone; how far someone got in reading it isn't. */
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
  /** Snapshots share the copy of a tab for as long as nothing in it changes. */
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
  /** To where somebody was lead other keys: nobody wants to see as a step that they only went on. */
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
    // Saves under way write what the step takes back.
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
    // A dashboard that comes back changed is saved as it is now.
    state.tabs.filter(({ dirty, id }) => dirty || unsaved.has(id)).forEach(saves.markDashboardDirty)
    runtimes.queuePaneDetach(removed())
    return true
  }
  /** The panes whose work would be in none. */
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
