import { shallowRef } from 'vue'

/** What a card's drag carries. */
export interface TaskDragData {
  taskId: string
  projectId: string
}
const TYPE = 'application/x-velmora-task'
const current = shallowRef<TaskDragData | null>(null)

export function setTaskDragData(data: DataTransfer, { taskId, projectId }: TaskDragData): void {
  current.value = { taskId, projectId }
  data.setData(TYPE, JSON.stringify(current.value))
  // It moves on its board; elsewhere a pane shows it.
  data.effectAllowed = 'copyMove'
}
/** While a drag goes on its data can't be read, so it is remembered here. */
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
// The dragged card may be gone by then, moved by an agent, so its own event never comes.
if (typeof window !== 'undefined') {
  window.addEventListener('dragend', clearTaskDrag, { capture: true })
  window.addEventListener('drop', () => queueMicrotask(clearTaskDrag), { capture: true })
  // The pointer says nothing of itself while it drags.
  window.addEventListener('pointermove', clearTaskDrag, { capture: true, passive: true })
}
