/*
 * Turns the next action offered for a task into the matching command, with the question that has
 * to come first. Actions that complete a task go through `runWithCompletionConfirmation`, others
 * through `mayLeaveWords` or straight to the command. A cancelled question resolves with null and
 * runs nothing, while a failed command rejects, so callers can tell the two apart.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { toErrorMessage, toFailure, toKnownError } from '@shared/errors.ts'
import type { TaskAdvanceAction } from '@/model/tasks/task-advance.ts'
import type { TaskCompletionMode } from './completion-question.ts'
import type { TaskCommands } from './task-commands.ts'
import type { TaskMoveFlow } from './task-move-flow.ts'

type Store = Pick<
  TaskCommands,
  | 'approveTaskReview'
  | 'commitTaskChanges'
  | 'completeTask'
  | 'retryTaskStep'
  | 'retryTaskPostCompletion'
  | 'withdrawTaskApproval'
> &
  Pick<TaskMoveFlow, 'confirmTaskCompletion' | 'finishTask' | 'mayLeaveWords' | 'moveTaskWithConfirmation'>
type Outcome = Promise<Task | null>

/** Asks what to do with the task's git changes, then runs the command. Resolves with null if the user cancels. */
async function runWithCompletionConfirmation(
  store: Store,
  taskId: string,
  mode: TaskCompletionMode,
  run: () => Promise<Task>,
): Outcome {
  const choice = await store.confirmTaskCompletion(taskId, mode)
  if (!choice) return null
  // With 'skip', the task is completed without its post-completion work, whichever command the
  // caller passed as `run`.
  const complete = () =>
    choice === 'skip' ? store.completeTask(taskId, { runPostCompletion: false }) : run()
  // A retry goes through `finishTask` only for the choice 'run'. With 'skip' or another choice,
  // the command runs directly.
  return mode === 'retry' && choice !== 'run' ? complete() : store.finishTask(taskId, choice, complete)
}
/**
 * Puts the question about unsent words before the store's command of the same name, which doesn't
 * ask by itself.
 */
export async function retryTaskStep(store: Store, taskId: string): Outcome {
  return (await store.mayLeaveWords(taskId, 'Start on')) ? store.retryTaskStep(taskId) : null
}
export function retryTaskCompletion(store: Store, taskId: string): Outcome {
  return runWithCompletionConfirmation(store, taskId, 'retry', () => store.retryTaskPostCompletion(taskId))
}

export async function runTaskAdvance(
  store: Store,
  taskId: string,
  { kind, role, status }: TaskAdvanceAction,
): Outcome {
  switch (kind) {
    case 'move':
      return store.moveTaskWithConfirmation(taskId, status)
    case 'approve': {
      const approve = () => store.approveTaskReview(taskId)
      // An approval that leads to the done role also completes the task, so it needs the question
      // about git changes. An approval that leads to another step only asks about unsent words.
      if (role === 'done') return runWithCompletionConfirmation(store, taskId, 'approve', approve)
      return (await store.mayLeaveWords(taskId, 'Approve')) ? approve() : null
    }
    case 'complete':
      return runWithCompletionConfirmation(store, taskId, 'complete', () => store.completeTask(taskId))
    case 'withdraw':
      return store.withdrawTaskApproval(taskId)
    case 'retryCompletion':
      return retryTaskCompletion(store, taskId)
    case 'skipCompletion':
      return (await store.mayLeaveWords(taskId, 'Complete'))
        ? store.completeTask(taskId, { runPostCompletion: false })
        : null
    case 'aiCommit':
      // The commit can fail minutes after the press, because an agent writes its message.
      return store.commitTaskChanges(taskId).catch((error: unknown) => {
        // Keeps the other fields of the failure and replaces just its message, so that the text
        // names the action that failed.
        const message = `Could not commit the task's changes. ${toErrorMessage(error)}`
        throw toKnownError({ ...toFailure(error), message })
      })
  }
}
