/*
 * Builds the menu of a board column from its status and the workflow step that belongs to the
 * status's role. Permitted entries call `runColumnAction`, and the others are left out. Only a
 * column with a step gets the AI switch and the parallel limit, and the switch also needs the
 * resolved settings. The board context is injected, so this has to be called below the component
 * that provides it.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { TaskStatus } from '@shared/contract/task-records.ts'
import { workflowStepForRole } from '@shared/tasks/workflow-rules.ts'
import { taskActionForColumnAction, type TaskColumnAction } from '@/model/tasks/card-actions.ts'
import { isNewAutomationCell, workflowCellMenuLabel } from '@/model/tasks/workflow-cells.ts'
import { useProvidedTaskBoardContext } from './task-board-context.ts'
import type { TaskBoardActions } from './useTaskBoardActions.ts'
import { stepModeOverride } from './useTaskCardMenu.ts'

export function useTaskColumnMenu(actions: TaskBoardActions): (status: TaskStatus) => DropdownMenuItem[][] {
  const board = useProvidedTaskBoardContext()
  return ({ id: status, role }) => {
    // `more` comes last and adds the icon or the checkbox state. Unlike in the card menu, nothing
    // is shown as disabled.
    const item = (label: string, action: TaskColumnAction, more: DropdownMenuItem): DropdownMenuItem[] =>
      actions.access.allows(...taskActionForColumnAction(action))
        ? [{ label, onSelect: () => actions.runColumnAction(action), ...more }]
        : []
    const resolution = board?.resolution.value
    const step = workflowStepForRole(role)
    // Compares the mode in effect with the inherited one, which is what `stepModeOverride` needs.
    // With 'human' in effect and 'ai' inherited, the box is unchecked and a click sends null,
    // which returns to the inherited mode.
    const row = step &&
      resolution && {
        step,
        checked: resolution.effective.stepModes[step].value === 'ai',
        inheritedAi: resolution.inherited.stepModes[step].value === 'ai',
      }
    // The entries cover all sizes of this step, while the card menu covers all steps of one size.
    const customized = (board?.cells.value ?? [])
      .filter(cell => cell.step === step)
      .flatMap(cell => {
        const type = isNewAutomationCell(cell) ? 'createWorkflow' : 'customizeWorkflow'
        return item(workflowCellMenuLabel(cell), { type, status, step: cell.step, size: cell.size }, {})
      })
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
        ...(customized.length
          ? [{ label: 'Customize workflow', icon: 'i-lucide-pencil-ruler', children: customized }]
          : []),
      ],
    ]
    return groups.filter(({ length }) => length)
  }
}
