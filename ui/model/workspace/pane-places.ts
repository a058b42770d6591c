import type {
  LayoutLeaf,
  LayoutNode,
  LayoutSplit,
  LayoutStack,
  SplitDirection,
} from '@shared/workspace/layout-types.ts'
import { shownPane } from '@shared/workspace/layout-tree.ts'

/** In shares of the tab's area. */
export interface Box {
  left: number
  top: number
  width: number
  height: number
}
export interface PanePlace {
  pane: LayoutLeaf
  stack: LayoutStack | null
  /** False behind another pane of its stack. */
  shown: boolean
  box: Box
}
export interface DividerPlace {
  id: string
  direction: SplitDirection
  ratio: number
  /** The area that the divider cuts in two. */
  box: Box
}
export interface LayoutPlaces {
  panes: PanePlace[]
  dividers: DividerPlace[]
}

function cut({ left, top, width, height }: Box, { direction }: LayoutSplit, ratio: number): [Box, Box] {
  if (direction === 'horizontal')
    return [
      { left, top, height, width: width * ratio },
      { left: left + width * ratio, top, height, width: width * (1 - ratio) },
    ]
  return [
    { left, top, width, height: height * ratio },
    { left, top: top + height * ratio, width, height: height * (1 - ratio) },
  ]
}

/**
 * Where everything in a tab stands. Panes are laid out side by side in one list, not within one another, so that none has
 * to be built anew when the tree around it changes. `ratios` holds the dividers that are being dragged.
 */
export function placeLayout(
  root: LayoutNode | null,
  ratios: Readonly<Record<string, number>> = {},
  box: Box = { left: 0, top: 0, width: 1, height: 1 },
): LayoutPlaces {
  if (!root) return { panes: [], dividers: [] }
  if (root.kind === 'terminal')
    return { panes: [{ pane: root, stack: null, shown: true, box }], dividers: [] }
  if (root.kind === 'stack') {
    const shown = shownPane(root)
    return {
      panes: root.panes.map(pane => ({ pane, stack: root, shown: pane === shown, box })),
      dividers: [],
    }
  }
  const ratio = ratios[root.id] ?? root.ratio
  const [firstBox, secondBox] = cut(box, root, ratio)
  const first = placeLayout(root.first, ratios, firstBox)
  const second = placeLayout(root.second, ratios, secondBox)
  return {
    panes: [...first.panes, ...second.panes],
    dividers: [{ id: root.id, direction: root.direction, ratio, box }, ...first.dividers, ...second.dividers],
  }
}
