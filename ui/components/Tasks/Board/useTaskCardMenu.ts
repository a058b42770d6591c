/*
 * Builds the grouped menu of a task card from the task, its project's settings and the board
 * context. Each entry is described by an action without its task ID; the local helpers add the ID,
 * ask `access` whether it is allowed and pass it to `runCardAction` on selection. Entries that
 * aren't allowed are left out or, in groups of choices, disabled. Groups that end up empty are
 * dropped. `stepModeOverride` is also used by the column menu, so both menus store step modes by
 * the same rule.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { Task } from '@shared/contract/task-records.ts'
import { LOCAL_ENV_ID } from '@shared/project-envs.ts'
import {
  flattenEffectiveTaskSettings,
  listStepModeRows,
  resolveTaskSize,
  type StepModeRow,
} from '@shared/tasks/effective-settings.ts'
import { isTaskUnderWay, statusOfRole } from '@shared/tasks/workflow-rules.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { taskStepLabels } from '@/settings/tasks/step-labels.ts'
import { type TaskCardAction, taskActionForCardAction } from '@/model/tasks/card-actions.ts'
import { describeTaskSizes } from '@/model/tasks/size-texts.ts'
import { agentStartIn, resolveSecondaryTaskAdvances, resolveTaskAdvance } from '@/model/tasks/task-advance.ts'
import { canStopCompletion } from '@/model/tasks/task-work-state.ts'
import { isNewAutomationCell, workflowCellMenuLabel } from '@/model/tasks/workflow-cells.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useOpenTaskRouting } from '@/store/workspace/routing/open-task-routing.ts'
import { useTaskAiActions } from '../Common/useTaskAiActions.ts'
import { useTaskSizes } from '../Common/useTaskSizes.ts'
import { useProvidedTaskBoardContext } from './task-board-context.ts'
import type { TaskBoardActions } from './useTaskBoardActions.ts'

type Items = DropdownMenuItem[]
/**
 * Removes `taskId` from each action type separately. A plain `Omit` on the union would keep only
 * the keys that all action types share and lose fields such as `size` or `envId`. The `infer A`
 * step is what makes the condition run per member.
 */
type OwnAction = TaskCardAction extends infer A
  ? A extends TaskCardAction
    ? Omit<A, 'taskId'>
    : never
  : never
const OPENS_PANE = { class: 'pane-open-target' }
const SIZE_MENU = { content: 'max-w-80', itemDescription: 'whitespace-normal' }

/** Returns who does the step after a click on its mode. Null means as inherited, so that nothing is stored. */
export function stepModeOverride({ checked, inheritedAi }: StepModeRow): 'ai' | 'human' | null {
  // A click flips the current mode, and if the flipped mode equals the inherited one, no override
  // is needed. With AI on and a human inherited, the click gives null. With AI on and AI
  // inherited, it gives 'human'. With AI off and a human inherited, it gives 'ai'.
  if (checked === !inheritedAi) return null
  return checked ? 'human' : 'ai'
}
function submenu(label: string, icon: string, children: Items, ui?: object): Items {
  // Shows the submenu only if it has something to choose. With one checked entry and all others
  // disabled, or with no entries, it is left out.
  const offers = children.some(({ checked, disabled }) => !checked && !disabled)
  return offers ? [{ label, icon, children, ui } as DropdownMenuItem] : []
}

/**
 * Builds the menu of a task's card when it opens. Pass `board` in the component that provides the board context, since it can't
 * inject its own.
 */
export function useTaskCardMenu(
  actions: TaskBoardActions,
  board = useProvidedTaskBoardContext(),
): (task: Task) => DropdownMenuItem[][] {
  // Composables have to be called here, during setup. The returned function runs later, so it may
  // only use what they returned.
  const store = useVelmora()
  const { state } = store
  const { sizes } = useTaskSizes()
  const scope = usePaneScope()
  const routing = useOpenTaskRouting()
  const aiItems = useTaskAiActions()

  // Settings, permissions and environments are read on each call, so a menu shows the state at the
  // time it was built.
  return task => {
    const { statuses } = state.tasks
    const resolution = board?.resolution.value ?? null
    const settings = flattenEffectiveTaskSettings(resolution)
    const make = (action: OwnAction) => ({ ...action, taskId: task.id }) as TaskCardAction
    const allows = (action: OwnAction) =>
      actions.access.allows(...taskActionForCardAction(make(action), task))
    const run = (action: OwnAction) => () => void actions.runCardAction(make(action))
    // `more` is spread last, so it can replace the icon or add `disabled`. Disallowed actions give
    // an empty list, which callers can spread without a check.
    const item = (label: string, icon: string, action: OwnAction, more: DropdownMenuItem = {}): Items =>
      allows(action) ? [{ label, icon, onSelect: run(action), ...more }] : []
    /** Option of a group in which exactly one is checked. */
    const choice = (label: string, checked: boolean, action: OwnAction, more: DropdownMenuItem = {}) => ({
      type: 'checkbox' as const,
      label,
      checked,
      disabled: !checked && !allows(action),
      onSelect: () => checked || run(action)(),
      ...more,
    })

    // Without a board context there is no resolution, and the sizes are listed without
    // descriptions.
    const descriptions = resolution
      ? describeTaskSizes({
          sizes: sizes.value,
          resolution,
          stepModes: task.overrides?.stepModes,
          cells: board?.cells.value,
        })
      : {}
    const sizeItems: Items = sizes.value.map(({ id, label }) =>
      choice(label, task.size === id, { type: 'setSize', size: id }, { description: descriptions[id] }),
    )
    // Offered only if the task has a size of its own, as opposed to one that `resolveTaskSize`
    // finds for it below.
    if (task.size)
      sizeItems.push({
        label: 'Clear size',
        icon: 'i-lucide-x',
        disabled: !allows({ type: 'setSize', size: null }),
        onSelect: run({ type: 'setSize', size: null }),
      })

    // Environments whose worktree is marked as prunable aren't offered.
    const envs = store.getProjectEnvs(task.projectId).filter(({ worktree }) => !worktree?.prunable)
    const envItems: Items = [
      ...item('Create', 'i-lucide-plus', { type: 'createEnv' }),
      ...(allows({ type: 'setEnv', envId: LOCAL_ENV_ID })
        ? submenu(
            'Assign',
            'i-lucide-split',
            envs.map(({ id, label }) => choice(label, task.envId === id, { type: 'setEnv', envId: id })),
          )
        : []),
      ...(task.envId ? item('Unassign', 'i-lucide-x', { type: 'setEnv', envId: null }) : []),
    ]

    // The primary advance comes first, so it is on top of its group in the menu.
    const primary = resolveTaskAdvance(task, statuses, settings)
    const advances = [
      ...(primary ? [primary] : []),
      ...resolveSecondaryTaskAdvances(task, statuses, settings),
    ]
    const todo = statusOfRole(statuses, 'todo')
    const { state: work, reason } = task.workflow
    // Both stop entries send the same action and differ only in their label and in the condition
    // that shows them.
    const stepItems: Items = [
      ...(isTaskUnderWay(task) ? item('Stop step', 'i-lucide-square', { type: 'stopStep' }) : []),
      ...(canStopCompletion(task.workflow)
        ? item('Stop completing', 'i-lucide-square', { type: 'stopStep' })
        : []),
      ...(work === 'stopped' || work === 'error'
        ? item('Retry step', 'i-lucide-rotate-cw', { type: 'retryStep' })
        : []),
    ]
    // The mode to store is worked out when the menu is built, from the row's state at that time.
    // Without settings there are no rows.
    const modeItems: Items = (settings ? listStepModeRows(task, settings) : []).flatMap(row => {
      const action: OwnAction = { type: 'setStepMode', step: row.step, mode: stepModeOverride(row) }
      if (!allows(action)) return []
      const label = taskStepLabels[row.step]
      return [{ type: 'checkbox' as const, label, checked: row.checked, onSelect: run(action) }]
    })

    // The resolved size is used here and not `task.size`, so that the workflows match the size
    // that the settings give the task. Without one, no cells are left and the customize entry
    // disappears.
    const size = settings && resolveTaskSize(task, settings)
    const cells = (size && board?.cells.value.filter(cell => cell.size === size)) || []
    // A reset needs something to return to, so only customized steps that also have a built-in
    // workflow count. A custom step without one isn't part of the reset.
    const changedSteps = cells
      .filter(({ custom, hasBuiltin }) => custom && hasBuiltin)
      .map(({ step }) => step)
    // The reset forms a group of its own after the workflow entries. Empty groups are filtered
    // out, so the length check further down tells whether there is anything to show.
    const workflowItems = [
      cells.flatMap(cell => {
        const type = isNewAutomationCell(cell) ? 'createWorkflow' : 'customizeWorkflow'
        const label = workflowCellMenuLabel(cell, taskStepLabels[cell.step])
        return item(label, '', { type, step: cell.step, size: cell.size }, { icon: undefined })
      }),
      size && changedSteps.length
        ? item(
            'Reset to built-in…',
            'i-lucide-rotate-ccw',
            { type: 'resetWorkflow', size, steps: changedSteps },
            { color: 'error' },
          )
        : [],
    ].filter(({ length }) => length)

    const groups: Items[] = [
      [
        ...item(`Open task #${task.number}`, 'i-lucide-circle-dot', { type: 'open' }, OPENS_PANE),
        ...routing
          .resolveOpenTaskTargets({ projectId: task.projectId, taskId: task.id }, scope)
          .flatMap(target =>
            item(
              `Open in ${target.host.label}`,
              'i-lucide-panel-right',
              { type: 'openIn', target },
              OPENS_PANE,
            ),
          ),
        ...item('Open in new tab', 'i-lucide-square-plus', { type: 'openIn', target: 'pane' }, OPENS_PANE),
      ],
      [
        ...submenu(
          'Move to',
          'i-lucide-columns-3',
          statuses.map(({ id, label }) => {
            // May be empty if no agent would start, and then the option gets no description.
            const description = agentStartIn(id, task, { statuses, project: settings })
            const move = { type: 'move', status: id } as const
            return choice(label, task.status === id, move, description ? { description } : {})
          }),
        ),
        ...submenu('Size', 'i-lucide-ruler', sizeItems, SIZE_MENU),
      ],
      item('Copy reference', 'i-lucide-hash', { type: 'copyReference' }),
      aiItems(task),
      envItems.length ? [{ label: 'Environment', icon: 'i-lucide-split', children: envItems }] : [],
      [
        ...advances.flatMap(advance =>
          item(
            advance.label,
            advance.icon,
            { type: 'advance', advance },
            { disabled: !!advance.disabledReason, description: advance.disabledReason ?? advance.note },
          ),
        ),
        ...(todo && work === 'idle' && reason === 'proposalRequired'
          ? item('Plan slices', 'i-lucide-layers', { type: 'move', status: todo.id })
          : []),
        ...(stepItems.length ? [{ label: 'Workflow', icon: 'i-lucide-workflow', children: stepItems }] : []),
        ...(modeItems.length ? [{ label: 'AI steps', icon: 'i-lucide-bot', children: modeItems }] : []),
        ...(workflowItems.length
          ? [{ label: 'Customize workflow', icon: 'i-lucide-pencil-ruler', children: workflowItems }]
          : []),
      ],
      item('Delete…', 'i-lucide-trash-2', { type: 'delete' }, { color: 'error' }),
    ]
    // Permissions can empty a whole group, which must not remain as a blank section.
    return groups.filter(({ length }) => length)
  }
}
