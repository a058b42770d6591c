import type { CommandPayload } from '@shared/contract/index.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { isDoneStatus } from '@shared/tasks/workflow-rules.ts'
import { requireStatus } from './new-task.ts'
import { placeTask } from './task-ranks.ts'
import type { TaskRecords } from './task-records.ts'
import { TASK_STATUSES } from './task-statuses.ts'

/** Gives the task its place on the board. */
export function moveTask(
  records: TaskRecords,
  { taskId, status, beforeTaskId, afterTaskId }: CommandPayload<'move_task'>,
): Task {
  requireStatus(status)
  records.edit(records.get(taskId).projectId, edit => {
    const { status: from } = edit.get(taskId)
    for (const [id, rank] of placeTask(edit.tasks, taskId, { status, beforeTaskId, afterTaskId }))
      edit.put({ ...edit.get(id), rank })
    if (from === status) return
    const closedAt = isDoneStatus(TASK_STATUSES, status) ? Date.now() : null
    edit.update(taskId, { status, closedAt })
    edit.event(taskId, 'user', { kind: 'statusChanged', from, to: status })
  })
  return records.get(taskId)
}
