/*
 * Finds the AI pane with a given id in a tab's layout and works out a new order for its threads.
 * The result is only returned, so the caller has to store it.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { findLeaf } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { type DropPosition, moveListItem } from '../app/lists.ts'

export type AiBinding = Extract<PaneBinding, { kind: 'ai' }>
export interface AiPaneNode {
  node: LayoutLeaf
  binding: AiBinding
}

export function findAiPaneNode(tab: Pick<WorkspaceTab, 'root'>, paneId: string): AiPaneNode | null {
  const node = findLeaf(tab.root, paneId)
  // The binding is returned beside its node because the check narrows its type to AI, which the
  // node's own type doesn't show.
  return node?.binding?.kind === 'ai' ? { node, binding: node.binding } : null
}
/** The threads of an AI pane with one moved beside another; null when nothing would change. */
export function reorderAiPaneThreadTabs(
  tab: Pick<WorkspaceTab, 'root'>,
  paneId: string,
  from: string,
  to: string,
  position: DropPosition,
): (AiPaneNode & { threadTabs: string[] }) | null {
  const pane = findAiPaneNode(tab, paneId)
  const order = pane?.binding.threadTabs ?? []
  const threadTabs = moveListItem(order, id => id, from, to, position)
  // Compares position by position, so a move that ends in the same order gives null, as does a
  // missing pane.
  return pane && threadTabs.some((id, index) => id !== order[index]) ? { ...pane, threadTabs } : null
}
