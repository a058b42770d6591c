import type { DropdownMenuItem } from '@nuxt/ui'
import type { TaskStatus, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { workflowStepForRole } from '@shared/tasks/workflow-rules.ts'
import { taskActionForColumnAction, type TaskColumnAction } from '@/model/tasks/card-actions.ts'
import { useProvidedTaskBoardContext } from './task-board-context.ts'
import type { TaskBoardActions } from './useTaskBoardActions.ts'
import { workflowActionOf, workflowCellMenuLabel } from './workflow-menu.ts'
import { stepModeOverride } from './useTaskCardMenu.ts'

/** What the head of a column offers: a new task there, and who does its step. */
export function useTaskColumnMenu(actions: TaskBoardActions): (status: TaskStatus) => DropdownMenuItem[][] {
  const board = useProvidedTaskBoardContext()
  return ({ id: status, role }) => {
    const item = (label: string, action: TaskColumnAction, more: DropdownMenuItem): DropdownMenuItem[] =>
      actions.access.allows(...taskActionForColumnAction(action))
        ? [{ label, onSelect: () => actions.runColumnAction(action), ...more }]
        : []
    /** Who carries the step out for tasks of each size. */
    function workflowItems(id: string, of: TaskWorkflowStep | null): DropdownMenuItem[] {
      const cells = (board?.cells.value ?? []).filter(cell => cell.step === of)
      const children = cells.flatMap(cell =>
        item(workflowCellMenuLabel(cell, 'size'), { ...workflowActionOf(cell), status: id }, {}),
      )
      return children.length ? [{ label: 'Customize workflow', icon: 'i-lucide-pencil-ruler', children }] : []
    }
    const resolution = board?.resolution.value
    const step = workflowStepForRole(role)
    const row = step &&
      resolution && {
        step,
        checked: resolution.effective.stepModes[step].value === 'ai',
        inheritedAi: resolution.inherited.stepModes[step].value === 'ai',
      }
    const groups = [
      item('New task here', { type: 'newTask', status }, { icon: 'i-lucide-plus' }),
      [
        ...(row
          ? item(
              `AI for ${row.step}`,
              { type: 'setStepMode', status, step: row.step, mode: stepModeOverride(row) },
              { type: 'checkbox', checked: row.checked },
            )
          : []),
        ...(step
          ? item('Max parallel…', { type: 'maxParallel', status, step }, { icon: 'i-lucide-gauge' })
          : []),
        ...workflowItems(status, step),
      ],
    ]
    return groups.filter(({ length }) => length)
  }
}
