import type { Task, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { type TaskAction, type TaskActionContext, withStepMode } from '@shared/tasks/task-permissions.ts'
import type { TaskStepMode } from '@shared/task-sizes.ts'
import { type TaskAdvanceAction, taskActionForAdvance, type TaskGate } from './task-advance.ts'

/** What a card asks for. */
export type TaskCardAction = { taskId: string } & (
  | { type: 'open' | 'openInNewTab' | 'copyReference' | 'createEnv' | 'delete' | 'stopStep' | 'retryStep' }
  | { type: 'move'; status: string }
  | { type: 'advance'; advance: TaskAdvanceAction }
  | { type: 'setSize'; size: string | null }
  | { type: 'setEnv'; envId: string | null }
  /** Null follows the project again. */
  | { type: 'setStepMode'; step: TaskWorkflowStep; mode: TaskStepMode | null }
)
const GATES: Partial<Record<TaskCardAction['type'], TaskAction>> = {
  open: 'open',
  openInNewTab: 'open',
  copyReference: 'open',
  setEnv: 'setEnv',
  createEnv: 'createEnv',
  delete: 'delete',
  stopStep: 'stopStep',
  retryStep: 'retryStep',
}
export function taskActionForCardAction(action: TaskCardAction, task: Task): TaskGate {
  if (action.type === 'advance') return taskActionForAdvance(action.advance, task)
  if (action.type === 'move') return ['move', { task, status: action.status }]
  if (action.type === 'setSize') return ['edit', { task, size: action.size }]
  if (action.type === 'setStepMode')
    return ['overrides', { task, overrides: withStepMode(task.overrides, action.step, action.mode) }]
  return [GATES[action.type]!, { task }]
}

/** What the head of a column asks for. */
export type TaskColumnAction = { status: string } & (
  | { type: 'newTask' }
  | { type: 'setStepMode'; step: TaskWorkflowStep; mode: TaskStepMode | null }
  | { type: 'maxParallel'; step: TaskWorkflowStep }
)
export function taskActionForColumnAction({
  type,
  status,
}: TaskColumnAction): [TaskAction, Partial<TaskActionContext>] {
  return type === 'newTask' ? ['create', { status }] : ['projectSettings', {}]
}
