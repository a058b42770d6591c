import type { Task, TaskCompletionPreview } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { flattenEffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { missingTaskActionPermissions } from '@shared/tasks/task-permissions.ts'
import { roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { completionPreviewHasEffect } from '@/model/tasks/completion-texts.ts'
import { startsAgentIn } from '@/model/tasks/task-advance.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { askConfirmation } from '../app/confirmation.ts'
import { resolveTaskAccess } from './task-access.ts'
import type { TaskCommands, TaskMoveOptions } from './task-commands.ts'

/** For what a completion is asked. */
export type TaskCompletionMode = 'approve' | 'move' | 'complete' | 'retry'
/** With the git work that follows, without it, or not at all. */
export type TaskCompletionChoice = 'run' | 'skip' | null
interface CompletionQuestion {
  number: number
  preview: TaskCompletionPreview
  mode: TaskCompletionMode
}
type AskCompletion = (question: CompletionQuestion) => Promise<TaskCompletionChoice>

let askCompletion: AskCompletion | undefined
/** The shell hands over the dialog: the store itself knows no components. */
export function setTaskCompletionPresenter(presenter: AskCompletion): void {
  askCompletion = presenter
}

export interface TaskMoveFlow {
  /** "none" when there is nothing to ask. */
  confirmTaskCompletion: (taskId: string, mode: TaskCompletionMode) => Promise<TaskCompletionChoice | 'none'>
  /** Asks where somebody has written instructions for the task's next round and not sent them. */
  mayLeaveInstructions: (taskId: string, verb: 'Approve' | 'Complete') => Promise<boolean>
  /** Null when the person thought better of it. */
  moveTaskWithConfirmation: (
    taskId: string,
    status: string,
    options?: TaskMoveOptions,
    /** What else the person must know before a completion; without their word nothing moves then. */
    warning?: string,
  ) => Promise<Task | null>
}

export const isStepRunningError = (error: unknown): boolean =>
  toErrorMessage(error).startsWith('stepRunning:')

export function createTaskMoveFlow(
  state: AppState,
  commands: Pick<
    TaskCommands,
    'moveTask' | 'completeTask' | 'previewTaskCompletion' | 'getEffectiveProjectTaskSettings'
  >,
): TaskMoveFlow {
  const { tasks } = state

  /** Why a paired device may not move the task there. */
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

  /** In any pane, and neither saved nor sent. */
  const isWriting = (taskId: string, field: string) =>
    state.paneDrafts.some(
      ({ path: [kind, id, , ...rest] }) => kind === 'task' && id === taskId && rest.join('.') === field,
    )
  async function mayStartAgent(task: Task, status: string): Promise<boolean> {
    const texts = [
      ['plan', 'plan'],
      ['body', 'description'],
    ] as const
    const text = texts.find(([part]) => isWriting(task.id, `${part}.text`))?.[1]
    if (!text) return true
    const settings = await commands.getEffectiveProjectTaskSettings(task.projectId).catch(() => null)
    const project = flattenEffectiveTaskSettings(settings)
    if (!startsAgentIn(status, task, { statuses: tasks.statuses, project })) return true
    const answer = await askConfirmation({
      title: `Start on #${task.number} without your changes?`,
      description: `You are editing its ${text} and haven't saved it yet. The agent reads the saved one.`,
      confirmLabel: 'Start anyway',
    })
    return answer === true
  }
  async function mayLeaveInstructions(taskId: string, verb: 'Approve' | 'Complete'): Promise<boolean> {
    if (!isWriting(taskId, 'fix-instructions')) return true
    const answer = await askConfirmation({
      title: `${verb} #${findTaskById(tasks, taskId)?.number} without your instructions?`,
      description: "You wrote instructions for its next round and haven't sent them yet.",
      confirmLabel: `${verb} anyway`,
    })
    return answer === true
  }

  async function confirmTaskCompletion(taskId: string, mode: TaskCompletionMode, warning?: string) {
    if (!askCompletion) return 'none'
    const task = findTaskById(tasks, taskId)
    if (!task) throw new Error("This task isn't loaded")
    if (!(await mayLeaveInstructions(taskId, 'Complete'))) return null
    const preview = await commands.previewTaskCompletion(taskId).catch((error: unknown) => {
      throw new Error(`Couldn't check what completing does: ${toErrorMessage(error)}`)
    })
    const warnings = [...preview.warnings, ...(warning ? [warning] : [])]
    return completionPreviewHasEffect(preview)
      ? askCompletion({ number: task.number, preview: { ...preview, warnings }, mode })
      : 'none'
  }

  return {
    mayLeaveInstructions,
    confirmTaskCompletion: (taskId, mode) => confirmTaskCompletion(taskId, mode),
    async moveTaskWithConfirmation(taskId, status, options, warning) {
      const task = findTaskById(tasks, taskId)
      if (task) {
        const isCompletion =
          roleOfStatus(tasks.statuses, task.status) === 'humanReview' &&
          roleOfStatus(tasks.statuses, status) === 'done'
        const choice = isCompletion ? await confirmTaskCompletion(taskId, 'move', warning) : 'none'
        if (!choice || (warning && choice === 'none')) return null
        if (choice === 'run') return commands.completeTask(taskId)
        const refusal = await refuseMove(task, status)
        if (refusal) throw new Error(refusal)
        if (!(await mayStartAgent(task, status))) return null
      }
      try {
        return await commands.moveTask(taskId, status, options)
      } catch (error) {
        if (!isStepRunningError(error)) throw error
      }
      const step = findTaskById(tasks, taskId)?.workflow.step
      const isConfirmed = await askConfirmation({
        title: step ? `Stop the running ${step} agent?` : 'Stop the running agent?',
        confirmLabel: 'Stop and move',
        confirmColor: 'error',
      })
      if (isConfirmed !== true) return null
      return commands.moveTask(taskId, status, { ...options, cancelRunningStep: true })
    },
  }
}
