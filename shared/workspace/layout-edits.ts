import type { DropZone, LayoutLeaf, LayoutNode, LayoutStack, SplitDirection } from './layout-types.ts'
import {
  clampStackIndex,
  createBoundLeaf,
  createSplitNode,
  createStackNode,
  findLayoutNode,
  findStackOfPane,
  isEmptyLeaf,
} from './layout-tree.ts'

// Every edit returns a new tree, or the same one if nothing changed.

type Root = LayoutNode | null
type Placeable = LayoutLeaf | LayoutStack

function replaceLayoutNode(
  root: LayoutNode,
  id: string,
  replace: (node: Placeable) => LayoutNode,
): LayoutNode {
  if (root.kind !== 'split') return root.id === id ? replace(root) : root
  return {
    ...root,
    first: replaceLayoutNode(root.first, id, replace),
    second: replaceLayoutNode(root.second, id, replace),
  }
}

function splitAtZone(node: Placeable, zone: DropZone, added: LayoutNode): LayoutNode {
  const direction: SplitDirection = zone === 'left' || zone === 'right' ? 'horizontal' : 'vertical'
  return zone === 'left' || zone === 'top'
    ? createSplitNode(direction, added, node)
    : createSplitNode(direction, node, added)
}

/** The target of a drop onto a pane. For a pane in a stack that is the whole stack. */
function resolveDropTargetId(root: Root, id: string): string {
  return findStackOfPane(root, id)?.id ?? id
}

/** Adds the panes of `node` to the tabs of `target`. The pane that was shown in `node` becomes the active tab. */
function addToStack(target: Placeable, node: Placeable, beforeId?: string): LayoutNode {
  const moving = node.kind === 'stack' ? node.panes : [node]
  const offset = node.kind === 'stack' ? clampStackIndex(node.activeIndex, moving.length) : 0
  if (target.kind === 'terminal') {
    const panes = [target, ...moving]
    return node.kind === 'stack' ? { ...node, panes, activeIndex: offset + 1 } : createStackNode(panes, 1)
  }
  const found = target.panes.findIndex(({ id }) => id === beforeId)
  const at = found < 0 ? target.panes.length : found
  return { ...target, panes: target.panes.toSpliced(at, 0, ...moving), activeIndex: at + offset }
}

export function insertIntoLayout(
  root: Root,
  targetId: string | null,
  zone: DropZone,
  node: Placeable,
  beforeId?: string,
): LayoutNode {
  const target = targetId ? findLayoutNode(root, targetId) : null
  if (!root) return node
  if (!target || target.kind === 'split') return createSplitNode('horizontal', root, node)
  const place = resolveDropTargetId(root, target.id)
  if (zone === 'header') return replaceLayoutNode(root, place, found => addToStack(found, node, beforeId))
  if (zone === 'center' && isEmptyLeaf(root, target)) return replaceLayoutNode(root, target.id, () => node)
  return replaceLayoutNode(root, place, found => splitAtZone(found, zone === 'center' ? 'right' : zone, node))
}

export function splitWithEmptyLeaf(root: Root, paneId: string, direction: SplitDirection): LayoutNode {
  const empty = createBoundLeaf()
  if (!root) return empty
  const place = resolveDropTargetId(root, paneId)
  return replaceLayoutNode(root, place, node => createSplitNode(direction, node, empty))
}

/** Removes a pane or stack. Its neighbour takes the space. */
export function removeLayoutNode(root: Root, id: string): Root {
  if (!root || root.id === id) return root?.kind === 'split' ? root : null
  if (root.kind === 'terminal') return root
  if (root.kind === 'split') {
    const first = removeLayoutNode(root.first, id)
    const second = removeLayoutNode(root.second, id)
    if (first === root.first && second === root.second) return root
    return first && second ? { ...root, first, second } : (first ?? second)
  }
  const index = root.panes.findIndex(pane => pane.id === id)
  if (index < 0) return root
  const panes = root.panes.toSpliced(index, 1)
  if (panes.length < 2) return panes[0] ?? null
  const active = index <= root.activeIndex ? root.activeIndex - 1 : root.activeIndex
  return { ...root, panes, activeIndex: clampStackIndex(active, panes.length) }
}

/** Moves a pane or stack to a side of another, into its tabs, or into an empty pane. */
export function movePaneInLayout(
  root: Root,
  movingId: string,
  targetId: string,
  zone: DropZone,
  beforeId?: string,
): Root {
  const moving = findLayoutNode(root, movingId)
  const target = findLayoutNode(root, targetId)
  if (!root || !moving || !target || moving.kind === 'split' || target.kind === 'split') return root
  if (moving.id === target.id) return root
  if (moving.kind === 'stack' && moving.panes.some(({ id }) => id === target.id)) return root
  if (zone === 'center' && !isEmptyLeaf(root, target)) return root

  const home = findStackOfPane(root, moving.id)
  const place = target.kind === 'stack' ? target : findStackOfPane(root, target.id)
  if (zone === 'header' && home && moving.kind === 'terminal' && place?.id === home.id)
    return reorder(root, home, moving, beforeId)

  const rest = removeLayoutNode(root, moving.id)
  // If the pane leaves a stack of two, the other pane replaces the stack.
  const anchor =
    findLayoutNode(rest, target.id) ??
    (home && home.id === target.id ? remaining(rest, home, moving.id) : null)
  return rest && anchor ? insertIntoLayout(rest, anchor.id, zone, moving, beforeId) : root
}
function remaining(rest: Root, home: LayoutStack, movedId: string): LayoutNode | null {
  const other = home.panes.find(({ id }) => id !== movedId)
  return other ? findLayoutNode(rest, other.id) : null
}
function reorder(root: LayoutNode, stack: LayoutStack, pane: LayoutLeaf, beforeId?: string): LayoutNode {
  const others = stack.panes.filter(({ id }) => id !== pane.id)
  const found = others.findIndex(({ id }) => id === beforeId)
  const at = found < 0 ? others.length : found
  if (beforeId === pane.id || at === stack.panes.indexOf(pane)) return root
  return replaceLayoutNode(root, stack.id, () => ({
    ...stack,
    panes: others.toSpliced(at, 0, pane),
    activeIndex: at,
  }))
}
