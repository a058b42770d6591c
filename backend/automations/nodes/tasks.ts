import type { taskNodes as known } from '@shared/automations/nodes/tasks.ts'
import { TASK_STEP_OUTCOMES } from '@shared/automations/nodes/tasks.ts'
import { findTaskStatus } from '../find-task-status.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import {
  fieldText,
  filledProse,
  filledText,
  keep,
  type NodeContext,
  type NodeResult,
  type StepsOf,
} from '../run-context.ts'

type Steps = StepsOf<typeof known>

/** Returns the task that the node names. If it names none, returns the one for which the automation was started. */
async function findTask(context: NodeContext<'taskId'>): Promise<Task> {
  const { task } = context.scope()
  const own = isPlainRecord(task) ? String(task.id) : ''
  const taskId = filledText(context, 'taskId').trim() || own
  if (!taskId) throw new Error('No task is named, and this run is about none.')
  const found = await context.invoke('get_task', { taskId })
  if (!found) throw new Error('This task no longer exists.')
  return found.task
}
function findStatus(context: NodeContext<'status'>): string | null {
  const wanted = filledText(context, 'status').trim()
  if (!wanted) return null
  const found = findTaskStatus(wanted)
  if (!found) throw new Error(`There is no column “${wanted}”.`)
  return found.id
}

const updateTask: Steps['updateTaskAction'] = async context => {
  const { id: taskId } = await findTask(context)
  const patch = {
    ...(fieldText(context, 'title') && { title: filledText(context, 'title') }),
    ...(fieldText(context, 'body') && { body: filledText(context, 'body') }),
    ...(fieldText(context, 'size') && { size: filledText(context, 'size') }),
  }
  const progress = filledText(context, 'workstreamProgress').trim()
  if (progress) {
    if (!/^\d+$/.test(progress)) throw new Error(`“${progress}” is no number of workstreams.`)
    context.taskStep?.setProgress(Number(progress))
  }
  return { output: await context.invoke('update_task', { taskId, patch }) }
}
const commentTask: Steps['commentTaskAction'] = async context => {
  const { id } = await findTask(context)
  return { output: context.commentOnTask(id, filledProse(context, 'body')) }
}
const createTask: Steps['createTaskAction'] = async context => {
  const projectId = filledText(context, 'projectId').trim() || context.automation.projectId
  if (!context.projects().some(({ id }) => id === projectId)) throw new Error('There is no such project.')
  const draft = {
    title: filledProse(context, 'title'),
    body: filledProse(context, 'body'),
    status: findStatus(context),
    size: filledProse(context, 'size') || null,
    parentId: null,
    attachments: [],
  }
  return keep(context, await context.invoke('create_task', { projectId, draft, chain: context.chain }))
}
const moveTask: Steps['moveTaskAction'] = async (context): Promise<NodeResult> => {
  const { id: taskId } = await findTask(context)
  const status = findStatus(context)
  if (!status) throw new Error('No column is named.')
  const move = { taskId, status, beforeTaskId: null, afterTaskId: null, chain: context.chain }
  return { output: await context.invoke('move_task', move) }
}

const completeStep: Steps['completeTaskStepAction'] = context => {
  if (!context.taskStep) throw new Error('This run is about no step of a task.')
  const outcome = filledText(context, 'outcome').trim()
  const known = TASK_STEP_OUTCOMES.find(name => name === outcome)
  if (!known) throw new Error(`“${outcome}” is no outcome of a step.`)
  const result = { outcome: known, message: filledProse(context, 'message').trim() }
  context.taskStep.complete(result)
  return { output: result }
}

export const taskNodes: Steps = {
  readTaskAction: async context => keep(context, await findTask(context)),
  updateTaskAction: updateTask,
  commentTaskAction: commentTask,
  createTaskAction: createTask,
  moveTaskAction: moveTask,
  completeTaskStepAction: completeStep,
}
