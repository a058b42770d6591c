import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import {
  insertIntoLayout,
  movePaneInLayout,
  removeLayoutNode,
  splitWithEmptyLeaf,
} from '@shared/workspace/layout-edits.ts'
import {
  bindLeaf,
  createBoundLeaf,
  findLayoutNode,
  findLeaf,
  findStackOfPane,
  listByNearness,
  listLayoutPanes,
  resolveVisiblePaneId,
} from '@shared/workspace/layout-tree.ts'
import type { DropZone, LayoutNode, SplitDirection } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { getBindingTitle } from '@shared/workspace/pane-bindings.ts'
import { nextWorkspaceName } from '@shared/workspace/tab-answers.ts'
import { type MaybePromise, thenOrNow } from '@/model/app/then-or-now.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { pushClosedWorkspaces, toClosedWorkspace } from '@/model/workspace/tabs/closed-workspaces.ts'
import {
  findPaneNode,
  findTab,
  getTab,
  isPaneOverlayTabId,
  isTransientTabId,
} from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import {
  clearLeafBinding,
  putPaneBack,
  replaceLeaf,
  replaceNode,
  setStackIndex,
} from '../base/layout-changes.ts'
import { mayClosePanes } from '../../app/words-at-risk.ts'
import type { AiThreadTabs } from './ai-thread-tabs.ts'
import { workspaceDrag } from './pane-drag.ts'
import type { PaneOverlays } from './pane-overlays.ts'
import type { PanePlacer } from './pane-placement.ts'
import type { TabOperations, TabPosition } from '../tabs/tab-operations.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { noteLeftRunning, showUndoToastFor } from '../base/layout-undo-toast.ts'

interface CloseOptions {
  /** If false, no toast offers Undo, and the closed terminals are released immediately. */
  undoToast?: boolean
}

export interface PaneOperations {
  setSplitRatio: (tabId: string, splitId: string, ratio: number) => boolean
  /** Splits a pane, and adds an empty one beside it. The new pane gets the focus unless `focus` is false. */
  splitTabPane: (
    tabId: string,
    paneId: string,
    direction: SplitDirection,
    options?: { focus?: boolean },
  ) => void
  newEmptyStackTab: (tabId: string, paneId: string) => void
  setStackActiveIndex: (tabId: string, stackId: string, index: number) => void
  reorderStackTab: (tabId: string, paneId: string, stackId: string, beforePaneId: string | null) => void
  movePaneOnTab: (tabId: string, paneId: string, targetPaneId: string, zone: DropZone) => void
  movePaneToTab: (
    sourceTabId: string,
    paneId: string,
    targetTabId: string,
    options?: { targetPaneId?: string; zone?: DropZone; beforeTabId?: string },
  ) => void
  movePaneToNewTab: (tabId: string, paneId: string, position?: TabPosition) => void
  /**
   * Opens what was dropped on a pane, or on an empty tab if `paneId` is null. `envId` is the worktree of the list from which it
   * was dragged: the new pane works there.
   */
  dropScriptOnTab: (
    tabId: string,
    paneId: string | null,
    zone: DropZone,
    binding: PaneBinding,
    envId?: string,
  ) => void
  dropScriptOnWorkspaceTab: (tabId: string, binding: PaneBinding, envId?: string) => void
  openBindingInNewTab: (binding: PaneBinding, position?: TabPosition, envId?: string) => void
  /** The result is a promise for panes with web pages, because these are first asked for unsaved changes. */
  closeTabPane: (tabId: string, paneId: string, options?: CloseOptions) => MaybePromise<void>
  closeTabPanes: (tabId: string, paneIds: readonly string[]) => MaybePromise<void>
  clearPaneScript: (tabId: string, paneId: string) => MaybePromise<void>
  /** Sets the pane's title. If the default title is entered, the custom one is removed. */
  renamePane: (paneId: string, name: string) => void
}

export function createPaneOperations(
  context: WorkspaceContext,
  { newWorkspace, reorderTabs }: TabOperations,
  placer: PanePlacer,
  { dismissPaneOverlay }: Pick<PaneOverlays, 'dismissPaneOverlay'>,
  {
    leaveClosedThreads,
    reuseAiPaneForThread,
    takeOutThread,
  }: Pick<AiThreadTabs, 'leaveClosedThreads' | 'reuseAiPaneForThread' | 'takeOutThread'>,
): PaneOperations {
  const { state, changeLayout, commitHistoryMutation, focusPane } = context

  /** Changes the panes of a tab as one undo step. Full screen ends. Returns whether anything has changed. */
  function edit(tabId: string, change: (root: LayoutNode, tab: WorkspaceTab) => LayoutNode | null): boolean {
    const tab = isTransientTabId(tabId) ? undefined : findTab(state, tabId)
    if (!tab?.root) return false
    let changed = false
    commitHistoryMutation(() => {
      const next = change(tab.root!, tab)
      if (next === tab.root) return
      context.exitFullscreenBeforeTabMutation(tabId)
      changed = changeLayout(tab, next)
    })
    return changed
  }

  /**
   * Returns the visible pane of a stack, or the pane itself if it isn't in one. Call this before a move, which may dissolve the
   * stack.
   */
  const shownIn = (tabId: string, paneId: string) =>
    resolveVisiblePaneId(findLayoutNode(findTab(state, tabId)?.root ?? null, paneId))

  /** If a thread was dragged out of an AI pane, returns that pane. */
  function findOrigin(binding: PaneBinding): PaneAddress | undefined {
    const drag = workspaceDrag.value
    return drag?.kind === 'binding' && drag.binding === binding ? drag.from : undefined
  }
  /** If a thread is dropped on the header of another AI pane of the same project, it is added to the threads there. */
  function joinThreads(tabId: string, paneId: string, binding: PaneBinding): boolean {
    const from = findOrigin(binding)
    const shown = context.getPaneBinding(paneId)
    const project = context.getProjectForBinding(binding)
    const isAlike = shown?.kind === 'ai' && project && context.getProjectForBinding(shown)?.id === project.id
    if (binding.kind !== 'ai' || !from || from.paneId === paneId || !isAlike) return false
    if (findStackOfPane(getTab(state, tabId).root, paneId)) return false
    const { cwd, label, projectRootPath, provider, threadId } = binding
    drop(binding, () =>
      reuseAiPaneForThread(tabId, paneId, provider, cwd, label, { threadId: threadId!, projectRootPath }),
    )
    return true
  }
  /** Runs a drop as one undo step, and shows errors. A dragged thread is removed from the pane it came from. */
  function drop(binding: PaneBinding, place: () => MaybePromise<unknown>): void {
    const from = findOrigin(binding)
    function leave(): void {
      if (from && binding.kind === 'ai') takeOutThread(from.tabId, from.paneId, binding.threadId!)
    }
    context.commitHistoryMutationAsync(() => thenOrNow(place(), leave)).catch(context.setError)
  }
  function setStackActiveIndex(tabId: string, stackId: string, index: number): void {
    const tab = getTab(state, tabId)
    if (!tab.root) return
    const next = setStackIndex(tab.root, stackId, index)
    const stack = findLayoutNode(next, stackId)
    if (next === tab.root || stack?.kind !== 'stack') return
    commitHistoryMutation(() => focusPane(tabId, stack.panes[stack.activeIndex]!.id))
  }

  function movePaneToTab(
    sourceTabId: string,
    paneId: string,
    targetTabId: string,
    { targetPaneId, zone = 'right', beforeTabId }: Parameters<PaneOperations['movePaneToTab']>[3] = {},
  ): void {
    if (sourceTabId === targetTabId || [sourceTabId, targetTabId].some(isTransientTabId)) return
    const source = getTab(state, sourceTabId)
    const target = getTab(state, targetTabId)
    const moving = findLayoutNode(source.root, paneId)
    if (!moving || moving.kind === 'split') return
    const shown = resolveVisiblePaneId(moving)!
    commitHistoryMutation(() => {
      context.exitFullscreenBeforeTabMutation(sourceTabId)
      context.exitFullscreenBeforeTabMutation(targetTabId)
      changeLayout(source, removeLayoutNode(source.root, paneId))
      const anchor = targetPaneId ?? getPreferredPaneId(state, target)
      changeLayout(target, insertIntoLayout(target.root, anchor, zone, moving, beforeTabId))
      state.focusedPaneByTab[sourceTabId] = getPreferredPaneId(state, source)
      focusPane(targetTabId, shown)
      // The move may have left the source tab empty. It is then closed, unless it is a dashboard.
      if (source.root || source.kind === 'dashboard') return
      const index = state.tabs.findIndex(({ id }) => id === sourceTabId)
      state.tabs.splice(index, 1)
      delete state.focusedPaneByTab[sourceTabId]
      context.syncActiveTabAfterRemoval(sourceTabId, index)
    })
  }

  function putBack(tabId: string, former: LayoutNode, paneIds: readonly string[]): void {
    commitHistoryMutation(() => {
      for (const paneId of paneIds) {
        const pane = findLeaf(former, paneId)!
        const current = findPaneNode(state, paneId)
        const shown = current?.leaf.binding
        const key = getBindingRuntimeKey(pane.binding, paneId)
        if (current && getBindingRuntimeKey(current.leaf.binding, paneId) === key) continue
        const tab = current?.tab ?? findTab(state, tabId) ?? getTab(state, newWorkspace().tabId)
        context.exitFullscreenBeforeTabMutation(tab.id)
        // If the pane shows something else by now, its former content is added beside it.
        const back = shown ? createBoundLeaf(pane.binding) : pane
        const root = shown
          ? insertIntoLayout(tab.root, paneId, 'header', back)
          : putPaneBack(tab.root, former, back)
        changeLayout(tab, root)
        focusPane(tab.id, back.id)
      }
    })
  }
  function takeAwayNow(
    tabId: string,
    paneIds: readonly string[],
    change: (root: LayoutNode) => LayoutNode | null,
    { undoToast = true }: CloseOptions,
    title: string,
  ): void {
    const removed = context.snapshotPaneBindings()
    const tab = isTransientTabId(tabId) ? undefined : findTab(state, tabId)
    if (!tab?.root) return
    const former = tab.root
    const names = new Map(paneIds.map(paneId => [paneId, `“${context.getPaneTitle(paneId)}”`]))
    const step = commitHistoryMutation(() => {
      const focused = state.focusedPaneByTab[tabId]
      const next = change(tab.root!)
      if (next === tab.root) return
      // Full screen only ends if a pane is removed, not if it is just cleared.
      if (listLayoutPanes(next).length < listLayoutPanes(tab.root).length)
        context.exitFullscreenBeforeTabMutation(tabId)
      const titles = [
        context.getTabLabel(tabId),
        ...listLayoutPanes(former).map(({ binding }) => binding && 'label' in binding && binding.label),
      ]
      // The tab loses its last pane. It is recorded with its panes now, so that it can still be reopened after the empty tab is
      // closed.
      if (
        !next &&
        undoToast &&
        tab.kind === 'workspace' &&
        listLayoutPanes(former).some(({ binding }) => binding)
      ) {
        const closed = toClosedWorkspace(tab, context.getTabLabel(tabId) ?? tab.name)
        state.recentlyClosedWorkspaces = pushClosedWorkspaces(state.recentlyClosedWorkspaces, [closed])
      }
      changeLayout(tab, next)
      // If the tab was named after its panes, it gets a new name once it is empty.
      if (!tab.root && tab.kind === 'workspace' && titles.includes(tab.name))
        tab.name = nextWorkspaceName(state.tabs, tabId)
      if (!focused || !findLeaf(tab.root, focused)) {
        const near = listByNearness(former, focused ?? '').find(({ id }) => findLeaf(tab.root, id))
        const paneId = resolveVisiblePaneId(tab.root, near?.id)
        if (paneId && tabId === state.activeTabId) focusPane(tabId, paneId, { skipNavigationHistory: true })
        else state.focusedPaneByTab[tabId] = paneId
      }
      leaveClosedThreads(
        tabId,
        paneIds.map(paneId => findLeaf(former, paneId)?.binding ?? null),
      )
    })
    const back = () => putBack(tabId, former, paneIds)
    context.noteClosing(step, {
      // If the whole tab was closed since, reopening restores the tab first, and not these panes.
      isGone: () => !!findTab(state, tabId) && paneIds.some(paneId => !findPaneNode(state, paneId)),
      putBack: back,
    })
    const gone = removed()
    noteLeftRunning(context, gone, names)
    showUndoToastFor(context, {
      title,
      description: [...names.values()],
      step: undoToast ? step : null,
      panes: paneIds,
      gone,
      putBack: back,
    })
  }
  /** Closes or clears panes. Web pages in them are first asked for unsaved changes. */
  function takeAway(...args: Parameters<typeof takeAwayNow>): MaybePromise<void> {
    const [tabId, paneIds] = args
    const panes = listLayoutPanes(findTab(state, tabId)?.root ?? null)
    return thenOrNow(mayClosePanes(panes.filter(({ id }) => paneIds.includes(id))), may => {
      if (may) takeAwayNow(...args)
    })
  }
  function closeTabPanes(
    tabId: string,
    paneIds: readonly string[],
    options: CloseOptions = {},
  ): MaybePromise<void> {
    if (isPaneOverlayTabId(tabId)) return dismissPaneOverlay(tabId)
    const close = (root: LayoutNode) =>
      paneIds.reduce<LayoutNode | null>((rest, paneId) => removeLayoutNode(rest, paneId), root)
    const title = paneIds.length > 1 ? 'Panes closed' : 'Pane closed'
    return takeAway(tabId, paneIds, close, options, title)
  }

  return {
    setStackActiveIndex,
    movePaneToTab,
    closeTabPanes,
    setSplitRatio: (tabId, splitId, ratio) =>
      edit(tabId, root => {
        const split = findLayoutNode(root, splitId)
        const isValid = ratio > 0 && ratio < 1 && split?.kind === 'split' && split.ratio !== ratio
        return isValid ? replaceNode(root, splitId, { ...split, ratio }) : root
      }),
    splitTabPane(tabId, paneId, direction, { focus = true } = {}) {
      const before = listLayoutPanes(findTab(state, tabId)?.root ?? null)
      if (!edit(tabId, root => splitWithEmptyLeaf(root, paneId, direction)) || !focus) return
      const empty = listLayoutPanes(getTab(state, tabId).root).find(
        ({ id }) => !before.some(pane => pane.id === id),
      )
      if (empty) focusPane(tabId, empty.id, { skipNavigationHistory: true })
    },
    newEmptyStackTab(tabId, paneId) {
      const empty = createBoundLeaf()
      const isAdded = edit(tabId, root => {
        if (!findLeaf(root, paneId)) return root
        return insertIntoLayout(root, paneId, 'header', empty)
      })
      if (isAdded) focusPane(tabId, empty.id, { skipNavigationHistory: true })
    },
    reorderStackTab(tabId, paneId, stackId, beforePaneId) {
      const shown = shownIn(tabId, paneId)
      edit(tabId, root => movePaneInLayout(root, paneId, stackId, 'header', beforePaneId ?? undefined))
      if (shown && state.focusedPaneByTab[tabId] !== shown) focusPane(tabId, shown)
    },
    movePaneOnTab(tabId, paneId, targetPaneId, zone) {
      commitHistoryMutation(() => {
        const shown = shownIn(tabId, paneId)
        const isMoved = edit(tabId, root => movePaneInLayout(root, paneId, targetPaneId, zone))
        if (isMoved && shown) focusPane(tabId, shown)
      })
    },
    movePaneToNewTab(tabId, paneId, position) {
      const tab = isTransientTabId(tabId) ? undefined : findTab(state, tabId)
      if (!tab || !findLayoutNode(tab.root, paneId)) return
      if (tab.kind === 'workspace' && listLayoutPanes(tab.root).length === 1) {
        const last = state.tabs.at(-1)!.id
        reorderTabs(tabId, position?.targetTabId ?? last, position?.placement ?? 'after')
        return context.activateTab(tabId)
      }
      const { activeEnvByProject } = tab
      commitHistoryMutation(() => {
        const created = getTab(state, newWorkspace(position).tabId)
        created.activeEnvByProject = activeEnvByProject && { ...activeEnvByProject }
        movePaneToTab(tabId, paneId, created.id)
      })
    },
    dropScriptOnTab(tabId, paneId, zone, binding, envId) {
      if (isTransientTabId(tabId)) return
      if (zone !== 'header' || !paneId || !joinThreads(tabId, paneId, binding))
        drop(binding, () => placer.dropBinding(getTab(state, tabId), paneId, zone, binding, envId))
    },
    dropScriptOnWorkspaceTab(tabId, binding, envId) {
      drop(binding, () => placer.dropBinding(getTab(state, tabId), null, 'right', binding, envId))
    },
    openBindingInNewTab(binding, position, envId) {
      drop(binding, () =>
        placer.dropBinding(getTab(state, newWorkspace(position).tabId), null, 'right', binding, envId),
      )
    },
    closeTabPane: (tabId, paneId, options) => closeTabPanes(tabId, [paneId], options),
    clearPaneScript: (tabId, paneId) =>
      takeAway(tabId, [paneId], root => replaceLeaf(root, paneId, clearLeafBinding), {}, 'Pane cleared'),
    renamePane(paneId, text) {
      const found = findPaneNode(state, paneId)
      const name = text.trim()
      if (!found || !name || name === context.getPaneTitle(paneId)) return
      const { tab, leaf } = found
      const { binding } = leaf
      const usual = getBindingTitle(binding, context.getScriptById)
      const named =
        binding?.kind === 'customScript'
          ? { ...bindLeaf(leaf, { ...binding, name }), titleOverride: null }
          : { ...leaf, titleOverride: name === usual ? null : name }
      commitHistoryMutation(() =>
        changeLayout(
          tab,
          replaceLeaf(tab.root!, paneId, () => named),
        ),
      )
    },
  }
}
