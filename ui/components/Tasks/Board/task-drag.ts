import { shallowRef } from 'vue'

export interface TaskDragData {
  taskId: string
  projectId: string
}
const TYPE = 'application/x-velmora-task'
const current = shallowRef<TaskDragData | null>(null)

export function setTaskDragData(data: DataTransfer, { taskId, projectId }: TaskDragData): void {
  current.value = { taskId, projectId }
  data.setData(TYPE, JSON.stringify(current.value))
  // Dropping the card on its board moves the task. Elsewhere, it opens a pane, which browsers call a copy.
  data.effectAllowed = 'copyMove'
}
/** The task that is being dragged. It is stored here, because browsers give access to a drag's data only after the drop. */
export const currentTaskDrag = (): TaskDragData | null => current.value
export function clearTaskDrag(): void {
  current.value = null
}
export const hasTaskDragData = (data: DataTransfer | null): boolean => !!data?.types.includes(TYPE)
export function readTaskDragData(data: DataTransfer | null): TaskDragData | null {
  try {
    const { taskId, projectId } = JSON.parse(data?.getData(TYPE) || 'null') as Record<string, unknown>
    return typeof taskId === 'string' && typeof projectId === 'string' ? { taskId, projectId } : null
  } catch {
    return null
  }
}
// A card that was removed during the drag, as when an agent has moved the task, gets no `dragend` event itself.
if (typeof window !== 'undefined') {
  window.addEventListener('dragend', clearTaskDrag, { capture: true })
  window.addEventListener('drop', () => queueMicrotask(clearTaskDrag), { capture: true })
  // There are no pointer events during a drag. The first one means that the drag has ended.
  window.addEventListener('pointermove', clearTaskDrag, { capture: true, passive: true })
}
