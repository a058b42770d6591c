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
  // A card is moved on its board, and copied elsewhere, where it opens a pane.
  data.effectAllowed = 'copyMove'
}
/** The data of a drag can't be read before the drop, so it is stored here as well. */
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
// A card that was removed during the drag, as when an agent moved the task, gets no `dragend` event itself.
if (typeof window !== 'undefined') {
  window.addEventListener('dragend', clearTaskDrag, { capture: true })
  window.addEventListener('drop', () => queueMicrotask(clearTaskDrag), { capture: true })
  // Browsers send no pointer events during a drag, so the first one means that it has ended.
  window.addEventListener('pointermove', clearTaskDrag, { capture: true, passive: true })
}
