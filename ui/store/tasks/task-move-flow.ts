import type { Task, TaskCompletionPreview, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { flattenEffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { missingTaskActionPermissions } from '@shared/tasks/task-permissions.ts'
import {
  isCompletion,
  isDoneStatus,
  isTaskAtWork,
  isTaskUnderWay,
  requireStillIn,
  statusOfRole,
} from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { listWords } from '@/model/app/texts/formats.ts'
import { completionLeavesWork, isCompletionAsked } from '@/model/tasks/completion-texts.ts'
import { agentStartIn } from '@/model/tasks/task-advance.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { childTasksOf, placedTaskOf, tasksBeside } from '@/model/tasks/task-relations.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { askConfirmation } from '../app/confirmation.ts'
import {
  completionPresenter,
  type TaskCompletionChoice,
  type TaskCompletionMode,
  tasksBeingChecked,
} from './completion-question.ts'
import { resolveTaskAccess } from './task-access.ts'
import type { TaskCommands, TaskMoveOptions } from './task-commands.ts'
import { describeReleasedTasks, findReleasedTasks } from './released-tasks.ts'
import { findWordsSaver, listUnsavedWords } from './unsaved-words.ts'
import { moveWithWayBack } from './way-back.ts'

type UnsavedWordsVerb = 'Start on' | 'Approve' | 'Complete' | 'Split'

export interface TaskMoveFlow {
  /**
   * Asks before a task is completed, if its git changes or unsent text matter. Resolves with "none" if there is nothing to ask
   * about.
   */
  confirmTaskCompletion: (taskId: string, mode: TaskCompletionMode) => Promise<TaskCompletionChoice | 'none'>
  /** Completes the task as the user has chosen. This can be undone unless git was changed. */
  finishTask: (
    taskId: string,
    choice: TaskCompletionChoice | 'none',
    complete: () => Promise<Task>,
  ) => Promise<Task>
  /** If the task has unsaved or unsent text, asks whether to continue. Resolves to whether the task may be changed. */
  mayLeaveWords: (taskId: string, verb: UnsavedWordsVerb) => Promise<boolean>
  /** Moves the task to another column, and asks first if that matters. Resolves with null if the user cancels. */
  moveTaskWithConfirmation: (
    taskId: string,
    status: string,
    options?: TaskMoveOptions,
    /** Another warning for the question. If there is no question to show it in, the task isn't moved. */
    warning?: string,
  ) => Promise<Task | null>
}

const CHANGED_MEANWHILE = 'This has changed since you read it.'
/**
 * Describes what completing the task would do, to notice changes while the question is open. Another name for the new branch
 * doesn't matter, and the commit's message is changed in the question itself.
 */
const workOf = ({ branch: _, message, ...work }: TaskCompletionPreview) =>
  JSON.stringify({ ...work, makesCommit: message !== null })

export const isStepRunningError = (error: unknown): boolean =>
  toErrorMessage(error).startsWith('stepRunning:')

export function createTaskMoveFlow(
  state: AppState,
  commands: Pick<
    TaskCommands,
    | 'moveTask'
    | 'completeTask'
    | 'retryTaskPostCompletion'
    | 'stopTaskStep'
    | 'previewTaskCompletion'
    | 'getEffectiveProjectTaskSettings'
    | 'updateTask'
    | 'updateTaskOverrides'
    | 'updateTaskPlan'
  >,
): TaskMoveFlow {
  const { tasks } = state

  /** Returns an error message if a paired device may not move the task, otherwise null. */
  async function refuseMove(task: Task, status: string): Promise<string | null> {
    const access = resolveTaskAccess(state.settings)
    if (!access.remote) return null
    const settings = await commands.getEffectiveProjectTaskSettings(task.projectId).catch(() => null)
    const missing = missingTaskActionPermissions('move', access, {
      statuses: tasks.statuses,
      task,
      status,
      project: flattenEffectiveTaskSettings(settings),
      projectTasks: Object.values(tasks.byProject[task.projectId]?.byId ?? {}),
    })
    if (!missing.length) return null
    return `Needs ${missing.join(', ')}. Enable them in Settings → Remote control on the desktop.`
  }

  /**
   * By task, the unsent text with which the user has approved it. Completing the task only asks again if the text has changed.
   */
  const leftAtApproval = new Map<string, string>()
  const writtenOn = ({ id }: Task) =>
    JSON.stringify(state.paneDrafts.filter(({ path }) => path[0] === 'task' && path[1] === id))
  async function mayLeaveWords(taskId: string, verb: UnsavedWordsVerb, reason = ''): Promise<boolean> {
    const task = findTaskById(tasks, taskId)
    const words = task && listUnsavedWords(state, task)
    if (!words || (verb === 'Complete' && leftAtApproval.get(taskId) === writtenOn(task))) return true
    const act = verb === 'Start on' ? 'Start' : verb
    const anyway = `${act} anyway`
    const canSave = findWordsSaver(state, commands, task) !== null
    const answer = await askConfirmation({
      title: `${verb} #${task.number} without your ${words}?`,
      description: `${reason}You haven't saved or sent ${/ and |s$/.test(words) ? 'them' : 'it'} yet.`,
      ...(canSave
        ? { secondaryLabel: anyway, confirmLabel: `Save and ${act.toLowerCase()}` }
        : { confirmLabel: anyway }),
      needsAnswer: true,
    })
    if (!answer) return false
    if (canSave && answer === true) {
      // While the question was open, the user may have written more, such as a comment. What must be saved is determined again.
      const save = findWordsSaver(state, commands, findTaskById(tasks, taskId) ?? task)
      if (!save) return mayLeaveWords(taskId, verb, reason)
      await save()
    } else if (verb === 'Approve') leftAtApproval.set(taskId, writtenOn(task))
    return true
  }
  /** Returns those tasks that may start now, but use another worktree. They would lack this task's work until it is merged. */
  function listLeftBehind(task: Task, released: Task[]): Task[] {
    const { byId } = tasks.byProject[task.projectId]!
    const place = placedTaskOf(task, byId)
    return released.filter(one => placedTaskOf(one, byId) !== place)
  }
  async function findAgentStart(task: Task, status: string): Promise<string> {
    const settings = await commands.getEffectiveProjectTaskSettings(task.projectId).catch(() => null)
    const project = flattenEffectiveTaskSettings(settings)
    return agentStartIn(status, task, { statuses: tasks.statuses, project }, `#${task.number}`)
  }

  async function confirmTaskCompletion(taskId: string, mode: TaskCompletionMode, warning?: string) {
    const ask = completionPresenter()
    if (!ask) return 'none'
    const task = findTaskById(tasks, taskId)
    if (!task) throw new Error("This task isn't loaded")
    if (!(await mayLeaveWords(taskId, 'Complete'))) return null
    const released = await findReleasedTasks(state, commands, task)
    const readPreview = () =>
      commands.previewTaskCompletion(taskId).catch((error: unknown) => {
        throw new Error(`Couldn't check what completing does: ${toErrorMessage(error)}`)
      })
    const preview = await readPreview()
    const leavesWork = completionLeavesWork(preview)
    const without = leavesWork ? listLeftBehind(task, released) : []
    for (const { id } of released)
      if (!(await mayLeaveWords(id, 'Start on', `An agent starts on it once #${task.number} is done. `)))
        return null
    const isAtWork = Object.values(task.workflow.threads)
      .flat()
      .some(id => state.aiThreadSummaries[id]?.busy)
    const parts = childTasksOf(task, tasks.byProject[task.projectId]!.byId).filter(
      ({ status }) => !isDoneStatus(tasks.statuses, status),
    )
    const names = listWords(parts.map(({ number }) => `#${number}`))
    const beside = isCompletionAsked(preview)
      ? tasksBeside(task, tasks.byProject[task.projectId]!.byId, tasks.statuses)
      : []
    const besideNames = listWords(beside.map(({ number }) => `#${number}`))
    const concerns = [
      without.length > 0 && `${describeReleasedTasks(without)}, without what isn't merged.`,
      besideNames &&
        `${besideNames} ${beside.length > 1 ? 'are' : 'is'} worked on in the same worktree. A merge takes that along, finished or not.`,
      isAtWork && 'Its agent is still at work, and what it does from now on stays behind.',
      names && `${names} ${parts.length > 1 ? 'belong to it and aren' : 'belongs to it and isn'}'t done.`,
    ].filter(text => typeof text === 'string' && text !== '') as string[]
    if (isCompletionAsked(preview)) {
      const question = (shown: TaskCompletionPreview, more: string[] = []) => {
        const warnings = [...more, ...shown.warnings, ...(warning ? [warning] : []), ...concerns]
        return { number: task.number, subject, work, preview: { ...shown, warnings }, mode }
      }
      const { envId } = placedTaskOf(task, tasks.byProject[task.projectId]!.byId) ?? task
      const work = { ...task, envId }
      const project = state.data.projects.find(({ id }) => id === task.projectId)
      const subject = [task.title, project?.name].filter(Boolean).join(' · ')
      let shown = preview
      let { status } = task
      let choice = await ask(question(shown))
      while (choice === 'run') {
        const now = await readPreview()
        const column = findTaskById(tasks, taskId)?.status ?? status
        if (workOf(now) === workOf(shown) && column === status) break
        const name = tasks.statuses.find(({ id }) => id === column)?.label ?? column
        // While the question was open, an agent or another device may have changed the task. The question is then shown again
        // with this news.
        const news = column === status ? CHANGED_MEANWHILE : `It was moved to ${name} since you read it.`
        shown = now
        status = column
        choice = await ask(question(now, [news]))
      }
      if (!completionLeavesWork(shown)) return choice
      // The choice is stored with the task. If the merge fails, a retry then merges, too.
      if (choice === 'run')
        await commands.updateTaskOverrides(taskId, { postCompletionAction: 'migrateToProject' })
      return choice === 'skip' && mode === 'approve' ? 'none' : choice
    }
    const moment = isAtWork ? 'while its agent works' : 'before its sub-tasks'
    const mayGoOn =
      !concerns.length ||
      (await askConfirmation({
        title: `Complete #${task.number} ${moment}?`,
        description: concerns.join(' '),
        confirmLabel: 'Complete anyway',
      }))
    if (mayGoOn !== true) return null
    const to = statusOfRole(tasks.statuses, 'done')?.id ?? ''
    requireStillIn(tasks.statuses, findTaskById(tasks, taskId) ?? task, { from: task.status, to })
    return 'none'
  }

  async function checkCompletion(taskId: string, warning?: string) {
    const checked = tasksBeingChecked as Set<string>
    checked.add(taskId)
    try {
      return await confirmTaskCompletion(taskId, 'move', warning)
    } finally {
      checked.delete(taskId)
    }
  }
  /** Completes the task. Undo moves it back, unless completing it has changed git. */
  async function finish(
    taskId: string,
    choice: TaskCompletionChoice | 'none',
    complete: () => Promise<Task>,
  ): Promise<Task> {
    const task = findTaskById(tasks, taskId)
    const done = statusOfRole(tasks.statuses, 'done')?.id
    if (task && done && choice !== 'run')
      return moveWithWayBack(state, task, { status: done }, complete, ({ status, ...place }) =>
        move(taskId, status, place, { isWayBack: true }),
      )
    const completed = await complete()
    if (choice !== 'run' || completed.workflow.completion?.state !== 'failed') return completed
    const { lastRefusal, message } = await commands.previewTaskCompletion(taskId)
    if (!lastRefusal || message === null) return completed
    // A hook has refused the commit. The question is shown again, with the reason beside the message.
    const next = await confirmTaskCompletion(taskId, 'retry')
    if (!next) return completed
    return finish(taskId, next, () =>
      next === 'skip'
        ? commands.completeTask(taskId, { runPostCompletion: false })
        : commands.retryTaskPostCompletion(taskId),
    )
  }

  /** Tells the user that the task wasn't moved. Its agent ended before the answer, and the result may matter for the decision. */
  function tellUnmoved(taskId: string): void {
    const task = findTaskById(tasks, taskId)
    const column = tasks.statuses.find(({ id }) => id === task?.status)?.label
    if (!task || !column) return
    useToastQueue().add({
      title: `#${task.number} wasn’t moved`,
      description: `Its agent ended before you answered. It is in ${column} now.`,
      icon: 'i-lucide-info',
    })
  }
  /** Asks whether to stop the task's agent. Resolves with "over" if the agent ended before the answer. */
  async function mayStopAgent(taskId: string): Promise<boolean | 'over'> {
    const question = (step: TaskWorkflowStep | null | undefined) => ({
      title: step ? `Stop the running ${step} agent?` : 'Stop the running agent?',
      confirmLabel: 'Stop and move',
      confirmColor: 'error' as const,
    })
    let isOver = false
    /** Returns the workflow with the running agent: the task's own, or that of a part if the task was split. */
    function findStep() {
      const task = findTaskById(tasks, taskId)
      const parts = task ? childTasksOf(task, tasks.byProject[task.projectId]!.byId) : []
      return [task ?? [], parts.filter(({ slice }) => slice)].flat().find(isTaskUnderWay)?.workflow
    }
    const first = findStep() ?? findTaskById(tasks, taskId)?.workflow
    const isConfirmed = await askConfirmation(question(first?.step), () => {
      const now = findStep()
      isOver = !now
      return now ? question(now.step) : null
    })
    return isConfirmed === true || (isOver && 'over')
  }
  async function move(
    taskId: string,
    status: string,
    options?: TaskMoveOptions,
    { isWayBack = false, warning = undefined as string | undefined } = {},
  ): Promise<Task | null> {
    const task = findTaskById(tasks, taskId)
    let agentStart = ''
    const completes = !!task && !isWayBack && isCompletion(tasks.statuses, task, status)
    if (task) {
      // Permissions are checked before the agent is stopped or a question is asked.
      const refusal = await refuseMove(task, status)
      if (refusal) throw new Error(refusal)
      // The agent is stopped before the question about the task's git changes, because it may still be changing files.
      if (completes && isTaskAtWork(task)) {
        const mayStop = await mayStopAgent(taskId)
        if (mayStop === 'over') tellUnmoved(taskId)
        if (mayStop !== true) return null
        await commands.stopTaskStep(taskId)
      }
      const choice = completes ? await checkCompletion(taskId, warning) : 'none'
      if (!choice || (warning && choice === 'none')) return null
      if (choice === 'run') return finish(taskId, choice, () => commands.completeTask(taskId))
      agentStart = await findAgentStart(task, status)
      if (agentStart && !(await mayLeaveWords(taskId, 'Start on'))) return null
    }
    const run = (chosen?: TaskMoveOptions) => {
      const moveTask = () => commands.moveTask(taskId, status, chosen)
      const now = findTaskById(tasks, taskId)
      if (isWayBack) return commands.moveTask(taskId, status, { ...chosen, isWayBack })
      if (!now) return moveTask()
      return moveWithWayBack(state, now, { status, agentStart }, moveTask, ({ status: from, ...place }) =>
        move(taskId, from, place, { isWayBack: true }),
      )
    }
    const unlessAtWork = (chosen?: TaskMoveOptions) =>
      run(chosen).catch((error: unknown) => {
        if (!isStepRunningError(error)) throw error
        return 'atWork' as const
      })
    let moved = await unlessAtWork({ ...options, ...(task && { from: task.status }) })
    if (moved !== 'atWork') return moved
    const mayStop = await mayStopAgent(taskId)
    if (mayStop === true) return run({ ...options, cancelRunningStep: true })
    if (!mayStop) return null
    // The agent has ended by itself, so the task can be moved. There are two exceptions: if another agent would start in the new
    // column, and if the task would be completed, because nobody was asked about the agent's work.
    if (!agentStart && !completes) moved = await unlessAtWork(options)
    if (moved !== 'atWork') return moved
    tellUnmoved(taskId)
    return null
  }

  return {
    finishTask: finish,
    mayLeaveWords: (taskId, verb) => mayLeaveWords(taskId, verb),
    confirmTaskCompletion: (taskId, mode) => confirmTaskCompletion(taskId, mode),
    moveTaskWithConfirmation: (taskId, status, options, warning) =>
      move(taskId, status, options, { warning }),
  }
}
