/*
 * Finds tabs and panes across the workspace and the layers above it. The prefix of an id tells
 * whether a tab belongs to the workspace or to a glance, an overlay or the inbox preview, so a
 * lookup by id searches only one side. Pane ids aren't told apart like this, so finding a pane
 * goes through the tabs of both.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { Glance, PaneAddress, WorkspaceAreaState } from '../state.ts'

type Tabs = Pick<WorkspaceAreaState, 'tabs' | 'glances' | 'paneOverlays' | 'inboxPreview'>

// Glances, overlays and previews contain tabs of their own, whose ids begin with one of these prefixes.
const GLANCE = 'glance:'
const PANE_OVERLAY = 'pane-overlay:'
const INBOX = 'inbox:'

export function glanceTabId(glanceId: string): string {
  return GLANCE + glanceId
}
export function paneOverlayTabId(leafId: string): string {
  return PANE_OVERLAY + leafId
}
export function inboxTabId(key: string): string {
  return INBOX + key
}
export function isGlanceTabId(id: string): boolean {
  return id.startsWith(GLANCE)
}
export function isPaneOverlayTabId(id: string): boolean {
  return id.startsWith(PANE_OVERLAY)
}
/** Whether a tab belongs to a glance, an overlay or the inbox preview instead of the workspace. */
export function isTransientTabId(id: string): boolean {
  return isGlanceTabId(id) || isPaneOverlayTabId(id) || id.startsWith(INBOX)
}

/** The workspace's tabs, then those of glances, overlays and the inbox preview. */
export function allTabs({ tabs, glances, paneOverlays, inboxPreview }: Tabs): WorkspaceTab[] {
  // The preview is a single value or empty, so it is wrapped in a list to join the others.
  const over = [...glances, ...paneOverlays, ...(inboxPreview ? [inboxPreview] : [])]
  return [...tabs, ...over.map(({ tab }) => tab)]
}
export function topGlance({ glances }: Pick<Tabs, 'glances'>): Glance | null {
  return glances.at(-1) ?? null
}
export function findWorkspaceTab(
  { tabs }: Pick<Tabs, 'tabs'>,
  tabId: string | null | undefined,
): WorkspaceTab | undefined {
  // A null or undefined id matches no tab and gives undefined.
  return tabs.find(({ id }) => id === tabId)
}
export function findTab(state: Tabs, id: string): WorkspaceTab | undefined {
  // Emptying `tabs` restricts the search for a transient id to the layers above the workspace.
  return (isTransientTabId(id) ? allTabs({ ...state, tabs: [] }) : state.tabs).find(tab => tab.id === id)
}
/**
 * For callers that rely on the tab's existence: an unknown id throws instead of giving undefined.
 */
export function getTab(state: Tabs, id: string): WorkspaceTab {
  const tab = findTab(state, id)
  if (!tab) throw new Error(`Unknown tab ${id}`)
  return tab
}

export function findPaneNode(state: Tabs, paneId: string): { tab: WorkspaceTab; leaf: LayoutLeaf } | null {
  // The first hit wins, so a workspace tab takes precedence over a glance that has a pane with the
  // same id.
  for (const tab of allTabs(state)) {
    const leaf = findLeaf(tab.root, paneId)
    if (leaf) return { tab, leaf }
  }
  return null
}
export function findPaneAddress(state: Tabs, paneId: string): PaneAddress | null {
  const tab = findPaneNode(state, paneId)?.tab
  return tab ? { tabId: tab.id, paneId } : null
}
