/*
 * Describes the inspector inputs for nodes that read, create, change, comment on and move tasks or
 * report a step's outcome. The entries are declarative, and the nodes that act on an existing task
 * share one id field.
 */
import { type InspectorField, type InspectorFields, OPTIONAL, options, output, text } from './field.ts'

/**
 * This is one shared object, used as it stands by several nodes, so a change here reaches all of
 * them.
 */
const taskId: InspectorField = {
  key: 'taskId',
  label: 'Task id',
  hint: OPTIONAL,
  kind: 'text',
  placeholder: '{{ task.id }}',
}

/**
 * The same key can carry a different meaning per node: `body` is optional text when updating but
 * the comment itself in `commentTaskAction`. The `size` placeholder likewise tells "Unchanged" on
 * update from "No size" on creation.
 */
export const taskFields: InspectorFields = {
  readTaskAction: [taskId, output('currentTask')],
  updateTaskAction: [
    taskId,
    text('title', 'Title', { hint: OPTIONAL }),
    text('body', 'Body', { hint: OPTIONAL, rows: 3 }),
    text('workstreamProgress', 'Workstream progress', { hint: OPTIONAL }),
    { key: 'size', label: 'Size', kind: 'size', placeholder: 'Unchanged' },
  ],
  commentTaskAction: [taskId, text('body', 'Comment', { rows: 3 })],
  createTaskAction: [
    text('projectId', 'Project id', { placeholder: '{{ currentProject.id }}' }),
    text('title', 'Title'),
    text('body', 'Body', { hint: OPTIONAL, rows: 3 }),
    text('status', 'Status', { hint: 'Optional: id or label, Backlog by default' }),
    { key: 'size', label: 'Size', kind: 'size', placeholder: 'No size' },
    { ...output('newTask'), hint: OPTIONAL },
  ],
  moveTaskAction: [
    taskId,
    text('status', 'Status', { hint: 'Id or label. A move into an AI column starts its step.' }),
  ],
  completeTaskStepAction: [
    {
      key: 'outcome',
      label: 'Outcome',
      kind: 'select',
      options: options({ success: 'Success', changesRequested: 'Changes requested', failed: 'Failed' }),
    },
    text('message', 'Message', { hint: OPTIONAL }),
  ],
}
