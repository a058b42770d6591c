import { existsSync } from 'node:fs'
import { branchPlace } from '@shared/remote-places.ts'
import { DEFAULT_AGENT_ID, slugify } from '@shared/agent-ids.ts'
import type {
  PostCompletionAction,
  PostCompletionResult,
  Task,
  TaskCompletionPreview,
} from '@shared/contract/task-records.ts'
import { type Failure, toErrorMessage } from '@shared/errors.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { type EffectiveTaskSettings, inheritedTaskSettings } from '@shared/tasks/effective-settings.ts'
import {
  effectivePostCompletionAction,
  isBegun,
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
import { type TaskPlaces, WORKTREE } from './task-places.ts'
import { isAtWork } from './task-workflow.ts'

const MAX_BRANCH_NAME = 40
const NO_BRANCH: Failure = {
  message: 'The project folder has no branch checked out.',
  reason: 'failedAtTarget',
}
const FOLDER_CHANGED: Failure = {
  message: 'The project folder has other uncommitted changes. Commit or stash them first.',
  reason: 'unfinishedAtTarget',
}
const changedAlready = (path: string): Failure => ({
  message: `The project folder has uncommitted changes in ${path}, which this would change, too. Commit or stash them first.`,
  reason: 'unfinishedAtTarget',
})
const beganElsewhere = (branch: string, checkedOut: string): Failure => ({
  message: `This work began on ${branch}, and the project folder has ${checkedOut} checked out. Merge it into ${branch} from its worktree.`,
  reason: 'otherBranch',
})
const NO_FORGE =
  'This project has no repository at a code forge, so no pull request can be opened. Add a remote, or choose another action after completion.'

const BEING_COMPLETED = 'This task is being completed.'
const INTERRUPTED = 'Orvo ended while the task was being completed.'
const STOPPED = 'it was stopped'
/** Longest time that a request waits for a remote. A later result is sent as a change of the task. */
const PATIENCE_MS = 1000

/** The remaining work at a remote, after all local work is done. */
interface Delivery {
  reason: 'pushing' | 'openingPullRequest'
  /** A folder of the repository that has the branch. */
  cwd: string
  branch: string
  run: (signal: AbortSignal) => Promise<PostCompletionResult>
}
type MadeBranch = { branch: string } & Pick<
  PostCompletionResult,
  'branchCheckout' | 'committedFiles' | 'targetBranch'
>
interface LocalWork {
  made: PostCompletionResult
  delivery?: Delivery
}

export class TaskCompletion {
  forge: TaskForge | undefined
  private readonly deliveries = new Map<string, { stop: () => void; ended: Promise<void> }>()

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
  /** Files that the agents changed. Only these are committed from the project's own folder. */
  private changedFiles({ workflow: { threads } }: Task): string[] {
    return [...new Set(threads.implementation.flatMap(id => this.work.changedFiles(id)))]
  }
  private branchOf(task: Task): string {
    const name = slugify(`${task.number} ${task.title}`).slice(0, MAX_BRANCH_NAME).replace(/-$/, '')
    return `${this.settingsOf(task).effective.branchPrefix.value}${name || task.number}`
  }
  /** The line for commit messages that refers to the task; null if it is turned off. */
  trailerOf(task: Task): string | null {
    const isWanted = this.settingsOf(task).effective.commitReference.value === 'trailer'
    return isWanted ? `Refs: task#${task.number}` : null
  }
  private messageOf(task: Task): string {
    return [task.title, this.trailerOf(task)].filter(Boolean).join('\n\n')
  }

  /** The branch from a failed attempt that had already committed the files. The project folder no longer has these changes. */
  private leftToDeliver(task: Task): MadeBranch | null {
    const { postCompletion: last } = task.workflow
    if (this.places.worktreeOf(task) || last?.outcome !== 'failed') return null
    const { branch, branchCheckout, committedFiles, targetBranch } = last
    return branch && committedFiles ? { branch, branchCheckout, committedFiles, targetBranch } : null
  }

  /** Refuses a forge where the person has no account, too. */
  private async findForgeRefusal(cwd: string): Promise<string | null> {
    if (!this.forge) return NO_FORGE
    return await this.forge.findRepo(cwd).then(name => (name ? null : NO_FORGE), toErrorMessage)
  }
  async preview(taskId: string): Promise<TaskCompletionPreview> {
    return (await this.plan(this.records.get(taskId))).preview
  }
  private async plan(task: Task): Promise<{ preview: TaskCompletionPreview; left?: MadeBranch | null }> {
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
    const leaves = action === 'nothing'
    // Sub-tasks are merged with their parent.
    const hasOwn = !task.slice && task.envId?.startsWith(WORKTREE)
    if (leaves && !hasOwn) return { preview }
    // A task that nobody has begun has no changes, so neither git nor a remote is asked.
    if (!isBegun(task)) return { preview: { ...preview, skipped: true } }
    // The task can still be completed without a git action.
    if (!leaves && worktreePath && !existsSync(worktreePath))
      return {
        preview: {
          ...preview,
          refusal: `The worktree ${worktreePath} is gone.`,
          refusalReason: 'folderGone',
        },
      }
    const projectCwd = this.places.rootOf(task.projectId)
    const beganOn = worktreePath && this.places.findOrigin(worktreePath)
    const work = { projectCwd, worktreePath, beganOn, paths: this.changedFiles(task) }
    const found = await gitClient.run('readTaskWork', work).catch((error: unknown) => {
      if (leaves) return null
      throw error
    })
    // A missing worktree doesn't matter if no git action follows.
    if (!found) return { preview }
    const { files } = found
    const { blockedBy, checkedOut, conflict, missing, ...rest } = found
    const forgeRefusal = action === 'openPullRequest' ? await this.findForgeRefusal(projectCwd) : null
    const left = files || leaves ? null : this.leftToDeliver(task)
    if (left) {
      const { branch, committedFiles = 0, targetBranch = null } = left
      const warnings = ['The files are committed to this branch already. Only what follows is left to do.']
      return {
        preview: { ...preview, files: committedFiles, branch, targetBranch, warnings, refusal: forgeRefusal },
        left,
      }
    }
    // With the action "nothing", the preview offers to merge what would stay in the worktree.
    const migrates = action === 'migrateToProject' || leaves
    const merges = migrates && preview.migrateMode === 'merge'
    const refused: Failure | false | '' | null =
      (forgeRefusal && { message: forgeRefusal }) ||
      missing ||
      (migrates && checkedOut && beganElsewhere(found.targetBranch!, checkedOut)) ||
      (merges && !found.targetBranch && NO_BRANCH) ||
      (action === 'commitToBranch' && blockedBy && FOLDER_CHANGED) ||
      (migrates && blockedBy && changedAlready(blockedBy)) ||
      (merges && conflict)
    const planned = {
      ...preview,
      ...rest,
      skipped: files === 0 && found.commits === 0 && !missing,
      branch: this.branchOf(task),
      ...(refused && { refusal: refused.message, refusalReason: refused.reason }),
    }
    return { preview: planned }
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
    this.requireNotCompleting(task)
    this.change(task, null, edit => edit.event(taskId, 'user', { kind: 'approvalWithdrawn' }))
    return this.records.get(taskId)
  }

  async complete(taskId: string, runsGit: boolean): Promise<Task> {
    const task = this.records.get(taskId)
    if (task.workflow.completion?.state === 'completing')
      throw new Error('This task is being completed already.')
    if (isAtWork(task)) throw new Error('An agent works on this task. Stop it first.')
    // The task was completed in another window meanwhile.
    if (isDoneStatus(TASK_STATUSES, task.status) && !task.workflow.completion) return task
    const action = runsGit ? this.actionOf(task) : 'nothing'
    if (action === 'nothing') return this.close(taskId, null)
    this.change(task, { state: 'completing' })
    const failed = (error: unknown): LocalWork => ({
      made: { action, outcome: 'failed', message: toErrorMessage(error) },
    })
    const { made, delivery } = await this.workHere(task, action).catch(failed)
    if (delivery) {
      const late = new Promise(done => setTimeout(done, PATIENCE_MS).unref())
      await Promise.race([this.deliver(task, made, delivery), late])
    } else this.settle(taskId, made)
    return this.records.find(taskId) ?? task
  }
  /** Runs the remote part without blocking the person. */
  private deliver(task: Task, made: PostCompletionResult, delivery: Delivery): Promise<void> {
    const { branch, cwd, reason, run } = delivery
    const { id: taskId } = task
    const control = new AbortController()
    const stopped = new Promise<never>((_, reject) => {
      control.signal.addEventListener('abort', () => reject(new Error(STOPPED)))
    })
    if (this.records.find(taskId))
      this.change(task, { state: 'completing', reason }, edit => {
        // The result can't name a pull request that doesn't exist yet, so it names the branch for now.
        const action = made.committedFiles === undefined ? 'createBranch' : 'commitToBranch'
        edit.update(taskId, {
          workflow: { ...edit.get(taskId).workflow, postCompletion: { ...made, action } },
        })
      })
    const ended = Promise.race([run(control.signal), stopped])
      .catch((error: unknown): PostCompletionResult => ({
        ...made,
        outcome: 'failed',
        message: toErrorMessage(error),
      }))
      .then(result => {
        this.deliveries.delete(taskId)
        this.settle(taskId, result)
      })
    const stop = () => {
      control.abort()
      gitClient.run('stopAtRemote', { place: branchPlace(cwd, branch) }).catch(() => {})
    }
    this.deliveries.set(taskId, { stop, ended })
    return ended
  }
  /** Stops waiting for the remote. Local commits stay, and can be pushed later. */
  async stop(taskId: string): Promise<void> {
    const delivery = this.deliveries.get(taskId)
    delivery?.stop()
    await delivery?.ended
    const task = this.records.get(taskId)
    // A restored task may still be marked as completing, if it was deleted during that.
    if (task.workflow.completion?.reason) this.interrupt(task, STOPPED)
  }
  /** Stores the result. After a failure the task isn't completed, and shows the reason. */
  private settle(taskId: string, result: PostCompletionResult): void {
    const now = this.records.find(taskId)
    if (!now) return
    const tell = (edit: TaskEdit) => {
      edit.event(taskId, 'system', { kind: 'postCompletionFinished', ...result })
      if (result.pullRequest) linkPull(edit, taskId, result.pullRequest, 'system')
      edit.update(taskId, { workflow: { ...edit.get(taskId).workflow, postCompletion: result } })
    }
    if (result.outcome === 'failed') this.change(now, { state: 'failed', message: result.message }, tell)
    else this.close(taskId, tell)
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
  /** Marks completions as failed that the app's end interrupted, because their progress is unknown. */
  settleInterrupted(): void {
    for (const id of this.records.store.listCompleting()) this.interrupt(this.records.get(id), INTERRUPTED)
  }
  private interrupt(task: Task, message: string): void {
    const { completion, postCompletion: made } = task.workflow
    this.change(task, { state: 'failed', message }, edit => {
      if (!completion?.reason || !made) return
      const postCompletion = { ...made, outcome: 'failed', message } as const
      edit.update(task.id, { workflow: { ...edit.get(task.id).workflow, postCompletion } })
    })
  }

  /** Does everything that needs no remote. */
  private async workHere(task: Task, action: PostCompletionAction): Promise<LocalWork> {
    const { left, preview } = await this.plan(this.records.get(task.id))
    if (preview.refusal) throw new Error(preview.refusal)
    if (preview.skipped) return { made: { action, outcome: 'skipped', message: 'there are no changes' } }
    const { effective } = this.settingsOf(task)
    const projectCwd = this.places.rootOf(task.projectId)
    const worktreePath = this.places.worktreeOf(task)
    const { targetBranch } = preview
    if (action === 'migrateToProject') {
      const mode = effective.migrateMode.value
      // Uses the same message as a merge by hand.
      const message = `Merge task#${task.number}: ${this.messageOf(task)}`
      const work = { projectCwd, worktreePath: worktreePath!, mode, message, into: targetBranch }
      await gitClient.run('migrateWorktree', work)
      // The merge succeeded, even if the worktree can't be removed.
      const kept =
        mode === 'merge' ? await this.places.removeUnused(task, 'merged').catch(toErrorMessage) : null
      const stays = kept && { message: `the worktree stays, as ${kept}` }
      const made = { action, outcome: 'succeeded', migrateMode: mode, ...stays } as const
      return { made: { ...made, ...(targetBranch && { targetBranch }) } }
    }
    const wanted = { projectCwd, branch: this.branchOf(task), message: this.messageOf(task) }
    const made = worktreePath
      ? await gitClient.run('branchFromWorktree', { ...wanted, worktreePath })
      : (left ?? (await this.commitFromFolder(task, wanted)))
    const result: PostCompletionResult = { action, outcome: 'succeeded', ...made, pushed: false }
    const place = { cwd: worktreePath ?? projectCwd, branch: made.branch }
    if (action === 'openPullRequest') {
      const run = async (signal: AbortSignal): Promise<PostCompletionResult> => {
        const about = { task, ...place, projectCwd, base: targetBranch, settings: effective, signal }
        // The forge pushes the branch itself, because that may need the account's credentials.
        const opened = await openTaskPull(this.forge!, this.work, about)
        // The stop came too late, so link the pull request that was opened.
        if (signal.aborted && opened.pullRequest && this.records.find(task.id))
          this.records.edit(task.projectId, edit => linkPull(edit, task.id, opened.pullRequest!, 'system'))
        return { ...result, pushed: true, ...opened }
      }
      return { made: result, delivery: { reason: 'openingPullRequest', ...place, run } }
    }
    if (!preview.push) return { made: result }
    const run = async (): Promise<PostCompletionResult> => {
      await gitClient.run('pushTaskBranch', place)
      return { ...result, pushed: true }
    }
    return { made: result, delivery: { reason: 'pushing', ...place, run } }
  }
  private async commitFromFolder(
    task: Task,
    wanted: { projectCwd: string; branch: string; message: string },
  ): Promise<MadeBranch> {
    const paths = this.changedFiles(task)
    const branchCheckout = this.settingsOf(task).effective.noEnvBranchCheckout.value
    const stays = branchCheckout === 'stayOnNewBranch'
    const { branch, files, targetBranch } = await gitClient.run('branchFromFolder', {
      ...wanted,
      paths,
      stays,
    })
    return { branch, committedFiles: files, branchCheckout, ...(targetBranch && { targetBranch }) }
  }

  private readonly committing = new Map<string, Promise<Task>>()
  /** Concurrent calls share one commit, because an agent needs time to write the message. */
  commitChanges(taskId: string): Promise<Task> {
    const running =
      this.committing.get(taskId) ??
      this.commitLeftovers(taskId).finally(() => this.committing.delete(taskId))
    this.committing.set(taskId, running)
    return running
  }
  /** Commits the changes that the agents left in the project's own folder, with a generated message. */
  private async commitLeftovers(taskId: string): Promise<Task> {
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
    this.requireNotCompleting({ workflow })
  }
  requireNotCompleting({ workflow: { completion } }: Pick<Task, 'workflow'>): void {
    if (completion?.state !== 'completing') return
    throw new Error(
      completion.reason ? `${BEING_COMPLETED} Stop that first, or wait for it.` : BEING_COMPLETED,
    )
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

/** Some agents answer with JSON. */
function readMessage(raw: string): string {
  try {
    const { message } = JSON.parse(raw) as { message?: unknown }
    return typeof message === 'string' ? message : raw
  } catch {
    return raw
  }
}
