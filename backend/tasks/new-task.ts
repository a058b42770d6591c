import { randomUUID } from 'node:crypto'
import type { Task, TaskDraft, TaskWorkflow } from '@shared/contract/task-records.ts'
import { isDoneStatus } from '@shared/tasks/workflow-rules.ts'
import { NO_FACTS } from './task-facts.ts'
import { placeTask } from './task-ranks.ts'
import type { TaskRecords } from './task-records.ts'
import { setParent } from './task-relations.ts'
import { FIRST_STATUS, TASK_STATUSES } from './task-statuses.ts'

export const IDLE_WORKFLOW: TaskWorkflow = {
  state: 'idle',
  step: null,
  reason: null,
  error: null,
  runId: null,
  pendingProposalId: null,
  acceptedProposalId: null,
  completion: null,
  postCompletion: null,
  threads: { planning: [], implementation: [], review: [] },
  workstreamProgress: null,
}

export function requireTitle(title: string): string {
  if (!title.trim()) throw new Error('Give the task a title.')
  return title.trim()
}
export function requireStatus(id: string): string {
  if (!TASK_STATUSES.some(status => status.id === id)) throw new Error(`There is no column ${id}.`)
  return id
}

export function createTask(records: TaskRecords, projectId: string, draft: TaskDraft): Task {
  const status = requireStatus(draft.status ?? FIRST_STATUS)
  const title = requireTitle(draft.title)
  const taskId = records.edit(projectId, edit => {
    const now = Date.now()
    const task: Task = {
      id: randomUUID(),
      number: records.store.takeNumber(projectId),
      projectId,
      title,
      body: draft.body,
      status,
      rank: 0,
      size: draft.size,
      parentId: null,
      blockedBy: [],
      envId: null,
      attachments: draft.attachments,
      facts: NO_FACTS,
      workflow: IDLE_WORKFLOW,
      createdAt: now,
      updatedAt: now,
      closedAt: isDoneStatus(TASK_STATUSES, status) ? now : null,
    }
    edit.put({ ...task, rank: placeTask(edit.tasks, task.id, { status }).get(task.id)! })
    if (draft.parentId) setParent(edit, task.id, draft.parentId)
    return task.id
  })
  return records.get(taskId)
}
