/*
 * Finds panes with an AI binding in the layouts of tabs, either by id or by their suitability for
 * another thread. The search for a reusable pane stops at the first tab that has a fitting one, so
 * a fitting pane in the active tab beats a preferred one elsewhere.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf, listLayoutPanes, listVisibleLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '../../app/app-state.ts'
import type { PaneAddress } from '../state.ts'

export type AiBinding = Extract<PaneBinding, { kind: 'ai' }>
export interface AiPaneNode {
  node: LayoutLeaf
  binding: AiBinding
}

export function findAiPaneNode(tab: Pick<WorkspaceTab, 'root'>, paneId: string): AiPaneNode | null {
  const node = findLeaf(tab.root, paneId)
  return node?.binding?.kind === 'ai' ? { node, binding: node.binding } : null
}
/** The pane that is reused for another thread: the focused one, else a preferred one, else the first. */
export function findReusableAiPane(
  { activeTabId, focusedPaneByTab, tabs }: Pick<AppState, 'activeTabId' | 'focusedPaneByTab' | 'tabs'>,
  fits: (binding: AiBinding) => boolean,
  isPreferred: (binding: AiBinding) => boolean,
): PaneAddress | null {
  const isActive = ({ id }: WorkspaceTab) => Number(id === activeTabId)
  // Sorting a copy leaves the state's array alone, and as the sort is stable, the inactive tabs
  // keep their order.
  for (const tab of tabs.toSorted((a, b) => isActive(b) - isActive(a))) {
    const panes = listLayoutPanes(tab.root).filter(({ binding }) => binding?.kind === 'ai' && fits(binding))
    const visible = listVisibleLayoutPanes(tab.root)
    // The focused pane counts only if it is visible too. `includes` compares by identity, so both
    // lists must hold the same node objects.
    const found =
      panes.find(pane => pane.id === focusedPaneByTab[tab.id] && visible.includes(pane)) ??
      panes.find(({ binding }) => isPreferred(binding as AiBinding)) ??
      panes[0]
    if (found) return { tabId: tab.id, paneId: found.id }
  }
  return null
}
