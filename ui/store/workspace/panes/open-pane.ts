import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { findReusableGitPane } from '@shared/workspace/tab-answers.ts'
import { isSessionUnused } from '@/model/ai/page-session.ts'
import { type MaybePromise, thenOrNow } from '@/model/app/then-or-now.ts'
import { type AiBinding, findReusableAiPane } from '@/model/workspace/panes/ai-panes.ts'
import { findDedicatedPane } from '@/model/workspace/panes/pane-lookups.ts'
import { commitMessageOf } from '@/model/git/state.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { hasAnyTemplateDefault } from '@/model/workspace/stored-data.ts'
import { findPaneNode, findTab, getTab, isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import { mayClosePanes } from '../../app/words-at-risk.ts'
import type { AiThreadTabs } from './ai-thread-tabs.ts'
import { getCurrentPaneActivation } from './pane-activation.ts'
import { hooksOf, type PaneKindTable } from './pane-kind-hooks.ts'
import type {
  OpenedPane,
  OpenPane,
  OpenPaneRequest,
  OpenPaneVia,
  PanePlacement,
} from './open-pane-request.ts'
import type { OverlayPlacer, OverlayRequest } from './pane-overlays.ts'
import type { PanePlacer } from './pane-placement.ts'
import { noteLeftRunning, showUndoToastFor } from '../base/layout-undo-toast.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

/** If the pane is opened by a middle click or a similar gesture, it always opens in a new tab, whatever the request says. */
function withInheritedActivation(request: OpenPaneRequest): OpenPaneRequest {
  const activation = request.activation ?? getCurrentPaneActivation()
  return activation
    ? { ...request, activation, placement: { mode: 'newTab' }, reuse: undefined, focus: activation.focus }
    : request
}

const AUTOMATIC_NAME = /^Workspace(?: \d+)?$/

export function createOpenPaneResolver(
  context: WorkspaceContext,
  placer: PanePlacer,
  kinds: PaneKindTable,
  overlays: OverlayPlacer,
  threads: Pick<AiThreadTabs, 'addAiThreadTab' | 'reuseAiPaneForThread'>,
): OpenPane {
  const { state } = context

  /** Finds an open AI pane of the same project, in any of its worktrees. */
  function findAiPaneForReuse(binding: AiBinding, projectCwd: string): PaneAddress | null {
    const project = context.getProjectForBinding({ ...binding, cwd: projectCwd })
    const isSameProject = (shown: AiBinding) =>
      project ? context.getProjectForBinding(shown)?.id === project.id : shown.cwd === projectCwd
    return findReusableAiPane(state, isSameProject, ({ cwd }) => cwd === binding.cwd)
  }
  /**
   * Returns the active pane if it is empty. A new thread opens there before it joins others, because the user has probably just
   * created that pane for it.
   */
  function findEmptyPane({ binding, callerThreadId, reuse }: OpenPaneRequest): PaneAddress | null {
    const tab = context.activeTab.value
    const isNewThread = binding.kind === 'ai' && reuse?.ai && callerThreadId === undefined
    const paneId = isNewThread && tab && !isTransientTabId(tab.id) ? getPreferredPaneId(state, tab) : null
    const leaf = paneId ? findLeaf(tab!.root, paneId) : null
    return leaf && !leaf.binding ? { tabId: tab!.id, paneId: leaf.id } : null
  }
  /** Opens the thread in an AI pane of its project, if there is one and the settings allow it. */
  function joinAiPane({ aiProjectCwd, binding, reuse, ...request }: OpenPaneRequest): OpenedPane | null {
    const isWanted = reuse?.ai && state.settings.aiReuseProjectPane !== 'never'
    if (!isWanted || binding.kind !== 'ai' || binding.target === 'newWorktree') return null
    const { callerThreadId: threadId } = request
    const { cwd, label, projectRootPath, provider, target } = binding
    const found = findAiPaneForReuse(binding, aiProjectCwd ?? projectRootPath ?? cwd)
    if (!found) return null
    const { paneId, tabId } = found
    const shown = context.getPaneBinding(paneId) as AiBinding
    const isThere = shown.cwd === cwd
    const session = state.aiSessions[getBindingRuntimeKey(shown, paneId) ?? '']
    if (threadId !== undefined)
      threads.reuseAiPaneForThread(tabId, paneId, provider, cwd, label, { threadId, projectRootPath })
    else if (isThere && isSessionUnused(session)) {
      context.focusPane(tabId, paneId)
      context.requestPaneFocus(paneId)
    } else threads.addAiThreadTab(tabId, paneId, isThere ? undefined : { cwd, projectRootPath, target })
    return { ...found, created: false, via: 'aiReuse' }
  }

  /** Returns the tab that gets the new pane. Null if a new tab is needed. */
  function targetTab(placement: PanePlacement): WorkspaceTab | null {
    if (placement.mode === 'paneTarget') return getTab(state, placement.target.tabId)
    return placement.mode === 'activeTab' ? context.activeTab.value : null
  }
  function findReusablePane(
    binding: PaneBinding,
    { reuse = {} }: OpenPaneRequest,
  ): (PaneAddress & { via: OpenPaneVia }) | null {
    const hooks = hooksOf(kinds, binding)
    if (reuse.anyOpenPane) {
      const key = hooks.reuseRuntimeKey?.(binding)
      const found = key
        ? context.getFirstOpenScriptPane(key)
        : (hooks.findOpenPane?.(binding, state.tabs) ?? null)
      if (found) return { ...found, via: 'anyOpenPane' }
    }
    if (reuse.dedicated && hooks.isDedicatedTo) {
      const shows = (shown: PaneBinding) => hooks.isDedicatedTo!(shown, binding)
      // The pane may also be in a tab with others. Git panes are an exception, because they have their own setting.
      const alsoBeside = !hooks.reuseFamily || hasAnyTemplateDefault(state.data)
      const found = findDedicatedPane(state.tabs, context.activeTab.value, shows, alsoBeside)
      if (found) return { ...found, via: 'dedicated' }
    }
    if (reuse.git && hooks.reuseFamily === 'git') {
      const { tabs, activeTabId, focusedPaneByTab, settings, data } = state
      const reuseMode = settings.gitReuseProjectPane
      const isInHand = (shown: PaneBinding) =>
        shown.kind === 'gitCommit' &&
        !!commitMessageOf(state.git, shown, context.getProjectById(shown.projectId)?.path)
      const found = findReusableGitPane(
        { tabs, activeTabId, focusedPaneByTab, binding, reuseMode, isInHand },
        data.projects,
      )
      if (found) return { ...found, via: 'gitReuse' }
    }
    return null
  }
  /** If the active tab is empty and has no name, the new tab replaces it, because it would remain unused. */
  function replaceEmptyTab(opened: WorkspaceTab): void {
    const front = context.activeTab.value
    const isWaiting =
      front?.kind === 'workspace' && !front.root && !front.templateEdit && AUTOMATIC_NAME.test(front.name)
    // The new tab belongs to another project, whose tabs will be listed. The empty tab stays for the current one.
    if (!isWaiting || !context.isTabVisible(opened.id)) return
    const others = state.tabs.filter(({ id }) => id !== opened.id)
    state.tabs = others.map(tab => (tab.id === front.id ? opened : tab))
  }
  /**
   * The pane that was opened last in the background. The next one opens beside it, so that the active pane isn't made smaller
   * again.
   */
  let besidePaneId = ''
  function placeOnTab(
    tab: WorkspaceTab,
    binding: PaneBinding,
    placement: PanePlacement,
    focus: boolean,
  ): MaybePromise<string | null> {
    if (placement.mode === 'paneTarget') {
      const { paneId, replace } = placement.target
      if (!paneId) return placer.placeBindingOnTab(tab, binding, null, 'right')
      return placer.assignBindingToPane(tab.id, paneId, binding, replace)
    }
    const anchor = getPreferredPaneId(state, tab)
    // If the active pane is empty, the new one opens there.
    if (anchor && !findLeaf(tab.root, anchor)?.binding)
      return placer.assignBindingToPane(tab.id, anchor, binding)
    if (placement.mode !== 'activeTab' || placement.defaultTemplateGate === false)
      return placer.placeBindingRaw(tab, binding)
    const beside = !focus && findLeaf(tab.root, besidePaneId) ? besidePaneId : anchor
    return placer.placeBindingOnTab(tab, binding, beside, placement.fallbackZone ?? 'right')
  }

  function findOrPlace(
    request: OpenPaneRequest,
    overlay: OverlayRequest | null,
  ): MaybePromise<OpenedPane | null> {
    const { placement, rememberShell, focus = true } = request
    const tab = targetTab(placement)
    const named = context.resolveBindingLabel(request.binding)
    // In this tab, the requested pane may belong in a worktree. Open panes are searched for the one that works there.
    const anchor =
      placement.mode === 'paneTarget' ? placement.target.paneId : tab && getPreferredPaneId(state, tab)
    const binding = tab ? context.bindInTab(context.tabSeenFrom(tab, anchor ?? null), named) : named
    const hooks = hooksOf(kinds, binding)
    const remember = (when: string) => {
      if (rememberShell?.when === when) context.rememberShellBinding(rememberShell.binding)
    }
    const { activeTabId, paneFocusRequest } = state
    const before = focus ? null : context.activePaneId.value
    const finish = (
      address: PaneAddress,
      via: OpenPaneVia,
      created = via === 'created' || via === 'placed',
    ): OpenedPane => {
      const opening = { address, binding, request, via }
      if (created) hooks.onPanePlaced?.(opening)
      // If the pane is new, or a git pane was reused, it has the focus already.
      if (focus && via !== 'placed' && via !== 'gitReuse') context.focusPane(address.tabId, address.paneId)
      // A reused pane may be active, while the keyboard focus is elsewhere.
      if (focus && !created) context.requestPaneFocus(address.paneId)
      // With `focus: false`, the pane that had the focus before gets it back.
      const isLeft = via === 'placed' && before !== null && before !== address.paneId
      if (isLeft && activeTabId === address.tabId && findLeaf(getTab(state, activeTabId).root, before)) {
        context.focusPane(activeTabId, before, { keepKeyboard: true, skipNavigationHistory: true })
        state.paneFocusRequest = paneFocusRequest
        besidePaneId = address.paneId
      }
      hooks.afterOpen?.(opening)
      return { ...address, created, via }
    }

    remember('always')
    const found = findReusablePane(binding, request)
    const { findFree = (at: PaneAddress) => at } = request.reuse ?? {}
    const address = found && findFree({ tabId: found.tabId, paneId: found.paneId })
    if (found && address) {
      const { via } = found
      if (via === 'dedicated' && request.retargetOnHit)
        hooks.retargetOnDedupeHit?.({ address, binding, request, via })
      if (focus) overlays.uncoverPane(address.paneId)
      if (via === 'gitReuse') placer.reuseGitPane(address.tabId, address.paneId, binding)
      return finish(address, via)
    }
    const laid = overlay && overlays.placePaneOverlay({ ...overlay, binding })
    if (laid) return finish({ tabId: laid.tabId, paneId: laid.paneId }, 'paneOverlay', laid.created)
    if (placement.mode === 'paneOverlay') return null
    remember('onCreate')
    if (tab)
      return thenOrNow(placeOnTab(tab, named, placement, focus), paneId =>
        paneId === null ? null : finish({ tabId: tab.id, paneId }, 'placed'),
      )
    return thenOrNow(placer.createWorkspaceForBinding(binding), ({ workspace, paneId }) => {
      if (focus && placement.mode === 'dedicated') replaceEmptyTab(workspace)
      return finish({ tabId: workspace.id, paneId }, 'created')
    })
  }

  /** Shows the former content of a replaced pane again, in a pane of its own. */
  function putBeside(tabId: string, former: PaneBinding): void {
    const tab = findTab(state, tabId) ?? context.activeTab.value
    if (tab) context.commitHistoryMutation(() => placer.placeBindingRaw(tab, former))
  }

  /**
   * A pane that is still being opened, for example while a question about its template is open. A second click waits for it,
   * instead of opening another pane.
   */
  let waiting: Promise<unknown> | null = null

  return async asked => {
    const inherited = withInheritedActivation(asked)
    while (waiting) await waiting
    const empty = findEmptyPane(inherited)
    const request: OpenPaneRequest = empty
      ? { ...inherited, placement: { mode: 'paneTarget' as const, target: empty }, reuse: undefined }
      : inherited
    const { binding, placement, rememberShell, effects } = request
    if (placement.mode === 'paneTarget' && isTransientTabId(placement.target.tabId)) return null
    const overlay = overlays.resolveOverlayRequest(request)
    if (rememberShell?.when === 'beforeCommit') context.rememberShellBinding(rememberShell.binding)
    const joined = joinAiPane(request)
    if (joined) return joined
    const replaced = placement.mode === 'paneTarget' && placement.target.replace && placement.target.paneId
    const leaf = replaced ? findPaneNode(state, replaced)?.leaf : null
    // This question must come before the layout changes. While it is open, a replaced web page would be in no pane and not yet in
    // the history, so it would be closed, and what was typed there would be lost.
    if (leaf && !(await mayClosePanes([leaf]))) return null
    const former = leaf?.binding
    const names = new Map(leaf ? [[leaf.id, `“${context.getPaneTitle(leaf.id)}”`]] : [])
    let opened = null as OpenedPane | null
    const removed = context.snapshotPaneBindings()
    const step = await context.commitHistoryMutationAsync(() => {
      const placed = findOrPlace(request, overlay)
      if (placed instanceof Promise) {
        const end = () => (waiting = null)
        waiting = placed.then(end, end)
      }
      return thenOrNow(placed, pane => {
        opened = pane
      })
    })
    const gone = removed()
    if (former && opened) {
      noteLeftRunning(context, gone, names)
      showUndoToastFor(context, {
        title: 'Pane replaced',
        description: [...names.values()],
        step,
        gone,
        putBack: () => putBeside(opened!.tabId, former),
      })
    } else context.queuePaneDetach(gone)
    if (opened?.created && effects?.autoRunCommand !== 'never')
      hooksOf(kinds, binding).afterCreateCommitted?.({ address: opened, binding, request, via: opened.via })
    return opened
  }
}
