import type { Task } from '@shared/contract/task-records.ts'
import { envShortLabel, worktreePathOfEnvId } from '@shared/project-envs.ts'
import { roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import { until } from '@vueuse/core'
import type { AppState } from '@/model/app/app-state.ts'
import { isWorktreeLeaving, linkedWorktreeKey } from '@/model/git/state.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { placedTaskOf } from '@/model/tasks/task-relations.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import type { ProjectEnvs } from '../workspace/base/project-envs.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { GitPaneOpeners } from '../workspace/panes/git-pane-openers.ts'

export type FinishedTaskStore = Pick<ProjectResolvers, 'getProjectById'> &
  Pick<ProjectEnvs, 'getProjectEnvs'> &
  Pick<GitPaneOpeners, 'openGitWorktreePaneInDedicatedTab'>

export const finishedTaskToast = (taskId: string): string => `finished-task:${taskId}`

/** Says where the work of a task lies that is done while its worktree stays: by default completing changes nothing in git. */
export function tellFinishedTask(
  state: AppState,
  store: FinishedTaskStore,
  before: Pick<Task, 'status' | 'workflow'> | undefined,
  task: Task,
): void {
  const { number, projectId, status, workflow } = task
  const isDone = (id: string) => roleOfStatus(state.tasks.statuses, id) === 'done'
  const place = placedTaskOf(task, state.tasks.byProject[projectId]?.byId ?? {})
  // The work on a part is merged with the whole, unless that was done before.
  const envId = place && (place.id === task.id || isDone(place.status)) ? place.envId : null
  const path = envId && worktreePathOfEnvId(envId)
  const project = store.getProjectById(projectId)
  if (!before || isDone(before.status) || !isDone(status) || !path || !project) return
  const { postCompletion: result } = workflow
  const isNews = JSON.stringify(result) !== JSON.stringify(before.workflow.postCompletion)
  // On a branch of its own, or there was nothing.
  if (isNews && result && !result.message) return
  if (isNews && result?.outcome === 'skipped') return
  const name = store.getProjectEnvs(projectId).find(({ id }) => id === envId)?.label ?? envShortLabel(envId)
  const open = () =>
    void store.openGitWorktreePaneInDedicatedTab(
      projectId,
      project.path,
      path,
      `Worktree · ${project.name} · ${name}`,
    )
  const stays = isNews && result?.message
  const tell = () =>
    useToastQueue().add({
      id: finishedTaskToast(task.id),
      title: stays ? `#${number} is done and merged.` : `#${number} is done.`,
      description: stays
        ? `${stays.charAt(0).toUpperCase()}${stays.slice(1)}.`
        : `Its worktree ${name} stays, with whatever isn't merged yet.`,
      icon: 'i-lucide-split',
      actions: [{ label: 'Open worktree', color: 'neutral', variant: 'outline', onClick: open }],
    })
  // A merge that is under way may take it along; right after its end the list of worktrees knows.
  const isBusy = () => state.git.busyWorktreeKeys.has(linkedWorktreeKey(projectId, path))
  if (!isBusy()) return void tell()
  void until(isBusy)
    .toBe(false)
    .then(() =>
      setTimeout(() => {
        const isStillDone = isDone(findTaskById(state.tasks, task.id)?.status ?? '')
        if (isStillDone && !isWorktreeLeaving(state, projectId, path)) tell()
      }),
    )
}
