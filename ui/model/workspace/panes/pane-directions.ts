import { listPaneRects } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode, PaneRect } from '@shared/workspace/layout-types.ts'

export type PaneDirection = 'left' | 'right' | 'up' | 'down'

/** Distance between two panes in a direction. Negative if the second isn't on that side. */
const gaps: Record<PaneDirection, (from: PaneRect, to: PaneRect) => number> = {
  left: (from, to) => from.left - to.right,
  right: (from, to) => to.left - from.right,
  up: (from, to) => from.top - to.bottom,
  down: (from, to) => to.top - from.bottom,
}

/**
 * The nearest pane on that side. Of several, the most recently used one that overlaps by more than half, or else the one that
 * overlaps most.
 */
export function findPaneInDirection(
  root: LayoutNode | null,
  paneId: string | null,
  direction: PaneDirection,
  /** Recently focused panes, the latest first. */
  recent: readonly string[] = [],
): string | null {
  const rects = listPaneRects(root)
  const from = rects.find(rect => rect.paneId === paneId)
  if (!from) return null
  const [start, end, center] =
    direction === 'left' || direction === 'right'
      ? (['top', 'bottom', 'centerY'] as const)
      : (['left', 'right', 'centerX'] as const)
  const lengthOf = (rect: PaneRect) => rect[end] - rect[start]
  const candidates = rects
    .map(to => {
      const overlap = Math.max(0, Math.min(from[end], to[end]) - Math.max(from[start], to[start]))
      const isBeside = overlap * 2 > Math.min(lengthOf(from), lengthOf(to))
      const usedAt = isBeside ? recent.indexOf(to.paneId) : -1
      return {
        paneId: to.paneId,
        gap: gaps[direction](from, to),
        age: usedAt < 0 ? recent.length : usedAt,
        overlap,
        distance: Math.abs(from[center] - to[center]),
      }
    })
    // Tolerates rounding errors of nested ratios.
    .filter(({ paneId: id, gap }) => id !== paneId && gap > -1e-9)
    .toSorted(
      (a, b) =>
        (Math.abs(a.gap - b.gap) > 1e-9 && a.gap - b.gap) ||
        a.age - b.age ||
        b.overlap - a.overlap ||
        a.distance - b.distance ||
        (a.paneId < b.paneId ? -1 : 1),
    )
  return candidates[0]?.paneId ?? null
}
