/*
 * Sends task commands to the backend and brings the replies into the app state. A changed task
 * passes through `take`, which first tells the git views about a new worktree and then stores the
 * task; a comment passes through `takeEntry`. Around this, some commands do more: a move shows its
 * result early, commands that may complete a task report on it, and edits of texts offer Undo.
 * Queries return the reply without touching the state.
 */
import type {
  Task,
  TaskCompletionPreview,
  TaskDraft,
  TaskPullRequestRef,
  TaskTimelineEntry,
} from '@shared/contract/task-records.ts'
import type { CommandName, CommandPayload } from '@shared/contract/index.ts'
import type { TaskFixFinding, TaskOverridesPatch, SliceEdit } from '@shared/contract/tasks.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import { planText } from '@shared/tasks/plan-text.ts'
import { isTaskAtWork } from '@shared/tasks/workflow-rules.ts'
import type { AppState } from '@/model/app/app-state.ts'
import {
  applyTaskTimelineChanges,
  findTaskById,
  forgetProjectTasks,
  moveTaskOptimistically,
  type TaskPlace,
  upsertLoadedTask,
} from '@/model/tasks/task-changes.ts'
import { describeTask } from '@/model/tasks/task-display.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { ShowUndoToast } from '../app/undo-toasts.ts'
import { markGitWorktreeChanged } from '../git/cwd-revisions.ts'
import { listNewWorktree } from '../git/new-worktrees.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { RepositoryReads } from '../git/repository-reads.ts'
import { offerReplacedTexts } from './replaced-texts.ts'
import { type FinishedTaskStore, tellFinishedTask } from './tell-finished-task.ts'
import { runTaskCommandWithEnvCheck } from './env-space-check.ts'

/**
 * By the time this resolves, the task from the reply is already in the state, so callers needn't
 * store it themselves.
 */
type Changed = Promise<Task>
export interface TaskMoveOptions extends Omit<TaskPlace, 'status'> {
  cancelRunningStep?: boolean
  /** Whether the move is undone, so that the task returns to its former column. */
  isWayBack?: boolean
  /** The column from which the user moved the task. If the task is in another column by now, the move is refused. */
  from?: string
}

export interface TaskCommands {
  createTask: (projectId: string, draft: TaskDraft) => Changed
  /** Changes a task. `over` is the text that the user saw: if somebody has changed it meanwhile, the command fails. */
  updateTask: (
    taskId: string,
    patch: CommandPayload<'update_task'>['patch'],
    over?: CommandPayload<'update_task'>['over'],
  ) => Changed
  moveTask: (taskId: string, status: string, options?: TaskMoveOptions) => Changed
  stopTaskStep: (taskId: string) => Changed
  retryTaskStep: (taskId: string) => Changed
  approveTaskReview: (taskId: string) => Changed
  withdrawTaskApproval: (taskId: string) => Changed
  requestTaskFixes: (taskId: string, findings: TaskFixFinding[]) => Changed
  completeTask: (taskId: string, options?: { runPostCompletion?: boolean }) => Changed
  retryTaskPostCompletion: (taskId: string) => Changed
  commitTaskChanges: (taskId: string) => Changed
  previewTaskCompletion: (taskId: string) => Promise<TaskCompletionPreview>
  setTaskBlockedBy: (taskId: string, blockerIds: string[]) => Changed
  setTaskParent: (taskId: string, parentId: string | null) => Changed
  /** Sets the task's parent and the tasks that block it. What is omitted stays unchanged. */
  setTaskRelations: (
    taskId: string,
    relations: Omit<CommandPayload<'set_task_relations'>, 'taskId'>,
  ) => Changed
  addTaskComment: (taskId: string, body: string, attachments?: string[]) => Promise<TaskTimelineEntry>
  editTaskComment: (
    entryId: string,
    body: string,
    attachments?: string[],
    over?: string,
  ) => Promise<TaskTimelineEntry>
  updateTaskPlan: (taskId: string, markdown: string, over?: string) => Changed
  updateTaskOverrides: (taskId: string, patch: TaskOverridesPatch) => Changed
  getEffectiveTaskSettings: (taskId: string) => Promise<EffectiveTaskSettings>
  getEffectiveProjectTaskSettings: (projectId: string) => Promise<EffectiveTaskSettings>
  setTaskEnv: (taskId: string, envId: string | null) => Changed
  createTaskEnv: (taskId: string) => Promise<{ task: Task; worktree: GitLinkedWorktree }>
  resolveTaskEnv: (taskId: string) => Promise<{ cwd: string }>
  linkAiThreadToTask: (threadId: string, taskId: string) => Promise<void>
  linkTaskPullRequest: (taskId: string, pullRequest: TaskPullRequestRef) => Changed
  unlinkTaskPullRequest: (taskId: string, pullRequest: TaskPullRequestRef) => Changed
  tasksForPullRequest: (pullRequest: TaskPullRequestRef) => Promise<Task[]>
  findTaskForWorktree: (cwd: string) => Promise<Task | null>
  listTaskPullRequestTemplates: (projectId: string) => Promise<{ path: string }[]>
  acceptSliceProposal: (proposalId: string, edits: SliceEdit[]) => Changed
  rejectSliceProposal: (proposalId: string, comment: string, edits: SliceEdit[]) => Changed
  openProjectTaskSettings: (projectId: string) => void
  closeProjectTaskSettings: () => void
  forgetTaskProject: (projectId: string) => void
}

/**
 * Maps each command to its own name if its payload has a `taskId`, and to never otherwise. Never
 * vanishes from the union, so just the names of commands about one task remain.
 */
type TaskCommand = {
  [N in CommandName]: CommandPayload<N> extends { taskId: string } ? N : never
}[CommandName]

/** Adds the task's worktree to the git views. The backend has created it, so they don't know it yet. */
export function noteTaskWorktree(
  state: AppState,
  store: Pick<ProjectResolvers, 'getProjectById'> & Pick<RepositoryReads, 'refreshGitLinkedWorktrees'>,
  task: Task,
): void {
  // Compares with the task that is still in the state, so this must run before the new one is
  // stored. Afterwards both would have the same `envId`, and no new worktree would be noticed.
  if (!task.envId?.startsWith('wt:') || findTaskById(state.tasks, task.id)?.envId === task.envId) return
  // Cuts off the prefix: 'wt:/work/fix' gives the path '/work/fix'.
  const path = task.envId.slice(3)
  if (state.git.linkedWorktrees[task.projectId]?.some(worktree => worktree.path === path)) return
  const project = store.getProjectById(task.projectId)
  if (!project) return
  listNewWorktree(state, project.id, path)
  markGitWorktreeChanged(project.path)
  // Not awaited, so that the command doesn't have to wait for git before it returns the task.
  void store.refreshGitLinkedWorktrees(project.id)
}

export function createTaskCommands(
  state: AppState,
  store: Pick<RepositoryReads, 'refreshGitLinkedWorktrees'> & FinishedTaskStore,
  showUndoToast: ShowUndoToast,
): TaskCommands {
  // The functions below hold on to this object, so `state.tasks` has to be changed in place. If it
  // were replaced, replies would go into the old one.
  const { tasks } = state

  function take(task: Task): Task {
    // Has to come before the task is stored, because it detects a new worktree by the difference
    // to the stored task.
    noteTaskWorktree(state, store, task)
    upsertLoadedTask(tasks, task)
    return task
  }
  // The type only checks that the payload has a `taskId`. The reply is cast, so use this just for
  // commands that reply with a task; `create_task_env`, for example, replies with an object around
  // it.
  async function runTaskMutation<N extends TaskCommand>(command: N, payload: CommandPayload<N>): Changed {
    return take((await invokeBackend(command, payload as never)) as Task)
  }
  /** Runs a command that may complete the task. If the task's worktree was kept, a toast says why. */
  async function finishing(taskId: string, run: () => Changed): Changed {
    // Read before the command, since the reply replaces the task in the state. If the task wasn't
    // loaded, there is nothing to compare with and no message is shown. If the command fails, the
    // error passes through.
    const { workflow } = findTaskById(tasks, taskId) ?? {}
    const task = await run()
    if (workflow) tellFinishedTask(state, store, { workflow }, task)
    return task
  }
  // Gives the column in which the user sees the task, for the backend to compare with its own. For
  // a task that isn't loaded, the field is left out instead of being sent as undefined.
  function seenIn(taskId: string): { from?: string } {
    const task = findTaskById(tasks, taskId)
    return task ? { from: task.status } : {}
  }
  function takeEntry(entry: TaskTimelineEntry): TaskTimelineEntry {
    applyTaskTimelineChanges(tasks, { taskId: entry.taskId!, upserted: [entry], removedIds: [] })
    return entry
  }

  return {
    createTask: async (projectId, draft) => take(await invokeBackend('create_task', { projectId, draft })),
    async updateTask(taskId, patch, over) {
      // Limits a task to the fields that the patch changes. With the patch { title: 'B' },
      // `before` is { title: 'A' } and has no body, so the description can't count as replaced
      // text and Undo doesn't touch it.
      const pick = (from: Partial<Task>): Partial<Task> =>
        Object.fromEntries(Object.keys(patch).map(key => [key, from[key as keyof Task]]))
      const before = pick(findTaskById(tasks, taskId) ?? {})
      const task = await runTaskMutation('update_task', { taskId, patch, over })
      const { body, title } = task
      const texts = [
        { name: 'title', before: before.title, after: title },
        { name: 'description', before: before.body, after: body },
      ]
      // Undo puts back all fields of the patch, not just the texts. As `over` it sends the title
      // or body that was just saved, so it fails if somebody has changed that text since. It calls
      // the mutation directly and therefore offers no further Undo.
      const undo = () =>
        runTaskMutation('update_task', { taskId, patch: before, over: pick({ body, title }) })
      // A toast appears only if old text is gone: from "Fix login" to "Fix login page" nothing is
      // lost, but from "Fix login" to "Fix logout" it is.
      offerReplacedTexts(showUndoToast, texts, { of: describeTask(task), undo })
      return task
    },
    moveTask: (taskId, status, { beforeTaskId = null, afterTaskId = null, ...how } = {}) =>
      finishing(taskId, async () => {
        // Must be read before the optimistic move, which gives the task its new column. Read
        // later, `from` would name the target.
        const seen = seenIn(taskId)
        const endMove = moveTaskOptimistically(tasks, taskId, { status, beforeTaskId, afterTaskId })
        try {
          // The order matters: a `from` given by the caller replaces the column seen now. If the
          // user began to drag in one column and the task has moved meanwhile, the backend gets
          // the column where the drag began. The flags are left out unless they are set.
          const payload = {
            taskId,
            status,
            beforeTaskId,
            afterTaskId,
            ...seen,
            ...(how.from && { from: how.from }),
            ...(how.cancelRunningStep && { cancelRunningStep: true as const }),
            ...(how.isWayBack && { isWayBack: true as const }),
          }
          // The reply is stored before the finally block ends the optimistic move, so the task has
          // its confirmed place by then.
          return take(await runTaskCommandWithEnvCheck(state, 'move_task', payload))
        } finally {
          // Runs after a failure too, so that a refused move doesn't stay on the screen as if it
          // had worked. There may be no move to end, hence the optional call.
          endMove?.()
        }
      }),
    stopTaskStep(taskId) {
      const task = findTaskById(tasks, taskId)
      // Names the run that the user sees, but only while the task is at work. Otherwise the field
      // is omitted.
      const runId = task && isTaskAtWork(task) && task.workflow.runId
      return runTaskMutation('stop_task_step', { taskId, ...(runId && { runId }) })
    },
    // Goes through the environment check instead of `runTaskMutation`, as moving a task and
    // creating its environment do, so it has to call `take` itself.
    retryTaskStep: async taskId =>
      take(await runTaskCommandWithEnvCheck(state, 'retry_task_step', { taskId })),
    approveTaskReview: taskId => finishing(taskId, () => runTaskMutation('approve_task_review', { taskId })),
    withdrawTaskApproval: taskId => runTaskMutation('withdraw_task_approval', { taskId }),
    requestTaskFixes: (taskId, findings) => runTaskMutation('request_task_fixes', { taskId, findings }),
    // `runPostCompletion` is sent only when it is false; true and undefined give the same payload.
    // The column is sent along, as for a move.
    completeTask: (taskId, { runPostCompletion } = {}) =>
      finishing(taskId, () =>
        runTaskMutation('complete_task', {
          taskId,
          ...seenIn(taskId),
          ...(runPostCompletion === false && { runPostCompletion }),
        }),
      ),
    retryTaskPostCompletion: taskId =>
      finishing(taskId, () => runTaskMutation('retry_task_post_completion', { taskId })),
    commitTaskChanges: taskId => runTaskMutation('commit_task_changes', { taskId }),
    previewTaskCompletion: taskId => invokeBackend('preview_task_completion', { taskId }),
    setTaskBlockedBy: (taskId, blockerIds) => runTaskMutation('set_task_blocked_by', { taskId, blockerIds }),
    setTaskParent: (taskId, parentId) => runTaskMutation('set_task_parent', { taskId, parentId }),
    setTaskRelations: (taskId, relations) => runTaskMutation('set_task_relations', { taskId, ...relations }),
    addTaskComment: async (taskId, body, attachments = []) =>
      takeEntry(await invokeBackend('add_task_comment', { taskId, body, attachments })),
    async editTaskComment(entryId, body, attachments, over) {
      // The caller gives no task, so all loaded timelines are searched for the entry. If it isn't
      // in any, the former text is unknown and no Undo is offered.
      const entries = Object.values(tasks.timelines).flatMap(timeline => timeline.entries)
      const former = entries.find(({ id }) => id === entryId)
      const edit = async (text: string, images: string[] | undefined, seen: string | undefined) =>
        takeEntry(
          await invokeBackend('edit_task_comment', { entryId, body: text, attachments: images, over: seen }),
        )
      const entry = await edit(body, attachments, over)
      const before = former?.body
      // The former text can't be missing when this runs, because the toast is shown only if there
      // was text before. The new body is sent as the text last seen, so Undo fails if the comment
      // was edited again.
      const undo = () => edit(before!, former?.attachments, body)
      const of = describeTask(findTaskById(tasks, entry.taskId!))
      offerReplacedTexts(showUndoToast, [{ name: 'comment', before, after: body }], { of, undo })
      return entry
    },
    async updateTaskPlan(taskId, markdown, over) {
      // Taken before the command, since the reply replaces the stored plan. Both sides are
      // compared as the text that `planText` makes, which is also what Undo sends back as
      // markdown.
      const before = planText(findTaskById(tasks, taskId)?.plan)
      const task = await runTaskMutation('update_task_plan', { taskId, markdown, over })
      const after = planText(task.plan)
      const undo = () => runTaskMutation('update_task_plan', { taskId, markdown: before, over: after })
      offerReplacedTexts(showUndoToast, [{ name: 'plan', before, after }], { of: describeTask(task), undo })
      return task
    },
    updateTaskOverrides: (taskId, patch) => runTaskMutation('update_task_overrides', { taskId, patch }),
    getEffectiveTaskSettings: taskId => invokeBackend('get_effective_task_settings', { taskId }),
    getEffectiveProjectTaskSettings: projectId =>
      invokeBackend('get_effective_project_task_settings', { projectId }),
    setTaskEnv: (taskId, envId) => runTaskMutation('set_task_env', { taskId, envId }),
    async createTaskEnv(taskId) {
      const reply = await runTaskCommandWithEnvCheck(state, 'create_task_env', { taskId })
      // Storing the task also tells the git views about its new worktree. The caller still gets
      // the whole reply, including the worktree.
      take(reply.task)
      return reply
    },
    resolveTaskEnv: taskId => invokeBackend('resolve_task_env', { taskId }),
    async linkAiThreadToTask(threadId, taskId) {
      await invokeBackend('link_ai_thread_to_task', { threadId, taskId })
    },
    linkTaskPullRequest: (taskId, pullRequest) =>
      runTaskMutation('link_task_pull_request', { taskId, ...pullRequest }),
    unlinkTaskPullRequest: (taskId, pullRequest) =>
      runTaskMutation('unlink_task_pull_request', { taskId, ...pullRequest }),
    tasksForPullRequest: pullRequest => invokeBackend('tasks_for_pull_request', pullRequest),
    findTaskForWorktree: cwd => invokeBackend('find_task_for_worktree', { cwd }),
    listTaskPullRequestTemplates: projectId =>
      invokeBackend('list_task_pull_request_templates', { projectId }),
    // Proposals are addressed by their own id, so `runTaskMutation` doesn't accept these commands.
    // Their reply is a task all the same and is stored like the others.
    acceptSliceProposal: async (proposalId, edits) =>
      take(await invokeBackend('accept_task_slice_proposal', { proposalId, edits })),
    rejectSliceProposal: async (proposalId, comment, edits) =>
      take(await invokeBackend('reject_task_slice_proposal', { proposalId, comment, edits })),
    // `void` drops the value of the assignment, so that the function returns nothing, as its type
    // says.
    openProjectTaskSettings: projectId => void (tasks.settingsProjectId = projectId),
    closeProjectTaskSettings: () => void (tasks.settingsProjectId = null),
    forgetTaskProject: projectId => forgetProjectTasks(tasks, projectId),
  }
}
