import { DEFAULT_AGENT_ID, slugify } from '@shared/agent-ids.ts'
import type {
  PostCompletionAction,
  PostCompletionResult,
  Task,
  TaskCompletionPreview,
} from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { type EffectiveTaskSettings, inheritedTaskSettings } from '@shared/tasks/effective-settings.ts'
import {
  effectivePostCompletionAction,
  isDoneStatus,
  roleOfStatus,
  statusOfRole,
} from '@shared/tasks/workflow-rules.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import { commitMessagePrompt, normalizeCommitMessage } from '../../git/commit-messages.ts'
import { gitClient } from '../../git/git-client.ts'
import { putInStatus } from '../move-task.ts'
import { linkPull } from '../task-pulls.ts'
import type { TaskEdit, TaskRecords } from '../task-records.ts'
import { TASK_STATUSES } from '../task-statuses.ts'
import { openTaskPull, type TaskForge } from './open-task-pull.ts'
import type { TaskPlaces } from './task-places.ts'
import { isAtWork } from './task-workflow.ts'

const MAX_BRANCH_NAME = 40
const FOLDER_CHANGED = 'The project folder has other uncommitted changes. Commit or stash them first.'
const changedAlready = (path: string) =>
  `The project folder has uncommitted changes in ${path}, which this would change, too. Commit or stash them first.`
const NO_FORGE =
  'This project has no repository at a code forge, so no pull request can be opened. Add a remote, or choose another action after completion.'

/** Approving and completing, with the work in git that follows. */
export class TaskCompletion {
  forge: TaskForge | undefined

  constructor(
    private readonly records: TaskRecords,
    private readonly places: TaskPlaces,
    private readonly work: AgentWork,
    private readonly settingsOf: (task: Task) => EffectiveTaskSettings,
    private readonly appSettings: () => Partial<AppSettings>,
  ) {}

  private actionOf(task: Task): PostCompletionAction {
    const action = effectivePostCompletionAction(task, inheritedTaskSettings(this.settingsOf(task)))
    return action === 'unknown' || action === null ? 'nothing' : action
  }
  /** What the agents changed; only that is ever committed from the project's own folder. */
  private changedFiles({ workflow: { threads } }: Task): string[] {
    return [...new Set(threads.implementation.flatMap(id => this.work.changedFiles(id)))]
  }
  private branchOf(task: Task): string {
    const name = slugify(`${task.number} ${task.title}`).slice(0, MAX_BRANCH_NAME).replace(/-$/, '')
    return `${this.settingsOf(task).effective.branchPrefix.value}${name || task.number}`
  }
  /** The line with which commits point back to their task; null where none is wanted. */
  trailerOf(task: Task): string | null {
    const isWanted = this.settingsOf(task).effective.commitReference.value === 'trailer'
    return isWanted ? `Refs: task#${task.number}` : null
  }
  private messageOf(task: Task): string {
    return [task.title, this.trailerOf(task)].filter(Boolean).join('\n\n')
  }

  async preview(taskId: string): Promise<TaskCompletionPreview> {
    const task = this.records.get(taskId)
    const { effective } = this.settingsOf(task)
    const action = this.actionOf(task)
    const worktreePath = this.places.worktreeOf(task)
    const preview: TaskCompletionPreview = {
      action,
      skipped: false,
      files: 0,
      commits: 0,
      paths: [],
      push: (worktreePath ? effective.branchPush : effective.noEnvBranchPush).value === 'push',
      branch: null,
      targetBranch: null,
      migrateMode: effective.migrateMode.value,
      envKind: worktreePath ? 'worktree' : 'projectFolder',
      pullRequestDraft: effective.pullRequestState.value === 'draft',
      branchCheckout: effective.noEnvBranchCheckout.value,
      warnings: [],
      refusal: null,
    }
    if (action === 'nothing') return preview
    const found = await gitClient.run('readTaskWork', {
      projectCwd: this.places.rootOf(task.projectId),
      worktreePath,
      paths: this.changedFiles(task),
    })
    const { files, commits } = found
    const { blockedBy, ...rest } = found
    const projectCwd = this.places.rootOf(task.projectId)
    const hasForge =
      action !== 'openPullRequest' || (await this.forge?.findRepo(projectCwd).catch(() => null))
    const merges = action === 'migrateToProject' && preview.migrateMode === 'merge'
    return {
      ...preview,
      ...rest,
      skipped: files === 0 && commits === 0,
      branch: this.branchOf(task),
      refusal:
        (!hasForge && NO_FORGE) ||
        (merges && !found.targetBranch && 'No branch is checked out in the project folder.') ||
        (action === 'commitToBranch' && blockedBy && FOLDER_CHANGED) ||
        (action === 'migrateToProject' && blockedBy && changedAlready(blockedBy)) ||
        null,
    }
  }

  approve(taskId: string): Promise<Task> {
    const task = this.records.get(taskId)
    this.requireReview(task)
    if (task.workflow.completion?.state !== 'approved')
      this.change(task, { state: 'approved' }, edit => edit.event(taskId, 'user', { kind: 'reviewApproved' }))
    return this.settingsOf(task).effective.autoCompleteOnApproval.value
      ? this.complete(taskId, true)
      : Promise.resolve(this.records.get(taskId))
  }
  withdraw(taskId: string): Task {
    const task = this.records.get(taskId)
    if (task.workflow.completion?.state === 'completing') throw new Error('This task is being completed.')
    this.change(task, null, edit => edit.event(taskId, 'user', { kind: 'approvalWithdrawn' }))
    return this.records.get(taskId)
  }

  /** A failure keeps the task with the person, and says why. */
  async complete(taskId: string, runsGit: boolean): Promise<Task> {
    const task = this.records.get(taskId)
    if (task.workflow.completion?.state === 'completing')
      throw new Error('This task is being completed already.')
    if (isAtWork(task)) throw new Error('An agent works on this task. Stop it first.')
    // Another window was faster.
    if (isDoneStatus(TASK_STATUSES, task.status) && !task.workflow.completion) return task
    const action = runsGit ? this.actionOf(task) : 'nothing'
    if (action === 'nothing') return this.close(taskId, null)
    this.change(task, { state: 'completing' })
    const result = await this.run(task, action).catch((error: unknown): PostCompletionResult => ({
      action,
      outcome: 'failed',
      message: toErrorMessage(error),
    }))
    const now = this.records.find(taskId)
    if (!now) return task
    const tell = (edit: TaskEdit) => {
      edit.event(taskId, 'system', { kind: 'postCompletionFinished', ...result })
      if (result.pullRequest) linkPull(edit, taskId, result.pullRequest, 'system')
      edit.update(taskId, { workflow: { ...edit.get(taskId).workflow, postCompletion: result } })
    }
    if (result.outcome !== 'failed') return this.close(taskId, tell)
    this.change(now, { state: 'failed', message: result.message }, tell)
    return this.records.get(taskId)
  }
  private close(taskId: string, more: ((edit: TaskEdit) => void) | null): Task {
    this.records.edit(this.records.get(taskId).projectId, edit => {
      more?.(edit)
      const rest = { state: 'idle', step: null, reason: null, error: null, completion: null } as const
      edit.update(taskId, { workflow: { ...edit.get(taskId).workflow, ...rest } })
      putInStatus(edit, taskId, statusOfRole(TASK_STATUSES, 'done')!.id, 'user')
    })
    return this.records.get(taskId)
  }
  /** What was being completed when the program ended: nobody knows how far it came. */
  settleInterrupted(): void {
    for (const projectId of this.records.store.listProjects())
      for (const task of this.records.tasksOf(projectId).values())
        if (task.workflow.completion?.state === 'completing')
          this.change(task, { state: 'failed', message: 'Orvo ended while the task was being completed.' })
  }

  private async run(task: Task, action: PostCompletionAction): Promise<PostCompletionResult> {
    const preview = await this.preview(task.id)
    if (preview.refusal) throw new Error(preview.refusal)
    if (preview.skipped) return { action, outcome: 'skipped', message: 'there are no changes' }
    const { effective } = this.settingsOf(task)
    const projectCwd = this.places.rootOf(task.projectId)
    const worktreePath = this.places.worktreeOf(task)
    const message = this.messageOf(task)
    const branch = this.branchOf(task)
    const { targetBranch } = preview
    const opens = action === 'openPullRequest'
    // The forge pushes it, with the account if need be.
    const push = preview.push && !opens
    const open = async (cwd: string, made: PostCompletionResult): Promise<PostCompletionResult> => {
      if (!opens || made.outcome !== 'succeeded') return made
      const wanted = { task, cwd, projectCwd, branch: made.branch!, base: targetBranch, settings: effective }
      try {
        const opened = await openTaskPull(this.forge!, this.work, wanted)
        return { ...made, pushed: true, ...opened }
      } catch (error) {
        return { ...made, outcome: 'failed', message: toErrorMessage(error) }
      }
    }
    if (action === 'migrateToProject') {
      const mode = effective.migrateMode.value
      const work = { projectCwd, worktreePath: worktreePath!, mode, message, into: targetBranch }
      await gitClient.run('migrateWorktree', work)
      // The work has arrived, also when its old folder can't be removed.
      const kept = mode === 'merge' ? await this.places.removeMerged(task).catch(toErrorMessage) : null
      const stays = kept && { message: `the worktree stays, as ${kept}` }
      return {
        action,
        outcome: 'succeeded',
        migrateMode: mode,
        ...(targetBranch && { targetBranch }),
        ...stays,
      }
    }
    if (action === 'createBranch' || (opens && worktreePath)) {
      const made = await gitClient.run('branchFromWorktree', {
        projectCwd,
        worktreePath: worktreePath!,
        branch,
        message,
        push,
      })
      return await open(worktreePath!, this.describeBranch(action, made))
    }
    const made = await gitClient.run('branchFromFolder', {
      projectCwd,
      paths: this.changedFiles(task),
      stays: effective.noEnvBranchCheckout.value === 'stayOnNewBranch',
      branch,
      message,
      push,
    })
    return await open(projectCwd, {
      ...this.describeBranch(action, made),
      committedFiles: made.files,
      branchCheckout: effective.noEnvBranchCheckout.value,
      ...(made.targetBranch && { targetBranch: made.targetBranch }),
    })
  }
  private describeBranch(
    action: PostCompletionAction,
    { branch, pushed, failure }: { branch: string; pushed: boolean; failure: string | null },
  ): PostCompletionResult {
    if (failure) return { action, outcome: 'failed', branch, message: failure }
    return { action, outcome: 'succeeded', branch, pushed }
  }

  /** Commits what the agents of a finished task left in the project's own folder, with a message by an agent. */
  async commitChanges(taskId: string): Promise<Task> {
    const task = this.records.get(taskId)
    const cwd = this.places.rootOf(task.projectId)
    const paths = this.changedFiles(task)
    const digest = await gitClient.run('readChangeDigest', { cwd })
    if (!digest || !paths.length) throw new Error("None of the agents' changes are left to commit.")
    const { gitCommitMessageProvider, gitCommitMessageModel, defaultAiProvider, defaultAiModel } =
      this.appSettings()
    const own = gitCommitMessageProvider?.trim()
    const raw = await this.work.ask({
      agentId: own || defaultAiProvider || DEFAULT_AGENT_ID,
      model: (own ? gitCommitMessageModel : defaultAiModel) ?? null,
      cwd,
      prompt: commitMessagePrompt(digest),
    })
    const message = normalizeCommitMessage(readMessage(raw), this.trailerOf(task))
    const made = await gitClient.run('commitFiles', { cwd, paths, message })
    this.records.edit(task.projectId, edit => {
      edit.update(taskId, { workflow: { ...edit.get(taskId).workflow, changes: null } })
      edit.event(taskId, 'system', { kind: 'changesCommitted', ...made })
    })
    return this.records.get(taskId)
  }

  requireReview({ status, workflow }: Task): void {
    if (roleOfStatus(TASK_STATUSES, status) !== 'humanReview')
      throw new Error('This task is not in Human review any more.')
    if (workflow.completion?.state === 'completing') throw new Error('This task is being completed.')
  }
  private change(
    { id, projectId }: Task,
    completion: Task['workflow']['completion'],
    more?: (edit: TaskEdit) => void,
  ): void {
    this.records.edit(projectId, edit => {
      edit.update(id, { workflow: { ...edit.get(id).workflow, completion } })
      more?.(edit)
    })
  }
}

/** Agents that were asked for a schema answer with a record. */
function readMessage(raw: string): string {
  try {
    const { message } = JSON.parse(raw) as { message?: unknown }
    return typeof message === 'string' ? message : raw
  } catch {
    return raw
  }
}
