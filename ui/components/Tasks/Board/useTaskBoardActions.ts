/*
 * Carries out what people do on a task board: opening, creating, dropping and deleting tasks, and
 * the actions of card and column menus. Permission checks go through `access`, and most store
 * operations pass through `run`, which turns a thrown error into `state.error` and a false result.
 * `runCardAction` and `runColumnAction` take an action object and dispatch on its type, sharing
 * `changeWorkflow` for workflow automations. The drop methods read the task from the current drag,
 * except `dropTask`, which gets it in its argument. The board's tab, pane and project are passed
 * as functions and read again at each action.
 */
import type { Task, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { FlatTaskSettings } from '@shared/tasks/effective-settings.ts'
import { formatMissingPermissions } from '@shared/tasks/task-permissions.ts'
import { type Ref, ref } from 'vue'
import { copyText } from '@/platform/clipboard.ts'
import { type DropSide, resolveTaskDropPlacement } from '@/model/tasks/board-layout.ts'
import type { TaskCardAction, TaskColumnAction, WorkflowChange } from '@/model/tasks/card-actions.ts'
import {
  type TaskAdvanceAction,
  taskActionForAdvance,
  resolveTaskAdvance,
  agentStartIn,
} from '@/model/tasks/task-advance.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { formatTaskRef, groupTasksByStatus } from '@/model/tasks/task-display.ts'
import type { OpenTaskTarget } from '@/model/workspace/panes/open-intents.ts'
import { taskStepLabels } from '@/settings/tasks/step-labels.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { assignTaskEnv, createTaskEnv } from '@/store/tasks/change-task-env.ts'
import { setProjectStepMode } from '@/store/tasks/project-step-mode.ts'
import { retryTaskStep, runTaskAdvance } from '@/store/tasks/run-task-advance.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useOpenTaskRouting } from '@/store/workspace/routing/open-task-routing.ts'
import { provideTaskActionAccess, type TaskActionAccess } from '../Common/task-action-access.ts'
import { useTaskSizes } from '../Common/useTaskSizes.ts'
import { useTaskDeleteConfirm } from './useTaskDeleteConfirm.ts'
import { currentTaskDrag, type TaskDragData } from './task-drag.ts'

/**
 * A keyboard move fills this in too: moving up names the card above with 'before', and moving down
 * names the card below with 'after'. `dropTask` reads only the task ID from `dragged` and takes
 * the project from the task it finds.
 */
export interface TaskDropTarget {
  dragged: TaskDragData
  status: string
  targetId: string | null
  placement: DropSide
}
export interface TaskBoardActions {
  access: TaskActionAccess
  openTask: (taskId: string) => void
  newTask: (status?: string) => void
  dropTask: (drop: TaskDropTarget) => void
  /** Reason why the dragged task can't be dropped in this column; null if it can. */
  dropRefusal: (status: string) => string | null
  /** Name of the agent that would start after the drop. Empty if none would, and null if the task is in this column already. */
  dropStartsAgent: (status: string) => string | null
  /**
   * Null if the task has no next step to offer or if the person lacks the permission for it, so a
   * caller needs no permission check of its own.
   */
  advanceActionOf: (task: Task) => TaskAdvanceAction | null
  /** Returns whether something was done. Errors are shown. */
  runCardAction: (action: TaskCardAction) => Promise<boolean>
  /**
   * Returns nothing, so a caller can't tell whether the action succeeded. Failed store operations
   * still show up in `state.error`.
   */
  runColumnAction: (action: TaskColumnAction) => void
  /** ID of a card that stays mounted outside of the visible part, such as the focused one. */
  keptCardId: Ref<string | null>
  /**
   * Set to the column's step by the 'maxParallel' column action, which does nothing else. Nothing
   * in this composable sets it back to null.
   */
  maxParallelStep: Ref<TaskWorkflowStep | null>
}

export function useTaskBoardActions(of: {
  tabId: () => string
  paneId: () => string
  projectId: () => string | null
  project: () => FlatTaskSettings | null
}): TaskBoardActions {
  const store = useVelmora()
  const { state } = store
  // Held for as long as the composable lives. Changes inside this object are seen, but a new
  // object assigned to `state.tasks` would not be.
  const { tasks } = state
  const { label: sizeLabel } = useTaskSizes()
  const confirmTaskDelete = useTaskDeleteConfirm()
  const routing = useOpenTaskRouting()
  const access = provideTaskActionAccess({ projectId: of.projectId, project: of.project })
  const maxParallelStep = ref<TaskWorkflowStep | null>(null)
  const source = () => ({ tabId: of.tabId(), paneId: of.paneId() })

  // Only false and null count as not done. An operation that resolves to undefined, as one without
  // a result does, therefore counts as done.
  async function run(operation: () => Promise<unknown>): Promise<boolean> {
    try {
      // The operation returns null if the person has cancelled it.
      return ![false, null].includes((await operation()) as null)
    } catch (error) {
      state.error = toErrorMessage(error)
      return false
    }
  }

  // Without a target, the routing picks the place itself. Neither call is awaited, so the callers
  // go on before the task is open.
  function openTask(taskId: string, target?: OpenTaskTarget): void {
    const projectId = of.projectId()
    if (!projectId) return
    if (target) void routing.openTaskIn({ projectId, taskId }, target, source())
    else void routing.openTask({ projectId, taskId }, source())
  }
  function newTask(status?: string): void {
    const projectId = of.projectId()
    // Creating in a given column needs the 'create' permission for that status. Without a status
    // there is no column to check, so general write access decides.
    const isAllowed = status ? access.allows('create', { status }) : access.canWrite.value
    if (projectId && isAllowed)
      void store.openNewTaskPane(projectId, status ? { status } : {}, { source: source() })
  }
  async function copyReference(task: Task | null): Promise<void> {
    const text = task && formatTaskRef(task)
    if (text)
      await copyText(text, { successTitle: `Copied ${text}`, failureTitle: 'Could not copy the reference' })
  }
  async function remove(task: Task | null): Promise<boolean> {
    // The answer of the dialog is passed on to `deleteTask`, so it is more than a yes or no. A
    // missing task or a falsy answer ends here with false, and nothing is deleted.
    const decision = task && (await confirmTaskDelete(task))
    return decision ? run(() => store.deleteTask(task.id, decision)) : false
  }

  function changeWorkflow({ type, step, size }: WorkflowChange): Promise<boolean> {
    const projectId = of.projectId()
    // Both steps run inside one `run`, so an error in either is shown. The result is that of
    // opening the pane: if this gives false or null, the automation exists all the same.
    return run(async () => {
      if (!projectId) return false
      const automation =
        type === 'customizeWorkflow'
          ? await store.customizeTaskWorkflow(projectId, step, size)
          : await store.createTaskWorkflowAutomation(projectId, step, size, sizeLabel(size) ?? size)
      return store.openAutomationPaneInActiveTab(automation.id)
    })
  }
  async function resetWorkflow(size: string, steps: readonly TaskWorkflowStep[]): Promise<boolean> {
    const projectId = of.projectId()
    if (!projectId || !steps.length) return false
    const isConfirmed = await askConfirmation({
      title: `Reset ${sizeLabel(size) ?? size} workflows to built-in?`,
      description: steps.map(step => taskStepLabels[step]).join(', '),
      confirmLabel: 'Reset',
      confirmColor: 'error',
    })
    // Anything but an explicit true leaves the workflows alone.
    if (isConfirmed !== true) return false
    // Becomes false at the first failure and stays so. In the loop, `run` has to come before `&&
    // isDone`, or the steps after a failure would be skipped. With results true, false, true, all
    // three steps are tried and false is returned.
    let isDone = true
    // If one step can't be reset, go on with the others.
    for (const step of steps)
      isDone = (await run(() => store.resetTaskWorkflow(projectId, step, size))) && isDone
    return isDone
  }

  async function runCardAction(action: TaskCardAction): Promise<boolean> {
    const { taskId, type } = action
    const task = findTaskById(tasks, taskId)
    switch (type) {
      case 'open':
        openTask(taskId)
        // The open actions and the copy report true without looking at the outcome. The other
        // types return what `run` or their helper reports.
        return true
      case 'openIn':
        openTask(taskId, action.target)
        return true
      case 'copyReference':
        await copyReference(task)
        return true
      case 'delete':
        return remove(task)
      case 'move':
        return run(() => store.moveTaskWithConfirmation(taskId, action.status))
      case 'advance':
        return run(() => runTaskAdvance(store, taskId, action.advance))
      case 'setSize':
        return run(() => store.updateTask(taskId, { size: action.size }))
      case 'createEnv':
        // If the task no longer exists, the operation gives null, which `run` reports as not done.
        return run(async () => task && (await createTaskEnv(store, task)))
      case 'setEnv':
        return run(async () => task && (await assignTaskEnv(store, task, action.envId)))
      case 'stopStep':
        return run(() => store.stopTaskStep(taskId))
      case 'retryStep':
        return run(() => retryTaskStep(store, taskId))
      case 'setStepMode':
        // Only the clicked step is sent. A null mode stands for the inherited one, as
        // `stepModeOverride` produces it.
        return run(() => store.updateTaskOverrides(taskId, { stepModes: { [action.step]: action.mode } }))
      case 'customizeWorkflow':
      case 'createWorkflow':
        return changeWorkflow(action)
      case 'resetWorkflow':
        return resetWorkflow(action.size, action.steps)
    }
  }

  return {
    access,
    keptCardId: ref(null),
    maxParallelStep,
    openTask,
    newTask,
    dropTask({ dragged, status, targetId, placement }) {
      const task = findTaskById(tasks, dragged.taskId)
      const column = tasks.statuses.find(({ id }) => id === status)
      // The task may have been deleted or the board may have switched projects during the drag.
      // Then the drop does nothing. The check also comes before the project lookup below, which
      // assumes that the project has an entry.
      if (!task || !column || task.projectId !== of.projectId()) return
      // Include the tasks that the filter hides, because the new position counts among all of them.
      const all = Object.values(tasks.byProject[task.projectId]!.byId)
      const columnTasks = groupTasksByStatus(all, [column])[0]!.tasks
      const place = resolveTaskDropPlacement(task, status, columnTasks, targetId, placement)
      // Without a resolved place there is nothing to store, so the drop ends silently.
      if (place) void run(() => store.moveTaskWithConfirmation(task.id, status, place))
    },
    dropRefusal(status) {
      const task = findTaskById(tasks, currentTaskDrag()?.taskId ?? '')
      // Asks for the missing permissions instead of a yes or no, so that the refusal can name
      // them.
      const missing = access.missing('move', { task, status })
      return missing.length ? formatMissingPermissions(missing) : null
    },
    dropStartsAgent(status) {
      const task = findTaskById(tasks, currentTaskDrag()?.taskId ?? '')
      const project = of.project()
      // A drop in the task's own column only reorders it, so no agent start is announced.
      if (!task || task.status === status || !project) return null
      return agentStartIn(status, task, { statuses: tasks.statuses, project })
    },
    advanceActionOf(task) {
      const action = resolveTaskAdvance(task, tasks.statuses, of.project())
      // `taskActionForAdvance` gives the argument list for `allows`, so the permission checked is
      // the one that this particular advance needs.
      return action && access.allows(...taskActionForAdvance(action, task)) ? action : null
    },
    runCardAction,
    runColumnAction(action) {
      const [projectId, project] = [of.projectId(), of.project()]
      if (action.type === 'newTask') newTask(action.status)
      else if (action.type === 'maxParallel') maxParallelStep.value = action.step
      else if (action.type !== 'setStepMode') void changeWorkflow(action)
      else if (projectId && project)
        void run(() => setProjectStepMode(state, store, projectId, project, action.step, action.mode))
    },
  }
}
