import { listPaneRects } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'

/** Less and a terminal wraps what programs print, or shows too few lines of it. */
const MIN_WIDTH = 340
const MIN_HEIGHT = 180
/** Less and a thread hides what its agent asks. */
const THREAD_MIN_HEIGHT = 280

/** Where a further pane still has room beside one, both being equally large then; null when it has none. */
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
