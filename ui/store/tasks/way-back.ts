import type { Task } from '@shared/contract/task-records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { resolveTaskDropPlacement } from '@/model/tasks/board-layout.ts'
import { findTaskById, type TaskPlace } from '@/model/tasks/task-changes.ts'
import { groupTasksByStatus } from '@/model/tasks/task-display.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { noteUndoEnd, noteUndoOffer } from '../app/undo-toasts.ts'
import { shownPane } from '../workspace/base/shown-pane.ts'
import { bringBack } from './released-tasks.ts'
import { finishedTaskToast } from './tell-finished-task.ts'

/**
 * Moves a task. The key that takes steps back takes this one back, for as long as the task stays where it was moved to and the person at the
 * pane where they moved it.
 */
export function moveWithWayBack(
  state: AppState,
  { id, number, projectId, status: from }: Task,
  to: string,
  move: () => Promise<Task>,
  moveBack: (place: TaskPlace) => Promise<Task | null>,
): Promise<Task> {
  const { tasks } = state
  const column = tasks.statuses.find(status => status.id === from)
  const listColumn = () =>
    column
      ? groupTasksByStatus(Object.values(tasks.byProject[projectId]?.byId ?? {}), [column])[0]!.tasks
      : []
  const before = listColumn()
  const next = before[before.findIndex(task => task.id === id) + 1]
  const pane = shownPane.value?.paneId
  let isTaken = false
  let isMoving = true
  const moving = move().finally(() => (isMoving = false))
  noteUndoOffer(state, {
    isOpen: () =>
      !isTaken &&
      !state.inbox?.open &&
      shownPane.value?.paneId === pane &&
      (isMoving || findTaskById(tasks, id)?.status === to),
    async takeBack() {
      isTaken = true
      // Before it is there, the backend would hear of the way back first.
      await moving.catch(() => {})
      const task = findTaskById(tasks, id)
      const place = task && resolveTaskDropPlacement(task, from, listColumn(), next?.id ?? null, 'before')
      if (!place) return
      let isBack = false
      const description = await bringBack(state, task, async () => (isBack = !!(await moveBack(place))))
      if (!isBack) return
      useToastQueue().remove(finishedTaskToast(id))
      useToastQueue().add({
        title: `#${number} is back in ${column?.label ?? from}`,
        description,
        icon: 'i-lucide-undo-2',
      })
      // The next press means the move before, not the tab in which the board was opened.
      noteUndoEnd(state, { at: performance.now(), title: 'Only the last move can be undone' })
    },
  })
  return moving
}
