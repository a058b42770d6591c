/*
 * Brings the page's task and git data up to date when the backend reports changes to tasks, their
 * timelines or their proposals. Each handler writes the change into the shared `AppState`; the
 * task and timeline handlers then decide whether git data has become outdated as well. Those git
 * reloads run in the background, and only for projects whose data is already in the state. Tabs of
 * vanished worktrees are closed last, once the new list has arrived.
 */
import { attempt } from '../app/attempt.ts'
import type { EventPayload } from '@shared/contract/index.ts'
import type { Task, TaskTimelineEntry } from '@shared/contract/task-records.ts'
import { taskAccessCanWrite } from '@shared/tasks/task-permissions.ts'
import { isTaskAtWork } from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import {
  applyTaskChanges,
  applyTaskProposalUpserts,
  applyTaskTimelineChanges,
  findTaskById,
} from '@/model/tasks/task-changes.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { TabOperations } from '../workspace/tabs/tab-operations.ts'
import type { RepositoryReads } from '../git/repository-reads.ts'
import { resolveTaskAccess } from './task-access.ts'
import { noteTaskWorktree } from './task-commands.ts'
import type { TaskDeletion } from './task-deletion.ts'
import type { TaskLoaders } from './task-loaders.ts'

type Store = Pick<ProjectResolvers, 'getProjectById'> &
  Pick<TabOperations, 'closeDeletedGitWorktreeTabs'> &
  Pick<RepositoryReads, 'refreshGitLinkedWorktrees' | 'refreshGitStatusAfterMutation'>
export interface TaskEventHandlers {
  applyTasksChangedEvent: (change: EventPayload<'tasks:changed'>) => void
  applyTaskTimelineChangedEvent: (change: EventPayload<'task-timeline:changed'>) => void
  applyTaskSliceProposalsChangedEvent: (change: EventPayload<'task-slice-proposals:changed'>) => void
}

/** Closes tabs that show the changes of a deleted worktree, as after any merge. The active tab stays open. */
function closeGoneWorktrees({ activeTabId, git, tabs }: AppState, store: Store, projectId: string): void {
  const isThere = (path: string) => git.linkedWorktrees[projectId]?.some(known => known.path === path)
  for (const { id, root } of tabs) {
    const shown = root?.kind === 'terminal' && id !== activeTabId ? root.binding : null
    // The project is compared first because `isThere` only knows the worktrees of `projectId`.
    // Without that, tabs of other projects would count as gone.
    if (shown?.kind === 'gitWorktree' && shown.projectId === projectId && !isThere(shown.worktreePath))
      store.closeDeletedGitWorktreeTabs(shown.worktreePath)
  }
}

/**
 * A project without a list in the state is skipped. Closing tabs has to wait for the reload, since
 * `closeGoneWorktrees` compares them with the list in `state.git`.
 */
function refreshWorktrees(state: AppState, store: Store, projectId: string): void {
  if (state.git.linkedWorktrees[projectId])
    void store.refreshGitLinkedWorktrees(projectId).then(() => closeGoneWorktrees(state, store, projectId))
}

/** Completing a task may merge its work. Reloads the git data that this has changed. */
function refreshAfterCompletion(
  state: AppState,
  store: Store,
  taskId: string,
  entries: readonly TaskTimelineEntry[],
): void {
  const results = entries.flatMap(({ event }) => (event?.kind === 'postCompletionFinished' ? [event] : []))
  // A failed `migrateToProject` without `committedFiles` doesn't count as a changed folder. If it
  // names a `branch`, the worktrees are still reloaded below, but the git status isn't.
  const changedFolder = results.some(
    ({ action, outcome, committedFiles }) =>
      committedFiles !== undefined || (action === 'migrateToProject' && outcome === 'succeeded'),
  )
  const projectId = findTaskById(state.tasks, taskId)?.projectId
  if (!projectId || !(changedFolder || results.some(({ branch }) => branch))) return
  refreshWorktrees(state, store, projectId)
  if (changedFolder && state.git.repoSnapshots[projectId])
    void store.refreshGitStatusAfterMutation(projectId, { withWorktree: true })
}

/** Whether an agent works in a worktree that is listed as missing. Its step must have created the folder again. */
const worksInGoneFolder = ({ git }: AppState, task: Task): boolean =>
  isTaskAtWork(task) &&
  !!git.linkedWorktrees[task.projectId]?.some(({ path, prunable }) => prunable && task.envId === `wt:${path}`)

export function createTaskEventHandlers(
  state: AppState,
  store: Store,
  loaders: Pick<TaskLoaders, 'refreshTaskTimelineReports'>,
  deletion: Pick<TaskDeletion, 'offerSlicePlanDeletionUndo'>,
): TaskEventHandlers {
  // Taken once for all handlers, so `state.tasks` must be changed in place. After a replacement,
  // they would still write to the old object.
  const { tasks } = state
  return {
    applyTasksChangedEvent(change) {
      // Must be determined before `applyTaskChanges`, because `findTaskById` has to return the
      // task as it was. For example, a task stored with `wt:/a` that now arrives without an
      // `envId` counts as moved.
      const moved = change.upserted.filter(
        task =>
          (!task.envId && findTaskById(tasks, task.id)?.envId?.startsWith('wt:')) ||
          worksInGoneFolder(state, task),
      )
      for (const task of change.upserted) noteTaskWorktree(state, store, task)
      applyTaskChanges(tasks, change)
      // Most tasks that were changed elsewhere have lost their worktree, so the lists of worktrees are reloaded, too.
      for (const projectId of new Set(moved.map(task => task.projectId)))
        refreshWorktrees(state, store, projectId)
    },
    applyTaskTimelineChangedEvent(change) {
      const { taskId, upserted } = change
      applyTaskTimelineChanges(tasks, change)
      if (taskAccessCanWrite(resolveTaskAccess(state.settings)))
        deletion.offerSlicePlanDeletionUndo(taskId, upserted)
      // A timeline that isn't loaded has no reports to renew. The reload isn't awaited, so the git
      // refresh below starts without it.
      if (tasks.timelines[taskId]?.loaded && upserted.some(({ event }) => event?.kind === 'reviewVerdict'))
        void attempt(state, loaders.refreshTaskTimelineReports(taskId))
      refreshAfterCompletion(state, store, taskId, upserted)
    },
    applyTaskSliceProposalsChangedEvent: change => applyTaskProposalUpserts(tasks, change),
  }
}
