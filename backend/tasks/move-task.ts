import type { CommandPayload } from '@shared/contract/index.ts'
import type { Task, TaskTimelineAuthor } from '@shared/contract/task-records.ts'
import { isBegun, isDoneStatus, isRestStatus, roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import { requireStatus } from './new-task.ts'
import { placeTask } from './task-ranks.ts'
import type { TaskEdit, TaskRecords } from './task-records.ts'
import { isOpen, rejoinParts, takeOverWorktree } from './task-relations.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'

interface Neighbours {
  beforeTaskId?: string | null
  afterTaskId?: string | null
}
/** Puts a task into a column of the board: between two others there, or at the end. */
export function putInStatus(
  edit: TaskEdit,
  taskId: string,
  status: string,
  author: TaskTimelineAuthor,
  neighbours: Neighbours = {},
): void {
  const { status: from } = edit.get(taskId)
  for (const [id, rank] of placeTask(edit.tasks, taskId, { status, ...neighbours }))
    edit.put({ ...edit.get(id), rank })
  if (from === status) return
  const isDone = isDoneStatus(TASK_STATUSES, status)
  edit.update(taskId, { status, closedAt: isDone ? Date.now() : null })
  // Work that begins now isn't merged yet, so an earlier merge no longer counts.
  if (edit.get(taskId).isMerged && roleOfStatus(TASK_STATUSES, status) === 'implementing')
    edit.update(taskId, { isMerged: false })
  if (isDoneStatus(TASK_STATUSES, from)) rejoinParts(edit, taskId)
  else if (isDone && edit.get(taskId).envId)
    for (const part of edit.tasks.values()) if (isOpen(part) && isBegun(part)) takeOverWorktree(edit, part)
  edit.event(taskId, author, { kind: 'statusChanged', from, to: status })
}

/**
 * Returns the tasks whose agents have to stop if this task moves to another column: the task itself, and its open parts if they
 * wait in that column.
 */
export function listResting(tasks: TaskEdit['tasks'], task: Task, status: string): Task[] {
  if (task.status === status) return []
  const isPart = (one: Task) => one.parentId === task.id && !!one.slice && isOpen(one)
  return [task, ...(isRestStatus(TASK_STATUSES, status) ? [...tasks.values()].filter(isPart) : [])]
}
/** Moves a task to another column. What its agents were doing belongs to the old column, so that state is reset. */
export function moveAndReset(edit: TaskEdit, taskId: string, status: string, neighbours?: Neighbours): void {
  const { status: from, workflow } = edit.get(taskId)
  const [, ...parts] = listResting(edit.tasks, edit.get(taskId), status)
  putInStatus(edit, taskId, status, 'user', neighbours)
  if (from === status) return
  // The parts also lose the state "stopped", so that they continue with the whole task.
  for (const part of parts)
    edit.update(part.id, {
      workflow: { ...part.workflow, state: 'idle', step: null, reason: null, error: null },
    })
  const rest = { state: 'idle', step: null, reason: null, error: null, completion: null } as const
  edit.update(taskId, { workflow: { ...workflow, ...rest, fixRounds: 0, fixes: null } })
}

export function moveTask(
  records: TaskRecords,
  { taskId, status, beforeTaskId, afterTaskId, chain }: CommandPayload<'move_task'>,
): Task {
  requireStatus(status)
  records.edit(records.get(taskId).projectId, edit => {
    moveAndReset(edit, taskId, status, { beforeTaskId, afterTaskId })
    edit.update(taskId, { chain })
  })
  return records.get(taskId)
}
