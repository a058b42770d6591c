/*
 * Lists, customizes, resets and creates the automations that carry out task steps. Listing only
 * asks the backend, while the other operations also hand the pending answer to `changeAppData`
 * together with the state. A new automation is built here as a complete graph before it is sent.
 */
import { createPrefixedId } from '@shared/automations/ids.ts'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import { normalizeAutomation } from '@shared/automations/normalize.ts'
import type { Automation } from '@shared/automations/records.ts'
import type { TaskWorkflowHandler, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { taskStepLabels } from '@/settings/tasks/fields.ts'
import { changeAppData } from '../workspace/app-data.ts'

/**
 * A cell is one step at one size in one project.
 */
type OfCell<Result> = (projectId: string, step: TaskWorkflowStep, size: string) => Promise<Result>

/** Who carries out the steps of a project's tasks. */
export interface TaskWorkflowOperations {
  listTaskWorkflowHandlers: (projectId: string) => Promise<TaskWorkflowHandler[]>
  /** The person's own automation for the step; a copy of the built-in one when there is none yet. */
  customizeTaskWorkflow: OfCell<Automation>
  resetTaskWorkflow: OfCell<void>
  /**
   * `size` limits the trigger, while `sizeLabel` only appears in the automation's name.
   */
  createTaskWorkflowAutomation: (
    projectId: string,
    step: TaskWorkflowStep,
    size: string,
    sizeLabel: string,
  ) => Promise<Automation>
}

/** One that does nothing yet, and so is switched off. */
export function buildTaskWorkflowAutomation(
  projectId: string,
  step: TaskWorkflowStep,
  size: string,
  sizeLabel: string,
): Automation {
  // The node ids are created first because the edge refers to them. Both nodes have the same
  // height, with the action 280 to the right of the trigger.
  const trigger = createAutomationNode('taskWorkflowTrigger', { x: 80, y: 120 }, createPrefixedId('trigger'))
  const action = createAutomationNode(
    'completeTaskStepAction',
    { x: 360, y: 120 },
    createPrefixedId('action'),
  )
  const edge = { id: createPrefixedId('edge'), source: trigger.id, target: action.id, sourceHandle: null }
  // The trigger keeps its default data, but is limited to this one step and size.
  const nodes = [{ ...trigger, data: { ...trigger.data, steps: [step], sizes: [size] } }, action]
  const automation = {
    id: createPrefixedId('automation'),
    projectId,
    name: `Task workflow · ${sizeLabel} · ${taskStepLabels[step]}`,
    enabled: false,
    graph: { nodes, edges: [edge], viewport: { x: 0, y: 0, zoom: 1 } },
    updatedAt: new Date().toISOString(),
  }
  return normalizeAutomation(automation, [projectId])
}

export function createTaskWorkflowSlice(state: AppState): TaskWorkflowOperations {
  return {
    listTaskWorkflowHandlers: projectId => invokeBackend('list_task_workflow_automations', { projectId }),
    async customizeTaskWorkflow(projectId, step, size) {
      // The request is sent once and its promise used twice: its data goes to `changeAppData`, and
      // its automation is returned after that has finished. If the request fails, the caller gets
      // the error.
      const answer = invokeBackend('customize_task_workflow', { projectId, step, size })
      await changeAppData(
        state,
        answer.then(({ data }) => data),
      )
      return (await answer).automation
    },
    async resetTaskWorkflow(projectId, step, size) {
      await changeAppData(state, invokeBackend('reset_task_workflow', { projectId, step, size }))
    },
    async createTaskWorkflowAutomation(projectId, step, size, sizeLabel) {
      const automation = buildTaskWorkflowAutomation(projectId, step, size, sizeLabel)
      const { automations } = await changeAppData(state, invokeBackend('add_automation', { automation }))
      // The id was created here, so it finds the new automation in the changed data. That version
      // is preferred to the one sent, which is only returned if the id isn't listed.
      return automations.find(({ id }) => id === automation.id) ?? automation
    },
  }
}
