/*
 * Builds and queries the tree that divides a tab into panes: a split has two children, a stack
 * holds panes as tabs in one place, and single panes are the leaves. Searches recurse through
 * splits but look through a stack directly, because its panes have no children. Lookups and lists
 * accept a null root as an empty layout. Trees aren't changed in place: edits return new nodes and
 * share the untouched ones, so comparing by identity shows whether something changed.
 */
import { createLayoutNodeId } from '../ids.ts'
import type {
  LayoutLeaf,
  LayoutNode,
  LayoutSplit,
  LayoutStack,
  PaneRect,
  SplitDirection,
} from './layout-types.ts'
import type { PaneBinding } from './pane-binding-types.ts'

type Root = LayoutNode | null

export function createSplitNode(
  direction: SplitDirection,
  first: LayoutNode,
  second: LayoutNode,
): LayoutSplit {
  return { kind: 'split', id: createLayoutNodeId('split'), direction, ratio: 0.5, first, second }
}
export function clampStackIndex(index: number, count: number): number {
  // `|| 0` catches NaN, and the outer maximum keeps the result at 0 when there are no panes. With
  // three panes, 7 becomes 2, -1 becomes 0 and 1.8 becomes 1.
  return Math.max(0, Math.min(count - 1, Math.trunc(index) || 0))
}
export function createStackNode(panes: LayoutLeaf[], activeIndex: number): LayoutStack {
  return {
    kind: 'stack',
    id: createLayoutNodeId('stack'),
    panes,
    activeIndex: clampStackIndex(activeIndex, panes.length),
  }
}
export function createBoundLeaf(binding: PaneBinding | null = null): LayoutLeaf {
  return bindLeaf(
    {
      kind: 'terminal',
      id: createLayoutNodeId('terminal'),
      binding: null,
      scriptId: null,
      titleOverride: null,
      envBindings: null,
      pinnedEnvId: null,
    },
    binding,
  )
}
export function bindLeaf(leaf: LayoutLeaf, binding: PaneBinding | null): LayoutLeaf {
  // `scriptId` repeats the id of a script binding, so both must change together; another binding,
  // or none, clears it. The pane's id, title and bindings for other environments stay.
  return { ...leaf, binding, scriptId: binding?.kind === 'script' ? binding.scriptId : null }
}

export function findLayoutNode(root: Root, id: string): LayoutNode | null {
  if (!root || root.id === id) return root
  if (root.kind === 'stack') return root.panes.find(pane => pane.id === id) ?? null
  return root.kind === 'split' ? (findLayoutNode(root.first, id) ?? findLayoutNode(root.second, id)) : null
}
export function findLeaf(root: Root, id: string): LayoutLeaf | null {
  const node = findLayoutNode(root, id)
  return node?.kind === 'terminal' ? node : null
}
export function findStackOfPane(root: Root, paneId: string): LayoutStack | null {
  if (root?.kind === 'stack') return root.panes.some(({ id }) => id === paneId) ? root : null
  return root?.kind === 'split'
    ? (findStackOfPane(root.first, paneId) ?? findStackOfPane(root.second, paneId))
    : null
}
export function isEmptyLeaf(root: Root, node: LayoutNode | null): boolean {
  // An unbound pane that is a tab of a stack doesn't count as empty.
  return node?.kind === 'terminal' && !node.binding && !findStackOfPane(root, node.id)
}

/** All panes, including hidden tabs of stacks. */
export function listLayoutPanes(root: Root): LayoutLeaf[] {
  if (!root) return []
  if (root.kind === 'split') return [...listLayoutPanes(root.first), ...listLayoutPanes(root.second)]
  // A stack's own array is returned, not a copy, so callers must not modify the result.
  return root.kind === 'stack' ? root.panes : [root]
}
/** The pane's binding, followed by those kept for other environments. */
export function listLeafBindings({ binding, envBindings }: LayoutLeaf): PaneBinding[] {
  return [...(binding ? [binding] : []), ...Object.values(envBindings ?? {})]
}
export function hasBoundPane(root: Root): boolean {
  return listLayoutPanes(root).some(({ binding }) => binding)
}
export function shownPane({ panes, activeIndex }: LayoutStack): LayoutLeaf | undefined {
  // An index out of range falls back to the first tab, so the result is undefined only for a stack
  // without panes.
  return panes[activeIndex] ?? panes[0]
}
export function listVisibleLayoutPanes(root: Root): LayoutLeaf[] {
  if (!root) return []
  if (root.kind === 'split')
    return [...listVisibleLayoutPanes(root.first), ...listVisibleLayoutPanes(root.second)]
  const shown = root.kind === 'stack' ? shownPane(root) : root
  return shown ? [shown] : []
}
/** All panes, beginning with those that get this pane's space when it is closed. */
export function listByNearness(root: Root, paneId: string): LayoutLeaf[] {
  if (root?.kind !== 'split') return listLayoutPanes(root)
  const { first, second } = root
  // The half without the pane is appended last at each level. In (a|(b/c)), closing b gives b, c,
  // a. The pane itself is part of the result, so callers must skip it.
  const [own, other] = findLeaf(first, paneId) ? [first, second] : [second, first]
  return [...listByNearness(own, paneId), ...listLayoutPanes(other)]
}
/** The visible pane in the place of this one, which may be a hidden tab. Without one, the first visible pane. */
export function resolveVisiblePaneId(root: Root, paneId?: string | null): string | null {
  const stack = paneId ? findStackOfPane(root, paneId) : null
  // Stacks are checked first, because `findLeaf` also finds hidden tabs and would return the id of
  // a pane that isn't shown.
  if (stack) return shownPane(stack)?.id ?? null
  if (paneId && findLeaf(root, paneId)) return paneId
  return listVisibleLayoutPanes(root)[0]?.id ?? null
}

type Rect = Pick<PaneRect, 'left' | 'top' | 'right' | 'bottom'>
const UNIT: Rect = { left: 0, top: 0, right: 1, bottom: 1 }

export function listPaneRects(root: Root, rect = UNIT): PaneRect[] {
  if (!root) return []
  const { left, top, right, bottom } = rect
  if (root.kind === 'split') {
    // From left 0.5 to right 1, a ratio of 0.25 puts the border at 0.5 + 0.5 * 0.25 = 0.625.
    const x = left + (right - left) * root.ratio
    const y = top + (bottom - top) * root.ratio
    // Both children get the same border and keep the other three edges, so they fill the parent
    // without a gap.
    const [a, b] = root.direction === 'horizontal' ? [{ right: x }, { left: x }] : [{ bottom: y }, { top: y }]
    return [...listPaneRects(root.first, { ...rect, ...a }), ...listPaneRects(root.second, { ...rect, ...b })]
  }
  const pane = root.kind === 'stack' ? shownPane(root) : root
  return pane ? [{ ...rect, paneId: pane.id, centerX: (left + right) / 2, centerY: (top + bottom) / 2 }] : []
}

/** Replaces every pane by the result of `edit`. Returns the same tree if nothing changed. */
export function mapLayoutPanes(root: LayoutNode, edit: (pane: LayoutLeaf) => LayoutLeaf): LayoutNode {
  if (root.kind === 'terminal') return edit(root)
  if (root.kind === 'stack') {
    const panes = root.panes.map(edit)
    // Compares by identity, so `edit` must return the pane it was given to leave it unchanged; an
    // equal copy counts as a change.
    return panes.every((pane, i) => pane === root.panes[i]) ? root : { ...root, panes }
  }
  const first = mapLayoutPanes(root.first, edit)
  const second = mapLayoutPanes(root.second, edit)
  return first === root.first && second === root.second ? root : { ...root, first, second }
}
