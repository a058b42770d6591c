import type { DropZone } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { shallowRef } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'

/** What is being dragged through the workspace; a line for each thing. */
export type WorkspaceDrag =
  | { kind: 'tab'; tabId: string }
  /** A pane, or with the id of a stack all its panes. */
  | { kind: 'pane'; tabId: string; paneId: string }
  /**
   * With the environment of the list that it was taken from, if that has one; a thread may leave the pane (`from`) that has it
   * among its tabs.
   */
  | { kind: 'binding'; binding: PaneBinding; envId?: string; from?: PaneAddress }
  /** A row of the explorer that is put in another place there. */
  | { kind: 'explorer'; row: 'project' | 'dashboard'; id: string }

// Only this window's own drags count: nothing from outside can name a command to run.
export const workspaceDrag = shallowRef<WorkspaceDrag | null>(null)

/** What a tab can take in. */
export type PaneDropPayload = Extract<WorkspaceDrag, { kind: 'pane' | 'binding' }>
export function readPaneDropPayload(): PaneDropPayload | null {
  const { value: drag } = workspaceDrag
  return drag?.kind === 'pane' || drag?.kind === 'binding' ? drag : null
}

let source: Element | null = null
/** Whether the drag began within the element. */
export function containsDragSource(element: Element): boolean {
  return element.contains(source)
}

/** While something is dragged the page gets neither of the last two: then the end went by unseen, its source having gone. */
const DRAG_END_EVENTS = ['dragend', 'drop', 'pointerdown', 'pointermove'] as const
let end = (): void => {}
/** For a drag that goes on, but no longer through the workspace. */
export const endWorkspaceDrag = (): void => end()

/** Without an event for what a list of its own drags. */
export function startWorkspaceDrag(
  event: DragEvent | null,
  drag: WorkspaceDrag,
  from = event?.target as Element | null,
): void {
  if (event) {
    if (!event.dataTransfer) return
    event.dataTransfer.effectAllowed = drag.kind === 'binding' && !drag.from ? 'copy' : 'move'
    // Without data some systems don't begin a drag.
    event.dataTransfer.setData('application/x-velmora-drag', drag.kind)
    // The whole header of a pane would hide where it is dropped.
    const image = (event.currentTarget as Element | null)?.querySelector('[data-drag-image]')
    if (image) event.dataTransfer.setDragImage(image, -12, -12)
  }
  end()
  source = from
  const remove = () => DRAG_END_EVENTS.forEach(name => window.removeEventListener(name, handleEnd, true))
  // The page may change with the drag, which must not end it in the same breath.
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
  // Who takes the drop still asks what it is.
  function handleEnd({ type }: Event): void {
    if (type === 'drop') setTimeout(end)
    else end()
  }
}

/** What a drop does, as far as the drag allows it: with any other effect nothing could be dropped. */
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

/** What a pane can be dropped on: an empty place, a pane, or the content under the tabs of a stack. */
export type DropPlace = 'empty' | 'pane' | 'stack'

/** Where a pane would go that is dropped at this point of another. */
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
