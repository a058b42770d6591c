import type { Automation } from '@shared/automations/records.ts'
import type { TaskWorkflowHandler, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { taskStepLabels } from '@/settings/tasks/step-labels.ts'
import { applyAppDataChange, changeAppData } from '../workspace/base/app-data.ts'

/** Commands for the automations that carry out the steps of a project's tasks, such as planning or review. */
export interface TaskWorkflowCommands {
  listTaskWorkflowHandlers: (projectId: string) => Promise<TaskWorkflowHandler[]>
  /** Creates the project's own automation for a step, which can be edited. Resolves to that automation. */
  customizeTaskWorkflow: (projectId: string, step: TaskWorkflowStep, size: string) => Promise<Automation>
  resetTaskWorkflow: (projectId: string, step: TaskWorkflowStep, size: string) => Promise<void>
  createTaskWorkflowAutomation: (
    projectId: string,
    step: TaskWorkflowStep,
    size: string,
    sizeLabel: string,
  ) => Promise<Automation>
}

export function createTaskWorkflowCommands(state: AppState): TaskWorkflowCommands {
  return {
    listTaskWorkflowHandlers: projectId => invokeBackend('list_task_workflow_automations', { projectId }),
    async customizeTaskWorkflow(projectId, step, size) {
      const { automation, change } = await invokeBackend('customize_task_workflow', { projectId, step, size })
      applyAppDataChange(state, change)
      return automation
    },
    async resetTaskWorkflow(projectId, step, size) {
      await changeAppData(state, invokeBackend('reset_task_workflow', { projectId, step, size }))
    },
    async createTaskWorkflowAutomation(projectId, step, size, sizeLabel) {
      const name = `Task workflow · ${sizeLabel} · ${taskStepLabels[step]}`
      // Loaded on first use: this module contains all kinds of steps, which the first window doesn't need.
      const { newTaskStepAutomation } = await import('@shared/automations/new-automation.ts')
      const automation = newTaskStepAutomation(projectId, name, { step, size })
      const { automations } = await changeAppData(state, invokeBackend('add_automation', { automation }))
      return automations.find(({ id }) => id === automation.id) ?? automation
    },
  }
}
