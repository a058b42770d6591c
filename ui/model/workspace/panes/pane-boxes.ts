import type {
  LayoutLeaf,
  LayoutNode,
  LayoutSplit,
  LayoutStack,
  SplitDirection,
} from '@shared/workspace/layout-types.ts'
import { shownPane } from '@shared/workspace/layout-tree.ts'

export interface Box {
  left: number
  top: number
  width: number
  height: number
}
export interface PanePlace {
  pane: LayoutLeaf
  stack: LayoutStack | null
  /** False if another pane of the stack covers it. */
  shown: boolean
  box: Box
}
export interface DividerPlace {
  id: string
  direction: SplitDirection
  ratio: number
  /** The area that the divider splits. */
  box: Box
}
export interface StackPlace {
  stack: LayoutStack
  box: Box
}
export interface LayoutPlaces {
  panes: PanePlace[]
  stacks: StackPlace[]
  dividers: DividerPlace[]
}

function splitRect({ left, top, width, height }: Box, { direction, ratio }: LayoutSplit): [Box, Box] {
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
 * The places of a tab's panes, stacks and dividers. They are rendered as flat lists: in nested elements, panes would be created
 * again whenever the tree changes.
 */
export function placeLayout(
  root: LayoutNode | null,
  box: Box = { left: 0, top: 0, width: 1, height: 1 },
): LayoutPlaces {
  if (!root) return { panes: [], stacks: [], dividers: [] }
  if (root.kind === 'terminal')
    return { panes: [{ pane: root, stack: null, shown: true, box }], stacks: [], dividers: [] }
  if (root.kind === 'stack') {
    const shown = shownPane(root)
    const panes = root.panes.map(pane => ({ pane, stack: root, shown: pane === shown, box }))
    return { panes, stacks: [{ stack: root, box }], dividers: [] }
  }
  const { id, direction, ratio } = root
  const [firstBox, secondBox] = splitRect(box, root)
  const first = placeLayout(root.first, firstBox)
  const second = placeLayout(root.second, secondBox)
  return {
    panes: [...first.panes, ...second.panes],
    stacks: [...first.stacks, ...second.stacks],
    dividers: [{ id, direction, ratio, box }, ...first.dividers, ...second.dividers],
  }
}

/** The point at which the border of a newly focused pane begins to appear: the side nearest to the previously focused pane. */
export function borderRevealOrigin(previous: Box, next: Box): { x: number; y: number } {
  const share = (center: number, start: number, length: number) =>
    Math.min(1, Math.max(0, (center - start) / length))
  return {
    x: share(previous.left + previous.width / 2, next.left, next.width),
    y: share(previous.top + previous.height / 2, next.top, next.height),
  }
}

/**
 * The part of a divider that touches a pane, in shares of its length; null if there is none. There, the pane's border replaces
 * the divider's line.
 */
export function borderedStretch(
  { direction, ratio, box }: DividerPlace,
  pane: Box,
): { from: number; to: number } | null {
  const sideways = direction === 'horizontal'
  const line = sideways ? box.left + box.width * ratio : box.top + box.height * ratio
  const near = sideways ? pane.left : pane.top
  const far = sideways ? near + pane.width : near + pane.height
  if (Math.min(Math.abs(line - near), Math.abs(line - far)) > 1e-6) return null
  const [start, length] = sideways ? [box.top, box.height] : [box.left, box.width]
  const [first, last] = sideways ? [pane.top, pane.top + pane.height] : [pane.left, pane.left + pane.width]
  if (last <= start || first >= start + length) return null
  return { from: (first - start) / length, to: (last - start) / length }
}

/** Describes the place of a pane in its tab, for example "top left"; empty if it fills the tab. */
export function describePlace(root: LayoutNode | null, paneId: string): string {
  const box = placeLayout(root).panes.find(({ pane }) => pane.id === paneId)?.box
  if (!box) return ''
  const along = (start: number, size: number, [first, middle, last]: readonly string[]) => {
    const [isFirst, isLast] = [start < 0.01, start + size > 0.99]
    return isFirst ? (isLast ? '' : first!) : isLast ? last! : middle!
  }
  const words = [
    along(box.top, box.height, ['top', 'middle', 'bottom']),
    along(box.left, box.width, ['left', 'center', 'right']),
  ]
  return words.filter(Boolean).join(' ')
}
