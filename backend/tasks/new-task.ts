/*
 * Creates tasks from drafts. The draft's column and title are checked first, then a single edit of
 * the project's records builds the task, stores it and attaches it to its parent. The two checks
 * throw a message meant for the person, and otherwise return the value to use.
 */
import { randomUUID } from 'node:crypto'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { Task, TaskDraft, TaskWorkflow } from '@shared/contract/task-records.ts'
import { isDoneStatus } from '@shared/tasks/workflow-rules.ts'
import { NO_FACTS } from './task-facts.ts'
import { placeTask } from './task-ranks.ts'
import type { TaskEdit, TaskRecords } from './task-records.ts'
import { setParent } from './task-relations.ts'
import { FIRST_STATUS, TASK_STATUSES } from '@shared/tasks/task-statuses.ts'

/**
 * All new tasks share this object, so a change to a workflow has to replace it with a copy, never
 * write into it.
 */
const IDLE_WORKFLOW: TaskWorkflow = {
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

/**
 * Builds a task without storing it. The title stays empty until the caller fills it in. Without
 * neighbours the task goes to the end of its column: rank 1 if that is empty, or 5 after a last
 * rank of 4.
 */
export function newTask(edit: TaskEdit, number: number, projectId: string, id: string, status: string): Task {
  const now = Date.now()
  return {
    id,
    number,
    projectId,
    title: '',
    body: '',
    status,
    rank: placeTask(edit.tasks, id, { status }).get(id)!,
    size: null,
    parentId: null,
    blockedBy: [],
    envId: null,
    attachments: [],
    facts: NO_FACTS,
    workflow: IDLE_WORKFLOW,
    createdAt: now,
    updatedAt: now,
    closedAt: isDoneStatus(TASK_STATUSES, status) ? now : null,
  }
}

export function createTask(
  records: TaskRecords,
  projectId: string,
  draft: TaskDraft,
  chain?: AutomationChain,
): Task {
  // Both checks run before the edit, so a rejected draft doesn't use up a task number.
  const status = requireStatus(draft.status ?? FIRST_STATUS)
  const title = requireTitle(draft.title)
  const taskId = records.edit(projectId, edit => {
    const id = randomUUID()
    const { body, size, attachments, parentId } = draft
    const task = newTask(edit, records.store.takeNumber(projectId), projectId, id, status)
    edit.put({ ...task, title, body, size, attachments, chain })
    if (parentId) setParent(edit, id, parentId)
    return id
  })
  return records.get(taskId)
}
