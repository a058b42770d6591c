import type { Automation } from '@shared/automations/records.ts'
import type { TaskWorkflowHandler } from '@shared/contract/task-records.ts'
import { type TaskSize, taskSizeLabel } from '@shared/task-sizes.ts'

/** Who handles a step for tasks of one size, as it is shown. */
export interface TaskWorkflowCell extends Pick<TaskWorkflowHandler, 'step' | 'size' | 'handlerId'> {
  sizeLabel: string
  /** An automation of the person's own, not the built-in one. */
  custom: boolean
  hasBuiltin: boolean
  handlerName: string
}
export function describeTaskWorkflowHandlers(
  handlers: readonly TaskWorkflowHandler[],
  automations: readonly Automation[],
  sizes: readonly TaskSize[],
): TaskWorkflowCell[] {
  return handlers.map(({ step, size, handlerId, builtinAutomationId }) => {
    const custom = !!handlerId && handlerId !== builtinAutomationId
    const own = custom && (automations.find(({ id }) => id === handlerId)?.name ?? 'custom')
    return {
      step,
      size,
      sizeLabel: taskSizeLabel(size, sizes) ?? size,
      handlerId,
      custom,
      hasBuiltin: builtinAutomationId !== null,
      handlerName: own || (handlerId ? 'built-in' : 'none'),
    }
  })
}
/** Nothing handles it yet, and there is nothing that could be copied. */
export const isNewAutomationCell = ({ handlerId, hasBuiltin }: TaskWorkflowCell): boolean =>
  !handlerId && !hasBuiltin
