import type { Task } from '@shared/contract/task-records.ts'
import {
  flattenEffectiveTaskSettings,
  type FlatTaskSettings,
  inheritedTaskSettings,
} from '@shared/tasks/effective-settings.ts'
import {
  type TaskAction,
  taskActionPermissions,
  type TaskActionContext,
} from '@shared/tasks/task-permissions.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import type { Invoke } from '../service.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { patchOverrides } from '../tasks/patch-overrides.ts'
import type { Judges, Needed } from './judge.ts'
import type { KnownPlaces } from './known-places.ts'
import { runsHooks } from './project-hooks.ts'

type Extra = Partial<TaskActionContext>
interface Known {
  task: Task
  /** The settings that apply to the task, including its own. */
  settings: FlatTaskSettings | null
}

/** Decides which permissions a device needs to change tasks. The page hides actions by the same rules. */
export function createTaskJudges(
  invoke: Invoke,
  places: Pick<KnownPlaces, 'requireOpen'>,
  listProjects: () => readonly Project[],
) {
  async function contextOf(projectId: string): Promise<Pick<TaskActionContext, 'statuses' | 'projectTasks'>> {
    const [statuses, projectTasks] = await Promise.all([
      invoke('list_task_statuses', null),
      invoke('list_tasks', { projectId }),
    ])
    return { statuses, projectTasks }
  }
  async function judge(action: TaskAction, taskId: string, extra?: (known: Known) => Extra): Promise<Needed> {
    const task = (await invoke('get_task', { taskId }))?.task
    if (!task) return taskActionPermissions(action, { statuses: [] })
    // Agents may begin to work in the task's folder. A missing worktree is made again for that, so it is checked, too.
    const { cwd } = await invoke('resolve_task_env', { taskId })
    await places.requireOpen({ projectId: task.projectId, envId: worktreeEnvId(cwd) })
    const resolution = await invoke('get_effective_task_settings', { taskId })
    const known = { task, settings: flattenEffectiveTaskSettings(resolution) }
    const context = { ...(await contextOf(task.projectId)), task, project: inheritedTaskSettings(resolution) }
    const needed = taskActionPermissions(action, { ...context, ...extra?.(known) })
    const folder = listProjects().find(({ id }) => id === task.projectId)?.path
    const needsScripts = needed.includes('allowGitMutations') && !!folder && (await runsHooks(folder))
    return needsScripts ? [...needed, 'allowScripts'] : needed
  }
  const as =
    (action: TaskAction) =>
    ({ taskId }: { taskId: string }) =>
      judge(action, taskId)

  async function deciding({ proposalId }: { proposalId: string }): Promise<Needed> {
    for (const { id: projectId } of listProjects()) {
      const tasks = await invoke('list_tasks', { projectId })
      const asking = tasks.find(({ workflow }) => workflow.pendingProposalId === proposalId)
      if (asking) return judge('decideProposal', asking.id)
    }
    return taskActionPermissions('decideProposal', { statuses: [] })
  }
  const customizing = () => taskActionPermissions('customize', { statuses: [] })

  return {
    async create_task({ projectId, draft: { status, size, parentId } }) {
      const resolution = await invoke('get_effective_project_task_settings', { projectId })
      const project = flattenEffectiveTaskSettings(resolution)
      const context = { ...(await contextOf(projectId)), project, size, parentId }
      return taskActionPermissions('create', { ...context, ...(status && { status }) })
    },
    update_task: ({ taskId, patch }) =>
      judge('edit', taskId, () => (patch.size === undefined ? {} : { size: patch.size })),
    update_task_plan: as('edit'),
    update_task_overrides: ({ taskId, patch }) =>
      judge('overrides', taskId, ({ task }) => ({ overrides: patchOverrides(task.overrides, patch) })),
    move_task: ({ taskId, status }) => judge('move', taskId, () => ({ status })),
    set_task_blocked_by: as('setBlockers'),
    set_task_parent: ({ taskId, parentId }) => judge('setParent', taskId, () => ({ parentId })),
    async set_task_relations({ taskId, blockerIds, parentId }) {
      const changes = [
        ...(blockerIds ? [judge('setBlockers', taskId)] : []),
        ...(parentId === undefined ? [] : [judge('setParent', taskId, () => ({ parentId }))]),
      ]
      return (await Promise.all([judge('comment', taskId), ...changes])).flat()
    },
    create_task_env: as('createEnv'),
    delete_task: ({ taskId, deleteChildren }) => judge('delete', taskId, () => ({ deleteChildren })),
    link_ai_thread_to_task: as('discuss'),
    add_task_comment: as('comment'),
    stop_task_step: as('stopStep'),
    retry_task_step: as('retryStep'),
    approve_task_review: ({ taskId }) =>
      judge('approve', taskId, ({ settings }) => ({
        completes: settings?.autoCompleteOnApproval.value !== false,
      })),
    request_task_fixes: as('requestFixes'),
    complete_task: ({ taskId, runPostCompletion }) =>
      judge('complete', taskId, () => (runPostCompletion === false ? { runPostCompletion } : {})),
    retry_task_post_completion: as('retryCompletion'),
    commit_task_changes: as('aiCommit'),
    accept_task_slice_proposal: deciding,
    reject_task_slice_proposal: deciding,
    customize_task_workflow: customizing,
    reset_task_workflow: customizing,
  } satisfies Partial<Judges>
}
