/*
 * Turns a request to show a binding into one pane and answers with its address. The returned
 * function first looks for an open pane that may serve, then makes a new tab or places the binding
 * in an existing one. Lookup, placement and focus run inside one history mutation, so they belong
 * to the same step. Pane runtimes are noted before that mutation and compared after it, so that
 * whatever the change pushed out gets detached.
 */
import { normalizeActiveEnvMap } from '@shared/project-envs.ts'
import type { DropZone } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { bindLeaf, createBoundLeaf, findLeaf } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { findReusableGitPane } from '@shared/workspace/tab-answers.ts'
import { getBindingEnvId } from '@/model/workspace/pane-environments.ts'
import { findReusablePane } from '@/model/workspace/pane-reuse.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { getTab, isTransientTabId } from '@/model/workspace/tab-lookup.ts'
import { getPreferredPaneId, layoutValue, workspaceTabTitle } from '@/model/workspace/tabs.ts'
import { createWorkspaceTab } from '../app/state.ts'
import { insertBindingBeside, replaceLeaf, replaceLeafContent } from './layout-changes.ts'
import { getCurrentPaneActivation, type PaneActivation } from './pane-activation.ts'
import type { PaneOperations } from './pane-operations.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/** A place that a person chose: a pane, or a tab that has none yet. */
export interface PaneTarget {
  tabId: string
  paneId?: string
  /** Changes what the pane shows, where else a further pane would open beside it. */
  replace?: boolean
}
/** Where a new pane goes. */
export type PanePlacement =
  | { mode: 'activeTab'; fallbackZone?: DropZone }
  | { mode: 'dedicated' | 'newTab' }
  | { mode: 'paneTarget'; target: PaneTarget }

export interface OpenPaneRequest {
  binding: PaneBinding
  placement: PanePlacement
  /** Which panes that are open already may answer the request. */
  reuse?: { anyOpenPane?: boolean; dedicated?: boolean; git?: boolean }
  /** False leaves the person where they are, if a tab of its own is opened. */
  focus?: boolean
  /**
   * Overrides placement, reuse and focus. If it is left out, the current pane activation is used,
   * if there is one.
   */
  activation?: PaneActivation
  /** A custom command starts by itself unless told otherwise. */
  effects?: { autoRunCommand?: 'never' }
}
export interface OpenedPane extends PaneAddress {
  /**
   * False if an open pane answered. Filling an empty pane or replacing a pane's content counts as
   * created.
   */
  created: boolean
}
/**
 * Resolves to null only for a pane target in a transient tab; nothing has changed then.
 */
export type OpenPane = (request: OpenPaneRequest) => Promise<OpenedPane | null>

export function createOpenPane(context: WorkspaceContext, { resolveBindingLabel }: PaneOperations): OpenPane {
  const { state, commitHistoryMutation, changeLayout, focusPane } = context

  // The runtime key lookup goes first, and the dedicated lookup only runs if it finds nothing.
  // Without either flag the answer is null.
  function findOpen({ binding, reuse = {} }: OpenPaneRequest): PaneAddress | null {
    const key = reuse.anyOpenPane && getBindingRuntimeKey(binding, '')
    return (
      (key && context.getFirstOpenScriptPane(key)) ||
      (reuse.dedicated && findReusablePane(state.tabs, context.activeTab.value, binding)) ||
      null
    )
  }
  /** Lets an open pane of the same kind show the new place of the repository. */
  function reuseGitPane({ binding, reuse }: OpenPaneRequest): PaneAddress | null {
    if (!reuse?.git) return null
    const { tabs, activeTabId, focusedPaneByTab, settings, data } = state
    const reuseMode = settings.gitReuseProjectPane
    const found = findReusableGitPane(
      { tabs, activeTabId, focusedPaneByTab, binding, reuseMode },
      data.projects,
    )
    if (!found) return null
    const tab = getTab(state, found.tabId)
    changeLayout(
      tab,
      replaceLeaf(tab.root!, found.paneId, leaf => bindLeaf(leaf, binding)),
    )
    return found
  }

  // Fills or replaces the target leaf if that is allowed, and otherwise inserts a further pane
  // beside the anchor.
  function placeInTab(tabId: string, wanted: PaneBinding, placement: PanePlacement): PaneAddress {
    const tab = getTab(state, tabId)
    const binding = context.bindInTab(tab, wanted)
    const target = placement.mode === 'paneTarget' ? placement.target : null
    const leaf = target?.paneId ? findLeaf(tab.root, target.paneId) : null
    // A leaf with content is only overwritten on `replace`. Without it, or if the pane id isn't in
    // this tab, the code goes on to insert a pane.
    if (leaf && (target?.replace || !leaf.binding)) {
      const edit = leaf.binding
        ? () => replaceLeafContent(leaf, binding)
        : (empty: typeof leaf) => bindLeaf(empty, binding)
      if (!leaf.binding) context.exitFullscreenBeforeTabMutation(tabId)
      changeLayout(tab, replaceLeaf(tab.root!, leaf.id, edit))
      return { tabId, paneId: leaf.id }
    }
    context.exitFullscreenBeforeTabMutation(tabId)
    // Only `activeTab` can choose the side; a pane target always gets 'right'.
    const zone = placement.mode === 'activeTab' ? (placement.fallbackZone ?? 'right') : 'right'
    // A target without a pane id gives no anchor. It doesn't fall back to the preferred pane.
    const anchor = target ? (target.paneId ?? null) : getPreferredPaneId(state, tab)
    // An empty pane in front of the person is there to be filled.
    const fillsAnchor = !target && anchor && !findLeaf(tab.root, anchor)?.binding
    // With `fallbackZone: 'bottom'`, a preferred pane that shows something gets the new one below
    // it, while an empty one is filled through 'center'.
    const placed = insertBindingBeside(tab.root, binding, anchor, fillsAnchor ? 'center' : zone)
    changeLayout(tab, placed.root)
    return { tabId, paneId: placed.paneId }
  }
  function placeInNewTab(binding: PaneBinding): PaneAddress {
    const leaf = createBoundLeaf(binding)
    const project = context.getProjectForBinding(binding)
    const activeEnvByProject = project && normalizeActiveEnvMap({ [project.id]: getBindingEnvId(binding) })
    const tab = { ...createWorkspaceTab(), root: layoutValue(leaf), activeEnvByProject }
    // The title is worked out from the tab itself, so the root must be set by now.
    tab.name = workspaceTabTitle(state, tab, context.getScriptById)
    context.pinNewTabToActiveSpace(tab, project?.id)
    state.tabs.push(tab)
    return { tabId: tab.id, paneId: leaf.id }
  }

  return async asked => {
    const activation = asked.activation ?? getCurrentPaneActivation()
    // An activation wins over the caller: a request for `activeTab` with `anyOpenPane` becomes a
    // new tab without any reuse.
    const request: OpenPaneRequest = activation
      ? { ...asked, placement: { mode: 'newTab' }, reuse: undefined, focus: activation.focus }
      : asked
    const { placement, focus = true, effects } = request
    if (placement.mode === 'paneTarget' && isTransientTabId(placement.target.tabId)) return null

    let opened: OpenedPane | null = null
    const removed = context.watchPaneRuntimes()
    commitHistoryMutation(() => {
      const binding = resolveBindingLabel(request.binding)
      // The order matters, because `reuseGitPane` already changes the layout when it finds a pane.
      // It may only run after `findOpen` came back empty.
      const found = findOpen({ ...request, binding }) ?? reuseGitPane({ ...request, binding })
      const isNewTab = placement.mode === 'dedicated' || placement.mode === 'newTab'
      const tabId = placement.mode === 'paneTarget' ? placement.target.tabId : context.activeTab.value?.id
      const place = () =>
        isNewTab || !tabId ? placeInNewTab(binding) : placeInTab(tabId, binding, placement)
      const address = found ?? place()
      opened = { ...address, created: !found }
      // `focus: false` only holds for a reused pane or a requested new tab. A pane placed in an
      // existing tab is focused anyway.
      if (focus || !(found || isNewTab)) focusPane(address.tabId, address.paneId)
    })
    context.queuePaneDetach(removed())
    const { paneId, created } = opened!
    // Only a newly placed command is started, so showing an open one again doesn't run it twice.
    // The run isn't awaited; its failure goes to `setError`.
    if (created && request.binding.kind === 'customScript' && effects?.autoRunCommand !== 'never')
      context.sessions.runScript(paneId).catch(context.setError)
    return opened
  }
}
