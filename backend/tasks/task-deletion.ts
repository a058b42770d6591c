import type { Task } from '@shared/contract/task-records.ts'
import { isTaskAtWork } from '@shared/tasks/workflow-rules.ts'
import type { TaskEdit, TaskRecords } from './task-records.ts'
import { keepPlaces, rejoinParts, withDescendants } from './task-relations.ts'

/** How long a deleted task can be restored. After that, it is removed from the database. */
const KEEP_MS = 24 * 60 * 60 * 1000
const GONE = 'Too late to undo: the change is already final.'

/** Removes a task. Its sub-tasks are either removed as well, or move up to its parent. */
export function removeTask(
  edit: TaskEdit,
  taskId: string,
  deleteChildren: boolean,
): { taskIds: string[]; left: Task[] } {
  const task = edit.get(taskId)
  const taskIds = deleteChildren ? withDescendants(edit.tasks, taskId) : [taskId]
  const left = [...edit.tasks.values()].filter(
    ({ id, parentId }) => parentId === taskId && !taskIds.includes(id),
  )
  keepPlaces(edit, () => {
    for (const child of left) edit.update(child.id, { parentId: task.parentId })
    for (const id of taskIds) edit.remove(id)
  })
  return { taskIds, left }
}

/**
 * Deletes tasks and comments, and restores them if the person undoes that. Until they are removed for good, they stay hidden in
 * the database.
 */
export class TaskDeletion {
  constructor(private readonly records: TaskRecords) {}

  /** Removes what was deleted long ago for good. Usually the page does that, but it may have been closed before. */
  purgeOld(): void {
    this.records.store.purgeBefore(Date.now() - KEEP_MS)
  }

  delete(taskId: string, deleteChildren: boolean): string {
    const { projectId } = this.records.get(taskId)
    return this.records.edit(projectId, edit => {
      const { left, taskIds } = removeTask(edit, taskId, deleteChildren)
      const orphans = left.map(({ id }) => ({ id, parentId: taskId }))
      return this.records.store.deleteBatch({ taskIds, entryIds: [], orphans })
    })
  }

  restore(batchId: string): Task[] {
    const { store } = this.records
    const projectId = store.projectOfBatch(batchId)
    if (!projectId) throw new Error(GONE)
    const ids = this.records.edit(projectId, edit => {
      const batch = store.restoreBatch(batchId)
      if (!batch) throw new Error(GONE)
      for (const task of batch.tasks) {
        edit.put(task)
        if (!isTaskAtWork(task)) continue
        const { step } = task.workflow
        // The agent of the task was stopped when the task was deleted.
        edit.update(task.id, { workflow: { ...task.workflow, state: 'stopped', reason: null } })
        edit.event(task.id, 'user', { kind: 'stepStopped', step: step! })
      }
      for (const { id, parentId } of batch.deleted.orphans)
        if (edit.tasks.has(id) && edit.tasks.get(id)!.parentId === edit.get(parentId).parentId)
          edit.update(id, { parentId })
      for (const { id } of batch.tasks) rejoinParts(edit, id)
      return batch.deleted.taskIds
    })
    return ids.map(id => this.records.get(id))
  }

  deleteComment(entryId: string): string {
    const found = this.records.store.findPart('entry', entryId)
    if (!found || found.isDeleted) throw new Error('This comment no longer exists.')
    return this.records.edit(this.records.get(found.taskId).projectId, edit => {
      edit.removeEntry(found.taskId, entryId)
      return this.records.store.deleteBatch({ taskIds: [], entryIds: [entryId], orphans: [] })
    })
  }
  restoreComment(entryId: string) {
    const { store } = this.records
    const found = store.findPart('entry', entryId)
    const batchId = store.batchOfEntry(entryId)
    if (!found || !batchId) throw new Error(GONE)
    return this.records.edit(this.records.get(found.taskId).projectId, edit => {
      store.restoreBatch(batchId)
      edit.putEntry(found.part)
      return found.part
    })
  }
}
