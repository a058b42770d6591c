import { findLeaf, listVisibleLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { PaneAddress, PaneOverlay, WorkspaceAreaState } from '../state.ts'
import { findTab, isTransientTabId, topGlance } from '../tabs/tab-lookup.ts'

type Tabs = Pick<WorkspaceAreaState, 'tabs' | 'activeTabId' | 'glances' | 'paneOverlays' | 'inboxPreview'>

/** The overlays above a pane, the frontmost last. */
export function overlaysOf({ paneOverlays }: Pick<Tabs, 'paneOverlays'>, hostPaneId: string): PaneOverlay[] {
  return paneOverlays.filter(overlay => overlay.hostPaneId === hostPaneId)
}
const overlayOfTab = ({ paneOverlays }: Tabs, tabId: string) =>
  paneOverlays.find(({ tab }) => tab.id === tabId)

/** Whether the pane is visible and nothing covers its tab. */
export function isPaneInForeground(state: Tabs, { tabId, paneId }: PaneAddress): boolean {
  const visible = listVisibleLayoutPanes(findTab(state, tabId)?.root ?? null)
  if (!visible.some(({ id }) => id === paneId)) return false
  const overlay = overlayOfTab(state, tabId)
  if (overlay)
    return (
      overlaysOf(state, overlay.hostPaneId).at(-1) === overlay && isPaneInForeground(state, overlay.returnTo)
    )
  return isTransientTabId(tabId) ? topGlance(state)?.tab.id === tabId : state.activeTabId === tabId
}
export function listOverlayReturnChain(state: Tabs, from: PaneAddress): PaneAddress[] {
  const chain = [from]
  for (;;) {
    const next = overlayOfTab(state, chain.at(-1)!.tabId)?.returnTo
    if (!next || chain.some(({ paneId }) => paneId === next.paneId)) return chain
    chain.push(next)
  }
}
/** The frontmost pane shown in a pane's place: that of an overlay, or else the pane itself. */
export function frontPaneOver(state: Tabs, address: PaneAddress): PaneAddress {
  const top = overlaysOf(state, address.paneId).at(-1)
  const leaf = findLeaf(top?.tab.root ?? null, top?.tab.root?.id ?? '')
  return top && leaf ? frontPaneOver(state, { tabId: top.tab.id, paneId: leaf.id }) : address
}
