import type { DropZone } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { shallowRef } from 'vue'

/** What is being dragged through the workspace. */
export type WorkspaceDrag =
  | { kind: 'tab'; tabId: string }
  /** A pane, or with the id of a stack all its panes. */
  | { kind: 'pane'; tabId: string; paneId: string }
  | { kind: 'binding'; binding: PaneBinding }
  /** A row of the explorer that is put in another place there. */
  | { kind: 'explorer'; row: 'project' | 'dashboard'; id: string }

// Only this window's own drags count: nothing from outside can name a command to run.
export const workspaceDrag = shallowRef<WorkspaceDrag | null>(null)

export function startWorkspaceDrag(event: DragEvent, drag: WorkspaceDrag): void {
  if (!event.dataTransfer) return
  event.dataTransfer.effectAllowed = drag.kind === 'binding' ? 'copy' : 'move'
  // Without data some systems don't begin a drag.
  event.dataTransfer.setData('application/x-velmora-drag', drag.kind)
  // The page may change with the drag, which must not end it in the same breath.
  setTimeout(() => (workspaceDrag.value = drag))
  const end = () => {
    workspaceDrag.value = null
    window.removeEventListener('dragend', end, true)
  }
  window.addEventListener('dragend', end, true)
}

const HEADER_PX = 36

/** What a pane can be dropped on: an empty place, a pane, or the content under the tabs of a stack. */
export type DropPlace = 'empty' | 'pane' | 'stack'

/** Where a pane would go that is dropped at this point of another. */
export function dropZoneAt(
  { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>,
  target: DOMRect,
  place: DropPlace,
): DropZone {
  if (place === 'empty') return 'center'
  if (place === 'pane' && clientY - target.top < HEADER_PX) return 'header'
  const x = (clientX - target.left) / target.width
  const y = (clientY - target.top) / target.height
  const sides: [DropZone, number][] = [
    ['left', x],
    ['right', 1 - x],
    ['top', y],
    ['bottom', 1 - y],
  ]
  return sides.toSorted((a, b) => a[1] - b[1])[0]![0]
}
