/*
 * Describes the triggers and steps for tasks and their workflow. The triggers seed a `task`
 * variable, and steps with an empty `taskId` are meant to work on the task of the workflow. Fields
 * that accept templates keep them through `orTemplate`, since their value is known only during a
 * run. The lists of steps and sizes are reduced to known entries, so an outdated one disappears
 * from a stored graph.
 */
import { isValidTaskSizeId, TASK_WORKFLOW_PHASES } from '../../task-sizes.ts'
import { defineNodes } from './define-nodes.ts'
import { OPTIONAL, options, optionalText, output, select, size, text } from './field.ts'
import { orTemplate, type Rule } from './rules.ts'

/**
 * The rule of `outcome` accepts exactly these. The options of that field are written out
 * separately, so a new outcome has to be added in both places.
 */
export const TASK_STEP_OUTCOMES = ['success', 'changesRequested', 'failed'] as const

/**
 * A template such as `{{ task.size }}` is kept without a check. Anything else that isn't a known
 * size becomes an empty text, which the size fields present as `Unchanged` or `No size`.
 */
const knownSize: Rule = orTemplate(value => (isValidTaskSizeId(value) ? value : ''))
/**
 * Makes an empty list of a missing or malformed value, so the rules below can call `includes` and
 * `filter` on it.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const ANY_STATUS = 'Optional: status id or label, any by default'
/**
 * Shared by the steps that read, update, comment on or move a task. It has no `missing` error,
 * because an empty id is a valid choice.
 */
const taskId = text('Task id', { hint: OPTIONAL, placeholder: '{{ task.id }}' })

/**
 * In the update step, a blank `workstreamProgress` is removed by its rule, while a blank title or
 * body stays as an empty text. In the last step, the rule of `outcome` keeps `failed` and `{{
 * result }}`, but an unknown text such as `done` becomes `success`, as does a missing value. The
 * output variable of a created task has no `missing` error, so that step may run without one,
 * unlike reading a task.
 */
export const taskNodes = defineNodes({
  taskStatusTrigger: {
    label: 'Task status changed',
    icon: 'kanban',
    description:
      'Start when a task of this project moves to another status column, optionally from or to a given one. Seeds the task and the change.',
    fields: { from: text('From', { hint: ANY_STATUS }), to: text('To', { hint: ANY_STATUS }) },
    seeds: { task: 'Task status change', change: 'Status change' },
  },
  taskWorkflowTrigger: {
    label: 'Task workflow trigger',
    icon: 'circle-dot',
    description:
      "Run one step of a task's workflow for the chosen steps and sizes. Started by the task scheduler with the task variable; never fired by hand.",
    fields: {
      steps: {
        kind: 'several',
        label: 'Steps',
        // Filters the known phases and not the stored list, so the result has their order and no
        // duplicates, and unknown steps drop out. A missing value gives an empty list.
        rule: value => TASK_WORKFLOW_PHASES.filter(step => listOf(value).includes(step)),
        options: options({ planning: 'Planning', implementation: 'Implementation', review: 'Review' }),
        missing: 'Task workflow trigger handles no step.',
      },
      sizes: {
        kind: 'several',
        label: 'Sizes',
        // Keeps the stored order, unlike the rule for steps, so the `Set` is needed to remove
        // duplicates.
        rule: value => [...new Set(listOf(value).filter(isValidTaskSizeId))],
        missing: 'Task workflow trigger handles no size.',
      },
    },
    seeds: { task: 'Task workflow' },
  },
  readTaskAction: {
    label: 'Read task',
    icon: 'file-search',
    description: "Capture a task, the workflow's by default, into a variable.",
    changesNothing: true,
    fields: {
      taskId,
      outputVariable: output('currentTask', {
        fresh: 'currentTask',
        missing: 'Read task is missing its output variable.',
      }),
    },
    stored: ['outputVariable'],
    gives: { outputVariable: 'Task' },
  },
  updateTaskAction: {
    label: 'Update task',
    icon: 'square-pen',
    description: "Change a task's title, body or size.",
    fields: {
      taskId,
      title: text('Title', { hint: OPTIONAL }),
      body: text('Body', { hint: OPTIONAL, rows: 3 }),
      workstreamProgress: optionalText('Workstream progress'),
      size: size('Unchanged', knownSize),
    },
    stored: ['title', 'body', 'size'],
  },
  commentTaskAction: {
    label: 'Comment on task',
    icon: 'message-square-plus',
    description: "Add an AI comment to a task's timeline.",
    fields: { taskId, body: text('Comment', { rows: 3, missing: 'Comment on task has no comment.' }) },
    stored: ['body'],
  },
  createTaskAction: {
    label: 'Create task',
    icon: 'list-plus',
    description: 'Create a task in a project, by default in Backlog, and keep its reference in a variable.',
    fields: {
      projectId: text('Project id', {
        placeholder: '{{ currentProject.id }}',
        missing: 'Create task has no project.',
      }),
      title: text('Title', { missing: 'Create task has no title.' }),
      body: text('Body', { hint: OPTIONAL, rows: 3 }),
      status: text('Status', { hint: 'Optional: id or label, Backlog by default' }),
      size: size('No size', knownSize),
      outputVariable: output('newTask', { hint: OPTIONAL }),
    },
    stored: ['projectId', 'title', 'body', 'size'],
    gives: { outputVariable: 'Task' },
  },
  moveTaskAction: {
    label: 'Move task',
    icon: 'move-right',
    description:
      "Move a task, the workflow's by default, to another status column. A move into an AI column starts its step.",
    fields: {
      taskId,
      status: text('Status', {
        hint: 'Id or label. A move into an AI column starts its step.',
        missing: 'Move task has no status.',
      }),
    },
    stored: ['status'],
  },
  completeTaskStepAction: {
    label: 'Complete task step',
    icon: 'circle-check-big',
    description: "Report the step's outcome (success, changes requested or failed) to the task scheduler.",
    fields: {
      outcome: select(
        'Outcome',
        options({ success: 'Success', changesRequested: 'Changes requested', failed: 'Failed' }),
        { rule: orTemplate(value => TASK_STEP_OUTCOMES.find(known => known === value) ?? 'success') },
      ),
      message: text('Message', { hint: OPTIONAL }),
    },
  },
})
