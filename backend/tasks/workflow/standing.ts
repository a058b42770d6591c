import type { Task, TaskWorkflow, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import {
  type EffectiveTaskSettings,
  flattenEffectiveTaskSettings,
  inheritedTaskSettings,
  resolveTaskSize,
} from '@shared/tasks/effective-settings.ts'
import {
  awaitsStart,
  roleOfStatus,
  taskStepEffect,
  workflowStepForRole,
} from '@shared/tasks/workflow-rules.ts'
import type { EffectiveSizeValues } from '@shared/tasks/effective-settings.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'

/** Returns the settings for tasks of this size. Null if no built-in workflow is meant for that size. */
export function sizeValuesOf(task: Task, settings: EffectiveTaskSettings): EffectiveSizeValues | null {
  const size = resolveTaskSize(task, flattenEffectiveTaskSettings(settings))
  return (size && settings.sizes[size]?.effective) || null
}

export type Standing = Pick<TaskWorkflow, 'state' | 'step' | 'reason'>
const IDLE: Standing = { state: 'idle', step: null, reason: null }

/** Returns what happens next with a task on which no agent works. That follows from its column and the settings. */
export function standingOf(
  task: Task,
  settings: EffectiveTaskSettings,
  /** Tells if one of the person's automations carries out a step. */
  isAutomated: (step: TaskWorkflowStep | null) => boolean,
): Standing {
  const project = inheritedTaskSettings(settings)
  const step = workflowStepForRole(roleOfStatus(TASK_STATUSES, task.status))
  const { workflow, facts } = task
  const rules = { statuses: TASK_STATUSES, project }
  if (awaitsStart(rules, task)) return { state: 'idle', step: 'planning', reason: null }

  switch (taskStepEffect(rules, task, facts)) {
    case 'none':
      return IDLE
    case 'held':
      return { state: 'idle', step, reason: step === 'planning' ? 'proposalPending' : 'proposalRequired' }
    case 'wait':
      return { state: 'waitingOnChildren', step, reason: facts.childFailed ? 'childFailed' : null }
    case 'step':
      if (!sizeValuesOf(task, settings)?.shape && !isAutomated(step))
        return { state: 'idle', step, reason: 'noWorkflow' }
      return { state: 'queued', step, reason: workflow.state === 'queued' ? workflow.reason : null }
  }
}
