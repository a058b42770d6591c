import type { DropZone } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { shallowRef } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

export type WorkspaceDrag =
  | { kind: 'tab'; tabId: string }
  /** A dragged pane, or a whole stack of panes, which is named by its own id. */
  | { kind: 'pane'; tabId: string; paneId: string }
  /**
   * Something that opens a pane when it is dropped, such as a script. `envId` is the worktree of the list from which it was
   * dragged. `from` is the AI pane, if one of its threads was dragged.
   */
  | { kind: 'binding'; binding: PaneBinding; envId?: string; from?: PaneAddress }
  /** A row of the explorer that is being moved to another place in its list. */
  | { kind: 'explorer'; row: 'project' | 'dashboard'; id: string }

// Drop handlers read what is being dragged from here, not from `dataTransfer`. Otherwise, data from outside of the window could
// name a command to run.
export const workspaceDrag = shallowRef<WorkspaceDrag | null>(null)

/** Payload of a drop on a tab. */
export type PaneDropPayload = Extract<WorkspaceDrag, { kind: 'pane' | 'binding' }>
export function readPaneDropPayload(): PaneDropPayload | null {
  const { value: drag } = workspaceDrag
  return drag?.kind === 'pane' || drag?.kind === 'binding' ? drag : null
}

let source: Element | null = null
export function containsDragSource(element: Element): boolean {
  return element.contains(source)
}

/**
 * Events that end a drag. If the dragged element is removed, the page gets no "dragend", but the next pointer event proves that
 * the drag is over.
 */
const DRAG_END_EVENTS = ['dragend', 'drop', 'pointerdown', 'pointermove'] as const
let end = (): void => {}
/** Ends the drag for the workspace, even if the browser's own drag continues. */
export const endWorkspaceDrag = (): void => end()

/** Call when something is dragged. `event` is null for lists with their own drag handling. */
export function startWorkspaceDrag(
  event: DragEvent | null,
  drag: WorkspaceDrag,
  from = event?.target as Element | null,
): void {
  if (event) {
    if (!event.dataTransfer) return
    event.dataTransfer.effectAllowed = drag.kind === 'binding' && !drag.from ? 'copy' : 'move'
    // On some systems, a drag only starts if it contains data.
    event.dataTransfer.setData('application/x-velmora-drag', drag.kind)
    // By default, the whole header of a pane is drawn at the pointer, which would hide the place to drop it.
    const image = (event.currentTarget as Element | null)?.querySelector('[data-drag-image]')
    if (image) event.dataTransfer.setDragImage(image, -12, -12)
  }
  end()
  source = from
  const remove = () => DRAG_END_EVENTS.forEach(name => window.removeEventListener(name, handleEnd, true))
  // Deferred, because browsers cancel a drag if the page changes during "dragstart".
  const begin = setTimeout(() => {
    workspaceDrag.value = drag
    for (const name of DRAG_END_EVENTS) window.addEventListener(name, handleEnd, true)
  })
  window.addEventListener('dragend', handleEnd, true)
  end = () => {
    clearTimeout(begin)
    remove()
    workspaceDrag.value = null
    source = null
    end = () => {}
  }
  // Handlers of "drop" still read `workspaceDrag`, so it is cleared after them.
  function handleEnd({ type }: Event): void {
    if (type === 'drop') setTimeout(end)
    else end()
  }
}

/**
 * Returns the wanted drop effect. If only the other one is allowed, returns that, because a forbidden effect would prevent the
 * drop.
 */
export function pickDropEffect(
  { dataTransfer }: Pick<DragEvent, 'dataTransfer'>,
  wanted: 'copy' | 'move',
): 'copy' | 'move' {
  const allowed = dataTransfer?.effectAllowed.toLowerCase() ?? 'all'
  const allows = (effect: string) => ['all', 'uninitialized'].includes(allowed) || allowed.includes(effect)
  const other = wanted === 'copy' ? 'move' : 'copy'
  return !allows(wanted) && allows(other) ? other : wanted
}
export function markDropEffect(event: DragEvent, kind: WorkspaceDrag['kind']): void {
  if (event.dataTransfer)
    event.dataTransfer.dropEffect = pickDropEffect(event, kind === 'binding' ? 'copy' : 'move')
}

export const PANE_HEADER_PX = 36

export type DropPlace = 'empty' | 'pane' | 'stack'

export function dropZoneAt(
  { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>,
  target: DOMRect,
  place: DropPlace,
): DropZone {
  if (place === 'empty') return 'center'
  if (place === 'pane' && clientY - target.top < PANE_HEADER_PX) return 'header'
  if (!target.width || !target.height) return 'right'
  const x = (clientX - target.left) / target.width - 0.5
  const y = (clientY - target.top) / target.height - 0.5
  if (Math.abs(x) > Math.abs(y)) return x < 0 ? 'left' : 'right'
  return y < 0 ? 'top' : 'bottom'
}
