/*
 * Decides whether a task's latest post-completion result deserves a toast, and builds it. The task
 * before the change is compared with the task after it, so repeated updates with the same result
 * stay silent. A toast needs a successful migration with a message, a worktree path and a known
 * project; its button opens that worktree in a dedicated tab.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { envShortLabel, worktreePathOfEnvId } from '@shared/project-envs.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import type { ProjectEnvs } from '../workspace/base/project-envs.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { GitPaneOpeners } from '../workspace/panes/git-pane-openers.ts'

export type FinishedTaskStore = Pick<ProjectResolvers, 'getProjectById'> &
  Pick<ProjectEnvs, 'getProjectEnvs'> &
  Pick<GitPaneOpeners, 'openGitWorktreePaneInDedicatedTab'>

export const finishedTaskToast = (taskId: string): string => `finished-task:${taskId}`

/**
 * After a merge, shows a toast that says why the task's worktree was kept. If the task wasn't merged, its card says so instead.
 */
export function tellFinishedTask(
  state: AppState,
  store: FinishedTaskStore,
  before: Pick<Task, 'workflow'> | undefined,
  { envId, id, number, projectId, workflow: { postCompletion } }: Task,
): void {
  // Without a result, all three are undefined and the check below returns.
  const { action, message, outcome } = postCompletion ?? {}
  // Compares by content, since an update may bring a new object with equal values. With no earlier
  // task, an existing result counts as news.
  const isNews = JSON.stringify(postCompletion) !== JSON.stringify(before?.workflow.postCompletion)
  const path = envId && worktreePathOfEnvId(envId)
  const project = store.getProjectById(projectId)
  if (!isNews || action !== 'migrateToProject' || outcome !== 'succeeded' || !message || !path || !project)
    return
  const name = store.getProjectEnvs(projectId).find(env => env.id === envId)?.label ?? envShortLabel(envId)
  const open = () =>
    void store.openGitWorktreePaneInDedicatedTab(
      projectId,
      project.path,
      path,
      `Worktree · ${project.name} · ${name}`,
    )
  // The message is made a sentence: "files were left" becomes "Files were left."
  useToastQueue().add({
    id: finishedTaskToast(id),
    title: `#${number} is done and merged.`,
    description: `${message.charAt(0).toUpperCase()}${message.slice(1)}.`,
    icon: 'i-lucide-split',
    actions: [{ label: 'Open worktree', color: 'neutral', variant: 'outline', onClick: open }],
  })
}
