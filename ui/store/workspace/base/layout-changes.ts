import { insertIntoLayout } from '@shared/workspace/layout-edits.ts'
import {
  bindLeaf,
  clampStackIndex,
  createBoundLeaf,
  createSplitNode,
  findLayoutNode,
  findLeaf,
  findStackOfPane,
  listLayoutPanes,
  mapLayoutPanes,
  resolveVisiblePaneId,
} from '@shared/workspace/layout-tree.ts'
import type { DropZone, LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { applyShellLabel } from '@shared/workspace/pane-bindings.ts'

type Root = LayoutNode | null

export function replaceLeaf(
  root: LayoutNode,
  paneId: string,
  edit: (leaf: LayoutLeaf) => LayoutLeaf,
): LayoutNode {
  return mapLayoutPanes(root, leaf => (leaf.id === paneId ? edit(leaf) : leaf))
}
export function showStackMember(root: LayoutNode, stackId: string, paneId: string): LayoutNode {
  const stack = findLayoutNode(root, stackId)
  if (stack?.kind !== 'stack') return root
  return setStackIndex(
    root,
    stackId,
    stack.panes.findIndex(({ id }) => id === paneId),
  )
}
/** Shows another pane of a stack. Returns the same tree if that pane is already shown. */
export function setStackIndex(root: LayoutNode, stackId: string, index: number): LayoutNode {
  const stack = findLayoutNode(root, stackId)
  if (stack?.kind !== 'stack') return root
  const activeIndex = clampStackIndex(index, stack.panes.length)
  return activeIndex === stack.activeIndex ? root : replaceNode(root, stackId, { ...stack, activeIndex })
}
/** Replaces a node of the tree by its id. Unlike `mapLayoutPanes`, this also finds splits. */
export function replaceNode(root: LayoutNode, id: string, node: LayoutNode): LayoutNode {
  if (root.id === id) return node
  if (root.kind !== 'split') return root
  const first = replaceNode(root.first, id, node)
  const second = replaceNode(root.second, id, node)
  return first === root.first && second === root.second ? root : { ...root, first, second }
}

/**
 * Puts a closed pane back. `former` is the layout before it was closed: the pane returns to the same place, beside its neighbours
 * that still exist.
 */
export function putPaneBack(root: Root, former: LayoutNode, pane: LayoutLeaf): LayoutNode {
  if (!root) return pane
  if (findLeaf(root, pane.id)) return replaceLeaf(root, pane.id, () => pane)
  const stack = findStackOfPane(former, pane.id)
  const isThere = ({ id }: LayoutLeaf) => !!findLeaf(root, id)
  const mate = stack?.panes.find(isThere)
  if (stack && mate) {
    const next = stack.panes.slice(stack.panes.indexOf(pane)).find(isThere)
    return insertIntoLayout(root, mate.id, 'header', pane, next?.id)
  }
  return putBesideNeighbour(root, former, pane) ?? insertIntoLayout(root, null, 'right', pane)
}
function putBesideNeighbour(root: LayoutNode, former: LayoutNode, pane: LayoutLeaf): LayoutNode | null {
  if (former.kind !== 'split') return null
  const isFirst = !!findLeaf(former.first, pane.id)
  const [own, other] = isFirst ? [former.first, former.second] : [former.second, former.first]
  const nearer = putBesideNeighbour(root, own, pane)
  const neighbour = nearer ? null : findWhatIsLeft(root, other)
  if (!neighbour) return nearer
  const [first, second] = isFirst ? [pane, neighbour] : [neighbour, pane]
  const split = { ...createSplitNode(former.direction, first, second), ratio: former.ratio }
  return replaceNode(root, neighbour.id, split)
}
function findWhatIsLeft(root: LayoutNode, former: LayoutNode): LayoutNode | null {
  const found = findStackOfPane(root, former.id) ?? findLayoutNode(root, former.id)
  if (found || former.kind === 'terminal') return found
  const parts = former.kind === 'stack' ? former.panes : [former.first, former.second]
  return parts.map(part => findWhatIsLeft(root, part)).find(part => part) ?? null
}

/** Shows something else in the pane. Drops what was stored for its former content. */
export function replaceLeafContent({ id }: LayoutLeaf, binding: PaneBinding): LayoutLeaf {
  return { ...createBoundLeaf(binding), id }
}
export function clearLeafBinding(leaf: LayoutLeaf): LayoutLeaf {
  return { ...bindLeaf(leaf, null), envBindings: null, pinnedEnvId: null }
}

/** Updates the names of terminals in a layout that was restored. They may have been renamed since it was stored. */
export function withShellLabels(root: Root, labels: Readonly<Record<string, string>>): Root {
  return (
    root &&
    mapLayoutPanes(root, leaf => {
      if (leaf.binding?.kind !== 'shell') return leaf
      const binding = applyShellLabel(leaf.binding, labels)
      return binding === leaf.binding ? leaf : { ...leaf, binding }
    })
  )
}

/** Shows something in the anchor pane if that is empty. Otherwise, adds a pane beside it. Returns the pane that is used. */
export function insertBindingBeside(
  root: Root,
  binding: PaneBinding,
  anchorPaneId: string | null,
  zone: DropZone,
): { root: LayoutNode; paneId: string } {
  const target = resolveVisiblePaneId(root, anchorPaneId)
  const leaf = target ? findLeaf(root, target) : null
  if (root && leaf && !leaf.binding && zone === 'center')
    return { root: replaceLeaf(root, leaf.id, empty => bindLeaf(empty, binding)), paneId: leaf.id }
  const added = createBoundLeaf(binding)
  return { root: insertIntoLayout(root, target, zone, added), paneId: added.id }
}

export function hasPane(root: Root, paneId: string): boolean {
  return listLayoutPanes(root).some(({ id }) => id === paneId)
}
