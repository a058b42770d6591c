import { listPaneRects } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode, PaneRect } from '@shared/workspace/layout-types.ts'

export type PaneDirection = 'left' | 'right' | 'up' | 'down'

/** Room between the two on the way there; negative when the other isn't on that side. */
const gaps: Record<PaneDirection, (from: PaneRect, to: PaneRect) => number> = {
  left: (from, to) => from.left - to.right,
  right: (from, to) => to.left - from.right,
  up: (from, to) => from.top - to.bottom,
  down: (from, to) => to.top - from.bottom,
}

/** The nearest pane on that side; of several the one that lies beside most of this one. */
export function findPaneInDirection(
  root: LayoutNode | null,
  paneId: string | null,
  direction: PaneDirection,
): string | null {
  const rects = listPaneRects(root)
  const from = rects.find(rect => rect.paneId === paneId)
  if (!from) return null
  const sideways = direction === 'left' || direction === 'right'
  const candidates = rects
    .map(to => ({
      paneId: to.paneId,
      gap: gaps[direction](from, to),
      overlap: sideways
        ? Math.min(from.bottom, to.bottom) - Math.max(from.top, to.top)
        : Math.min(from.right, to.right) - Math.max(from.left, to.left),
      distance: Math.abs(sideways ? from.centerY - to.centerY : from.centerX - to.centerX),
    }))
    // Rounding of nested ratios must not put a neighbour on the wrong side.
    .filter(({ paneId: id, gap }) => id !== paneId && gap > -1e-9)
    .toSorted(
      (a, b) =>
        (Math.abs(a.gap - b.gap) > 1e-9 && a.gap - b.gap) ||
        Math.max(0, b.overlap) - Math.max(0, a.overlap) ||
        a.distance - b.distance ||
        (a.paneId < b.paneId ? -1 : 1),
    )
  return candidates[0]?.paneId ?? null
}
