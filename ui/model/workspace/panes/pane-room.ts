import { listPaneRects } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'

/** In smaller terminals, output wraps too much or too few lines are visible. */
const MIN_WIDTH = 340
const MIN_HEIGHT = 180
/** In a lower pane, an AI thread would hide the agent's questions. */
const THREAD_MIN_HEIGHT = 280

/** The side on which a pane can be split in half without getting too small; null if there is none. */
export function findRoomBeside(
  root: LayoutNode | null,
  paneId: string | null,
  area: { width: number; height: number },
  { isThread = false } = {},
): 'right' | 'bottom' | null {
  const rect = listPaneRects(root).find(pane => pane.paneId === paneId)
  if (!rect || ((rect.right - rect.left) * area.width) / 2 >= MIN_WIDTH) return 'right'
  const minHeight = isThread ? THREAD_MIN_HEIGHT : MIN_HEIGHT
  return ((rect.bottom - rect.top) * area.height) / 2 >= minHeight ? 'bottom' : null
}
