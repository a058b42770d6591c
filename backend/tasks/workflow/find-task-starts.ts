import type { TaskChangeIdea, TaskStart } from '@shared/contract/tasks.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { moveAndReset } from '../move-task.ts'
import { requireStatus } from '../new-task.ts'
import { removeTask } from '../task-deletion.ts'
import type { TaskRecords } from '../task-records.ts'
import { setRelations } from '../task-relations.ts'

/**
 * Finds the tasks on which agents would begin by themselves after a change. That can be the changed task, those that it blocks,
 * and its parents.
 */
export function findTaskStarts(
  records: TaskRecords,
  taskId: string,
  { isDeleted, size, status, ...relations }: TaskChangeIdea,
  whenStarts: (task: Task) => TaskStart['when'] | null,
): TaskStart[] {
  const { projectId } = records.get(taskId)
  if (status !== undefined) requireStatus(status)
  const before = records.tasksOf(projectId)
  const after = records.tryOut(projectId, edit => {
    if (isDeleted) return void removeTask(edit, taskId, false)
    if (size !== undefined) edit.update(taskId, { size })
    setRelations(edit, taskId, relations)
    if (status !== undefined) moveAndReset(edit, taskId, status)
  })
  return [...after.values()].flatMap((task): TaskStart[] => {
    const former = before.get(task.id)!
    if (task === former) return []
    const when = whenStarts(task)
    // If the task moves to another column, another step begins, so it counts even if agents had been about to start.
    const formerly = task.status === former.status ? whenStarts(former) : null
    const isNew = when && ![when, 'now'].includes(formerly ?? '')
    return isNew ? [{ taskId: task.id, number: task.number, when }] : []
  })
}
