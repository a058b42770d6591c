/*
 * Maps what a person can do on a task card or in a column header to the permission it needs,
 * together with the context for deciding on it. Nothing is carried out here. Most card actions are
 * looked up in a table, while those whose permission depends on their own data are worked out in
 * code.
 */
import type { Task, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { type TaskAction, type TaskActionContext, withStepMode } from '@shared/tasks/task-permissions.ts'
import type { TaskStepMode } from '@shared/task-sizes.ts'
import type { OpenTaskTarget } from '../workspace/panes/open-intents.ts'
import { type TaskAdvanceAction, taskActionForAdvance, type TaskGate } from './task-advance.ts'

/** Opens the automation for a step, or creates one if there is none. */
export interface WorkflowChange {
  type: 'customizeWorkflow' | 'createWorkflow'
  step: TaskWorkflowStep
  size: string
}
export type TaskCardAction = { taskId: string } & (
  | { type: 'open' | 'copyReference' | 'createEnv' | 'delete' | 'stopStep' | 'retryStep' }
  | { type: 'openIn'; target: OpenTaskTarget }
  | { type: 'move'; status: string }
  | { type: 'advance'; advance: TaskAdvanceAction }
  | { type: 'setSize'; size: string | null }
  | { type: 'setEnv'; envId: string | null }
  /** Null resets the mode to that of the project. */
  | { type: 'setStepMode'; step: TaskWorkflowStep; mode: TaskStepMode | null }
  | WorkflowChange
  | { type: 'resetWorkflow'; size: string; steps: TaskWorkflowStep[] }
)
/**
 * These carry data that the gate needs, so they can't come from the table.
 */
type ComputedGate = 'advance' | 'move' | 'setSize' | 'setStepMode'
/**
 * `Exclude` makes the table complete: a new action type compiles only with an entry here or a
 * place in `ComputedGate`.
 */
const GATES: Record<Exclude<TaskCardAction['type'], ComputedGate>, TaskAction> = {
  open: 'open',
  openIn: 'open',
  copyReference: 'open',
  setEnv: 'setEnv',
  createEnv: 'createEnv',
  delete: 'delete',
  stopStep: 'stopStep',
  retryStep: 'retryStep',
  customizeWorkflow: 'customize',
  createWorkflow: 'customize',
  resetWorkflow: 'customize',
}
/**
 * The computed types have to be handled before the lookup, because `GATES` has no entry for them.
 */
export function taskActionForCardAction(action: TaskCardAction, task: Task): TaskGate {
  if (action.type === 'advance') return taskActionForAdvance(action.advance, task)
  if (action.type === 'move') return ['move', { task, status: action.status }]
  if (action.type === 'setSize') return ['edit', { task, size: action.size }]
  // Passes the overrides as they would be after the change, merged into the task's present ones,
  // not just the new mode.
  if (action.type === 'setStepMode')
    return ['overrides', { task, overrides: withStepMode(task.overrides, action.step, action.mode) }]
  return [GATES[action.type], { task }]
}

/** An action from a column's header. */
export type TaskColumnAction = { status: string } & (
  | { type: 'newTask' }
  | { type: 'setStepMode'; step: TaskWorkflowStep; mode: TaskStepMode | null }
  | { type: 'maxParallel'; step: TaskWorkflowStep }
  | WorkflowChange
)
/**
 * Setting a step's mode from a column counts as a change to the project's settings, unlike the
 * same action on a card, which changes one task's overrides.
 */
export function taskActionForColumnAction({
  type,
  status,
}: TaskColumnAction): [TaskAction, Partial<TaskActionContext>] {
  if (type === 'newTask') return ['create', { status }]
  return [type === 'customizeWorkflow' || type === 'createWorkflow' ? 'customize' : 'projectSettings', {}]
}
