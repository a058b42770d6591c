/*
 * Lists the explorer's trees and handles the layout that holds their order and the hidden ones.
 * Functions that read or change a layout normalize it first, so they also accept an incomplete
 * one, and they return a new object or list. What the explorer can show is the order without the
 * hidden trees and without those that the settings turn off.
 */
import { EXPLORER_TREE_IDS, type ExplorerTreeId, type ExplorerTreeLayout } from '@shared/explorer-trees.ts'
import { type EnvironmentsUi, envsShowInExplorer } from '@shared/project-envs.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { type DropPosition, filterKnownIds, moveListItem, toggleListMember } from '../app/lists.ts'

export const EXPLORER_TREES: readonly { value: ExplorerTreeId; label: string; icon: string }[] = [
  { value: 'ai', label: 'AI', icon: 'lucide:bot' },
  { value: 'scripts', label: 'Scripts', icon: 'lucide:terminal' },
  { value: 'automations', label: 'Automations', icon: 'lucide:workflow' },
  { value: 'library', label: 'Library', icon: 'lucide:library' },
  { value: 'git', label: 'Git', icon: 'lucide:git-branch' },
  { value: 'pullRequests', label: 'Pull requests', icon: 'lucide:git-pull-request' },
  { value: 'envs', label: 'Environments', icon: 'lucide:boxes' },
  { value: 'activity', label: 'Activity', icon: 'lucide:activity' },
]

/** Drag data type for the tab of a panel. */
export const EXPLORER_PANEL_DRAG = 'application/x-velmora-explorer-panel'

export function isExplorerTreeId(value: unknown): value is ExplorerTreeId {
  return EXPLORER_TREE_IDS.includes(value as ExplorerTreeId)
}
function cleanExplorerTreeIds(raw: unknown): ExplorerTreeId[] {
  return filterKnownIds(raw, isExplorerTreeId) as ExplorerTreeId[]
}
export function completeExplorerTreeOrder(raw: unknown): ExplorerTreeId[] {
  // The set keeps the first occurrence of an id, so known ids from the input lead and the missing
  // ones follow in default order. ['git'] gives git first, then the other trees.
  return [...new Set([...cleanExplorerTreeIds(raw), ...EXPLORER_TREE_IDS])]
}
export function defaultExplorerTreeLayout(): ExplorerTreeLayout {
  // The list is copied so that changing a layout's order can't alter the shared constant.
  return { order: [...EXPLORER_TREE_IDS], hidden: [] }
}
export function normalizeExplorerTreeLayout(raw: unknown): ExplorerTreeLayout {
  const fallback = defaultExplorerTreeLayout()
  // A bare array is taken as the order, with nothing hidden. In a record, order and hidden fall
  // back to their defaults separately, and only if undefined.
  const { order = fallback.order, hidden = fallback.hidden } = Array.isArray(raw)
    ? { order: raw }
    : isPlainRecord(raw)
      ? raw
      : fallback
  return { order: completeExplorerTreeOrder(order), hidden: cleanExplorerTreeIds(hidden) }
}

function visibleExplorerTrees(layout: ExplorerTreeLayout): ExplorerTreeId[] {
  const { order, hidden } = normalizeExplorerTreeLayout(layout)
  return order.filter(id => !hidden.includes(id))
}
export function isExplorerTreeAvailable(
  id: ExplorerTreeId,
  { environmentsUi }: { environmentsUi: EnvironmentsUi },
): boolean {
  return id !== 'envs' || envsShowInExplorer(environmentsUi)
}
export function availableExplorerTrees(
  layout: ExplorerTreeLayout,
  settings: { environmentsUi: EnvironmentsUi },
): ExplorerTreeId[] {
  return visibleExplorerTrees(layout).filter(id => isExplorerTreeAvailable(id, settings))
}
/** The next tree, cyclically; null if none is visible. */
export function nextExplorerTree(
  current: ExplorerTreeId | null,
  trees: readonly ExplorerTreeId[],
): ExplorerTreeId | null {
  // A current tree that is null or not in the list has index -1, which leads to the first tree.
  // With three trees, index 2 gives 3 % 3 = 0, the first again. For an empty list the remainder is
  // NaN, so the lookup finds nothing and null is returned.
  return trees[(trees.indexOf(current as ExplorerTreeId) + 1) % trees.length] ?? null
}
export function moveExplorerTree(
  layout: ExplorerTreeLayout,
  from: ExplorerTreeId,
  to: ExplorerTreeId,
  position: DropPosition,
): ExplorerTreeLayout {
  const { order, hidden } = normalizeExplorerTreeLayout(layout)
  // The order includes hidden trees, so they keep a place in it while others are moved.
  return { order: moveListItem(order, id => id, from, to, position), hidden }
}
export function setExplorerTreeHidden(
  layout: ExplorerTreeLayout,
  id: ExplorerTreeId,
  hide: boolean,
): ExplorerTreeLayout {
  const { order, hidden } = normalizeExplorerTreeLayout(layout)
  return { order, hidden: toggleListMember(hidden, id, hide) }
}
