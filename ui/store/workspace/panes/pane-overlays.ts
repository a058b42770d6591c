import { toErrorMessage } from '@shared/errors.ts'
import { createBoundLeaf, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { markRaw, nextTick, watch } from 'vue'
import {
  frontPaneOver,
  isPaneInForeground,
  listOverlayReturnChain,
  overlaysOf,
} from '@/model/workspace/panes/pane-foreground.ts'
import type { OverlayType, PaneAddress, PaneOverlay } from '@/model/workspace/state.ts'
import {
  allTabs,
  findPaneAddress,
  findTab,
  paneOverlayTabId,
  topGlance,
} from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId, layoutValue } from '@/model/workspace/tabs/tabs.ts'
import { createWorkspaceTab } from '../../app/state.ts'
import type { DetachedPanes } from './detached-panes.ts'
import { type OpenHost, useOpenHandlerRegistry } from '../routing/open-handler-registry.ts'
import type { OpenedPane, OpenPaneRequest, OverlayPlacement } from './open-pane-request.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { sameList } from '@/model/app/lists.ts'

export interface OpenHostCandidate {
  host: OpenHost
  overlayType: OverlayType
}
export type OverlayRequest = OpenPaneRequest & { placement: OverlayPlacement }

export interface PaneOverlays {
  /** Lists the open panes above which the requested pane can be shown. The focused pane and those below it come first. */
  listOpenHostCandidates: (request: OpenPaneRequest) => OpenHostCandidate[]
  /** Closes a pane that is shown above another one, and all panes above it. With `only`, the panes above it stay open. */
  dismissPaneOverlay: (tabId: string, only?: boolean) => void
  /** Moves a pane that is shown above another one into a new tab. Returns null, and shows an error, if that fails. */
  expandPaneOverlay: (tabId: string) => PaneAddress | null
  dismissAllPaneOverlays: () => void
  findPaneAddress: (paneId: string) => PaneAddress | null
}
export interface OverlayPlacer {
  /** Adds the pane above which the request is shown. Null if the requested pane doesn't belong above another one. */
  resolveOverlayRequest: (request: OpenPaneRequest) => OverlayRequest | null
  /** Shows the requested pane above another one. Returns null if that one is closed or covered. */
  placePaneOverlay: (request: OverlayRequest) => OpenedPane | null
  uncoverPane: (paneId: string) => void
}

export function createPaneOverlays(
  context: WorkspaceContext,
  { adoptDetachedPane, releaseDetachedPane }: DetachedPanes,
): PaneOverlays & OverlayPlacer {
  const { state } = context
  const find = (tabId: string) => state.paneOverlays.find(({ tab }) => tab.id === tabId)
  const leafOf = ({ tab }: PaneOverlay) => (tab.root?.kind === 'terminal' ? tab.root : null)

  function focus({ tabId, paneId }: PaneAddress): void {
    context.focusPane(tabId, paneId)
    context.requestPaneFocus(paneId)
  }
  function remove(overlay: PaneOverlay): void {
    for (const { id } of listLayoutPanes(overlay.tab.root)) uncoverPane(id)
    const index = state.paneOverlays.indexOf(overlay)
    if (index < 0) return
    state.paneOverlays.splice(index, 1)
    releaseDetachedPane(overlay.tab.root!)
    if (state.focusedTransientTabId === overlay.tab.id) state.focusedTransientTabId = null
  }
  const uncoverPane = (paneId: string) => overlaysOf(state, paneId).toReversed().forEach(remove)
  const above = (overlay: PaneOverlay) => {
    const stack = overlaysOf(state, overlay.hostPaneId)
    return stack.slice(stack.indexOf(overlay) + 1).toReversed()
  }
  function returnToPaneOverlay(tabId: string): void {
    const overlay = find(tabId)
    const leaf = overlay && leafOf(overlay)
    if (!leaf) return
    above(overlay).forEach(remove)
    focus({ tabId, paneId: leaf.id })
  }

  function listOpenHostCandidates(request: OpenPaneRequest): OpenHostCandidate[] {
    const front = state.focusedTransientTabId && findTab(state, state.focusedTransientTabId)
    const tab = front || context.activeTab.value
    const focused = tab && getPreferredPaneId(state, tab)
    const source = request.source ?? (focused ? { tabId: tab.id, paneId: focused } : undefined)
    const chain = source ? listOverlayReturnChain(state, source) : []
    const glance = topGlance(state)
    const placeOf = ({ paneId }: PaneAddress) => {
      const index = chain.findIndex(address => address.paneId === paneId)
      return index < 0 ? chain.length : index
    }
    return useOpenHandlerRegistry()
      .openHostCandidates(
        { ...request, source },
        {
          activeTabId: state.activeTabId,
          focusedPaneId: source?.paneId ?? null,
          envOf: context.getPaneEnvLocation,
        },
      )
      .filter(
        ({ host }) =>
          isPaneInForeground(state, host) &&
          (!glance || listOverlayReturnChain(state, host).some(({ tabId }) => tabId === glance.tab.id)),
      )
      .toSorted((a, b) => placeOf(a.host) - placeOf(b.host))
  }

  // When panes are moved or closed, each pane above another one must follow it, or be closed with it.
  watch(
    () =>
      state.paneOverlays.length
        ? allTabs(state).flatMap(({ id, root }) => listLayoutPanes(root).map(pane => `${id} ${pane.id}`))
        : [],
    (now, before) => {
      if (sameList(now, before)) return
      for (const overlay of state.paneOverlays.toReversed()) {
        const host = findPaneAddress(state, overlay.hostPaneId)
        if (host) overlay.returnTo = host
        else remove(overlay)
      }
    },
  )

  return {
    listOpenHostCandidates,
    uncoverPane,
    findPaneAddress: paneId => findPaneAddress(state, paneId),
    resolveOverlayRequest(request) {
      const { placement, focus: takesFocus = true } = request
      const isOverlay = placement.mode === 'paneOverlay'
      if (!isOverlay && ((placement.mode !== 'dedicated' && placement.mode !== 'activeTab') || !takesFocus))
        return null
      const candidates = listOpenHostCandidates(request)
      if (isOverlay)
        return candidates.some(({ host }) => host.paneId === placement.host.paneId)
          ? { ...request, placement }
          : null
      const [best] = candidates
      return best ? { ...request, placement: { mode: 'paneOverlay', ...best } } : null
    },
    placePaneOverlay({ binding, placement: { host, overlayType } }) {
      const returnTo = findPaneAddress(state, host.paneId)
      if (!returnTo || !isPaneInForeground(state, returnTo)) return null
      const key = getBindingRuntimeKey(binding, '')
      const shown = overlaysOf(state, host.paneId).find(overlay => {
        const leaf = leafOf(overlay)
        return key && leaf && getBindingRuntimeKey(leaf.binding, leaf.id) === key
      })
      if (shown) {
        returnToPaneOverlay(shown.tab.id)
        return { tabId: shown.tab.id, paneId: shown.tab.root!.id, created: false, via: 'paneOverlay' }
      }
      const leaf = createBoundLeaf(context.resolveBindingLabel(binding))
      const hostTab = findTab(state, returnTo.tabId)
      const tab = {
        ...createWorkspaceTab(),
        id: paneOverlayTabId(leaf.id),
        root: layoutValue(leaf),
        activeEnvByProject: hostTab?.activeEnvByProject && { ...hostTab.activeEnvByProject },
      }
      const holder = typeof HTMLElement === 'undefined' ? null : document.activeElement
      state.paneOverlays.push({
        tab,
        type: overlayType,
        hostPaneId: host.paneId,
        returnTo,
        returnElement: holder && holder instanceof HTMLElement ? markRaw(holder) : null,
      })
      return { tabId: tab.id, paneId: leaf.id, created: true, via: 'paneOverlay' }
    },
    dismissPaneOverlay(tabId, only = false) {
      const overlay = find(tabId)
      if (!overlay) return
      const restores = !only || state.focusedTransientTabId === tabId
      const { hostPaneId, returnElement } = overlay
      if (!only) above(overlay).forEach(remove)
      remove(overlay)
      const host = findPaneAddress(state, hostPaneId)
      if (!restores || !host) return
      focus(frontPaneOver(state, host))
      const request = state.paneFocusRequest
      if (returnElement)
        void nextTick(() => nextTick()).then(() => {
          // The focus returns to the element that had it, unless another pane was focused meanwhile.
          const isMeant = state.paneFocusRequest === request
          if (isMeant && returnElement.isConnected && !returnElement.closest('[inert]'))
            returnElement.focus({ preventScroll: true })
        })
    },
    expandPaneOverlay(tabId) {
      const overlay = find(tabId)
      const leaf = overlay && leafOf(overlay)
      if (!leaf) return null
      const index = state.paneOverlays.indexOf(overlay)
      const { activeEnvByProject = null } = overlay.tab
      state.paneOverlays.splice(index, 1)
      let failure = 'Could not open pane in a new tab.'
      try {
        const address = adoptDetachedPane(leaf, {
          newWorkspace: { activeEnvByProject: activeEnvByProject && { ...activeEnvByProject } },
        })
        if (address) return address
      } catch (error) {
        failure = toErrorMessage(error)
      }
      state.error = failure
      if (findPaneAddress(state, overlay.hostPaneId)) {
        state.paneOverlays.splice(index, 0, overlay)
        focus({ tabId, paneId: leaf.id })
      } else releaseDetachedPane(leaf)
      return null
    },
    dismissAllPaneOverlays() {
      while (state.paneOverlays.length) remove(state.paneOverlays.at(-1)!)
    },
  }
}
