import type { Task, TaskPullRequestRef } from '@shared/contract/task-records.ts'
import { roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import { isSamePull, linkPull } from './task-pulls.ts'
import type { TaskRecords } from './task-records.ts'
import { TASK_STATUSES } from './task-statuses.ts'
import type { TaskCompletion } from './workflow/task-completion.ts'
import type { TaskPlaces } from './workflow/task-places.ts'

/** What tasks want to hear of pull requests. */
export interface PullListener {
  opened: (cwd: string, pull: TaskPullRequestRef) => void
  /** May be told more than once. */
  merged: (pull: TaskPullRequestRef) => void
}

/** Ties tasks to the pull requests of their worktrees, and ends those that only waited for the merge. */
export function followPulls(
  records: TaskRecords,
  places: TaskPlaces,
  completion: Pick<TaskCompletion, 'complete'>,
): PullListener {
  const listTasks = (): Task[] =>
    records.store.listProjects().flatMap(projectId => [...records.tasksOf(projectId).values()])
  return {
    opened(cwd, pull) {
      for (const task of listTasks())
        if (places.worktreeOf(task) === cwd && places.ownerOf(task).id === task.id)
          records.edit(task.projectId, edit => linkPull(edit, task.id, pull, 'system'))
    },
    merged(pull) {
      for (const { id, pullRequests, status } of listTasks()) {
        // Of several the others may still be open.
        const isIts = pullRequests?.length === 1 && isSamePull(pullRequests[0]!, pull)
        if (!isIts || roleOfStatus(TASK_STATUSES, status) !== 'humanReview') continue
        completion
          .complete(id, false)
          .catch(error => console.error('[tasks] a task could not follow its pull request:', error))
      }
    },
  }
}
