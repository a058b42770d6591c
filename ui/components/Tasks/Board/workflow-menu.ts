import { taskStepLabels } from '@/settings/tasks/fields.ts'
import { isNewAutomationCell, type TaskWorkflowCell } from '@/model/automations/workflow-handlers.ts'
import type { TaskWorkflowAction } from '@/model/tasks/card-actions.ts'

/** "Planning · M (built-in)…", or only the size where the step is plain. */
export function workflowCellMenuLabel(cell: TaskWorkflowCell, form: 'step' | 'size'): string {
  const { handlerName, sizeLabel, step } = cell
  const subject = form === 'step' ? `${taskStepLabels[step]} · ${sizeLabel}` : sizeLabel
  return `${subject} (${isNewAutomationCell(cell) ? 'new automation' : handlerName})…`
}
export function workflowActionOf(cell: TaskWorkflowCell): TaskWorkflowAction {
  const { size, step } = cell
  return { type: isNewAutomationCell(cell) ? 'createWorkflow' : 'customizeWorkflow', step, size }
}
