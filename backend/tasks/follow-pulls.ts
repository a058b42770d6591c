import type { Task, TaskPullRequestRef } from '@shared/contract/task-records.ts'
import { isDoneStatus, isTaskAtWork, roleOfStatus, statusOfRole } from '@shared/tasks/workflow-rules.ts'
import { moveAndReset } from './move-task.ts'
import { isSamePull, linkPull, listOtherNames, renamePull } from './task-pulls.ts'
import type { TaskRecords } from './task-records.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'
import type { TaskCompletion } from './workflow/task-completion.ts'
import { WORKTREE } from './workflow/task-places.ts'

export interface PullListener {
  opened: (cwd: string, pull: TaskPullRequestRef) => void
  /**
   * Called when a pull request was merged, sometimes more than once for the same one. `isAlsoCalled` asks the forge if the
   * repository also has another name, because it may have been renamed.
   */
  merged: (pull: TaskPullRequestRef, isAlsoCalled: (repoFullName: string) => Promise<boolean>) => void
}

const isInReview = ({ status }: Task) => roleOfStatus(TASK_STATUSES, status) === 'humanReview'

/** Links tasks to the pull requests of their worktrees. A task in review is completed once its pull request is merged. */
export function followPulls(
  records: TaskRecords,
  completion: Pick<TaskCompletion, 'complete'>,
): PullListener {
  const listTasks = (): Task[] =>
    records.store.listProjects().flatMap(projectId => [...records.tasksOf(projectId).values()])
  function completeMerged(pull: TaskPullRequestRef): void {
    for (const task of listTasks()) {
      const { pullRequests } = task
      // A task with several pull requests isn't completed, because others may still be open.
      const isOnlyPull = pullRequests?.length === 1 && isSamePull(pullRequests[0]!, pull)
      if (!isOnlyPull || !isInReview(task)) continue
      completion
        .complete(task.id, false)
        .catch(error => console.error('[tasks] a task could not follow its pull request:', error))
    }
  }
  return {
    opened(cwd, pull) {
      for (const task of listTasks())
        if (task.envId === WORKTREE + cwd)
          records.edit(task.projectId, edit => {
            linkPull(edit, task.id, pull, 'system')
            // An open pull request puts its task into review. Merging it then completes the task.
            if (!isTaskAtWork(task) && !isDoneStatus(TASK_STATUSES, task.status) && !isInReview(task))
              moveAndReset(edit, task.id, statusOfRole(TASK_STATUSES, 'humanReview')!.id)
          })
    },
    merged(pull, isAlsoCalled) {
      completeMerged(pull)
      const waiting = listTasks().filter(isInReview)
      for (const name of listOtherNames(waiting, pull))
        isAlsoCalled(name)
          .then(isSame => {
            if (!isSame) return
            renamePull(records, listTasks(), { ...pull, repoFullName: name }, pull)
            completeMerged(pull)
          })
          .catch(error => console.error(`[tasks] ${name} could not be compared with a new name:`, error))
    },
  }
}
