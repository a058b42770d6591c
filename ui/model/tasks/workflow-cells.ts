/*
 * Describes which handler runs each combination of workflow step and task size, as cells with
 * labels ready to show. The menu label builds on such a cell and offers a new automation where
 * neither a handler nor a built-in one exists.
 */
import type { Automation } from '@shared/automations/records.ts'
import type { TaskWorkflowHandler, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { type TaskSize, taskSizeLabel } from '@shared/task-sizes.ts'

export interface WorkflowCell {
  step: TaskWorkflowStep
  size: string
  sizeLabel: string
  handlerId: string | null
  /** The handler is one of the person's own automations. */
  custom: boolean
  hasBuiltin: boolean
  handlerName: string
}

export function describeTaskWorkflowHandlers(
  handlers: readonly TaskWorkflowHandler[],
  automations: readonly Pick<Automation, 'id' | 'name'>[],
  sizes: readonly TaskSize[],
): WorkflowCell[] {
  return handlers.map(({ step, size, handlerId, builtinAutomationId }) => {
    // Having no handler doesn't count as custom. A custom handler whose automation isn't in the
    // list is still custom and is named “custom”.
    const custom = handlerId !== null && handlerId !== builtinAutomationId
    const own = custom ? (automations.find(({ id }) => id === handlerId)?.name ?? 'custom') : null
    return {
      step,
      size,
      sizeLabel: taskSizeLabel(size, sizes) ?? size,
      handlerId,
      custom,
      hasBuiltin: builtinAutomationId !== null,
      handlerName: own ?? (handlerId ? 'built-in' : 'none'),
    }
  })
}
/** Whether no automation exists yet that could be edited. */
export const isNewAutomationCell = ({ handlerId, hasBuiltin }: WorkflowCell): boolean =>
  !handlerId && !hasBuiltin
export function workflowCellMenuLabel(cell: WorkflowCell, stepLabel?: string): string {
  const name = isNewAutomationCell(cell) ? 'new automation' : cell.handlerName
  // With a step label “Review”, size “Small” and the built-in handler, this gives “Review · Small
  // (built-in)…”.
  return `${stepLabel ? `${stepLabel} · ` : ''}${cell.sizeLabel} (${name})…`
}
