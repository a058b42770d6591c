import { relative } from 'node:path'
import { branchPlace } from '@shared/remote-places.ts'
import { nameFromTitle } from '@shared/branch-words.ts'
import type {
  PostCompletionAction,
  PostCompletionResult,
  Task,
  TaskCompletionPreview,
} from '@shared/contract/task-records.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { type Failure, type FailureReason, KnownError, toErrorMessage, toFailure } from '@shared/errors.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { type EffectiveTaskSettings, inheritedTaskSettings } from '@shared/tasks/effective-settings.ts'
import {
  effectivePostCompletionAction,
  isBegun,
  isDoneStatus,
  isTaskAtWork,
  roleOfStatus,
  statusOfRole,
} from '@shared/tasks/workflow-rules.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import { KEPT_MESSAGE } from '../../git/commit-message-drafts.ts'
import {
  commitMessagePrompt,
  commitMessageTarget,
  normalizeCommitMessage,
} from '../../git/commit-messages.ts'
import { gitClient } from '../../git/git-client.ts'
import { putInStatus } from '../move-task.ts'
import { patchOverrides } from '../patch-overrides.ts'
import { linkPull } from '../task-pulls.ts'
import type { TaskEdit, TaskRecords } from '../task-records.ts'
import { TASK_STATUSES } from '@shared/tasks/task-statuses.ts'
import { openTaskPull, type TaskForge } from './open-task-pull.ts'
import { type TaskPlaces, WORKTREE } from './task-places.ts'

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
const describeShared = ([first, ...more]: readonly string[]) =>
  `${first}${more.length ? ` and ${pluralizeCount(more.length, 'other file')} also hold` : ' also holds'} changes that don't seem to be the agents'.`
const NO_FORGE =
  'This project has no repository at a code forge, so no pull request can be opened. Add a remote, or choose another action after completion.'

const BEING_COMPLETED = 'This task is being completed.'
const INTERRUPTED = 'Orvo ended while the task was being completed.'
const STOPPED = 'it was stopped'
/** How long completing a task waits for a remote. If that takes longer, the result is sent later, as a change of the task. */
const PATIENCE_MS = 1000

/** Remaining work at a remote, once all local work is done. */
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
  /** Output of git's hooks in the last try, by task. It may be long, so it isn't stored with the task. */
  private readonly refusals = new Map<string, Failure>()
  private readonly deliveries = new Map<string, { stop: () => void; ended: Promise<void> }>()

  constructor(
    private readonly records: TaskRecords,
    private readonly places: TaskPlaces,
    private readonly work: AgentWork,
    private readonly settingsOf: (task: Task) => EffectiveTaskSettings,
    private readonly appSettings: () => Partial<AppSettings>,
    /** Puts a refused message into the commit pane of a folder. */
    private readonly keepMessage: (cwd: string, message: string) => void = () => {},
  ) {}

  private actionOf(task: Task): PostCompletionAction {
    const action = effectivePostCompletionAction(task, inheritedTaskSettings(this.settingsOf(task)))
    return action === 'unknown' || action === null ? 'nothing' : action
  }
  /** Returns the files that the task's agents have changed. In the project's own folder, only these are committed. */
  private changedFiles({ workflow: { threads } }: Task): string[] {
    return [...new Set(threads.implementation.flatMap(id => this.work.changedFiles(id)))]
  }
  /** Lists changed files in the project's own folder in which the person has changed something, too. */
  private findSharedFiles(task: Task): Promise<string[]> {
    const root = this.places.rootOf(task.projectId)
    return this.work
      .findSharedFiles(root, task.workflow.threads.implementation, this.changedFiles(task))
      .then(paths => paths.map(path => relative(root, path)))
  }
  private branchOf(task: Task): string {
    const name = nameFromTitle(`${task.number} ${task.title}`)
    return `${this.settingsOf(task).effective.branchPrefix.value}${name}`
  }
  /** Returns a line for commit messages that names the task. Null if the person doesn't want it. */
  trailerOf(task: Task): string | null {
    const isWanted = this.settingsOf(task).effective.commitReference.value === 'trailer'
    return isWanted ? `Refs: task#${task.number}` : null
  }
  /** The message for the commit or merge: the person's, or else the task's title. */
  private messageOf(task: Task, action: PostCompletionAction): string {
    if (task.overrides?.commitMessage) return task.overrides.commitMessage
    // Names a merge as the form for merging a worktree does.
    const isMerge = action === 'migrateToProject' || action === 'nothing'
    const title = isMerge ? `Merge task#${task.number}: ${task.title}` : task.title
    return [title, this.trailerOf(task)].filter(Boolean).join('\n\n')
  }

  /**
   * Returns the branch of an earlier try that failed after the files were committed. The project's folder no longer has these
   * changes, so the branch is used.
   */
  private leftToDeliver(task: Task): MadeBranch | null {
    const { postCompletion: last } = task.workflow
    if (this.places.worktreeOf(task) || last?.outcome !== 'failed') return null
    const { branch, branchCheckout, committedFiles, targetBranch } = last
    return branch && committedFiles ? { branch, branchCheckout, committedFiles, targetBranch } : null
  }

  /** Explains why no pull request can be opened, for example because the person has no account at the forge. Null if it can. */
  private async findForgeRefusal(cwd: string, base: string | null): Promise<string | null> {
    if (!this.forge) return NO_FORGE
    return await this.forge.findRepo(cwd, base).then(name => (name ? null : NO_FORGE), toErrorMessage)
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
      message: null,
      refusal: null,
      ...(this.refusals.has(task.id) && { lastRefusal: this.refusals.get(task.id) }),
    }
    const leaves = action === 'nothing'
    // A sub-task is merged with its parent. So there is nothing to show if its changes stay.
    const hasOwn = !task.facts.isPart && task.envId?.startsWith(WORKTREE)
    if (leaves && !hasOwn) return { preview }
    // Nobody has begun with this task, so there are no changes, and neither git nor a remote has to be asked.
    if (!isBegun(task)) return { preview: { ...preview, skipped: true } }
    // Shows the person why the merge can't be prepared. They may still complete the task without one.
    const refuse = (refusal: string, refusalReason?: FailureReason) => ({
      preview: { ...preview, refusal, ...(refusalReason && { refusalReason }) },
    })
    const loss = this.places.findLoss(task)
    if (loss) return refuse(loss, 'folderGone')
    const projectCwd = this.places.rootOf(task.projectId)
    const beganOn = worktreePath && this.places.findOrigin(worktreePath)
    // If the person has chosen to do nothing, they are still offered to merge what would stay in the worktree.
    const migrates = action === 'migrateToProject' || leaves
    const mode = (migrates && preview.migrateMode) || 'merge'
    const work = { projectCwd, worktreePath, beganOn, mode, paths: this.changedFiles(task) }
    const found = await this.places
      .requireRoot(task.projectId)
      .then(() => gitClient.run('readTaskWork', work))
      .catch(toFailure)
    if ('message' in found)
      return refuse(`Git can't tell if the task's work is merged: ${found.message}`, found.reason)
    const { files } = found
    const { blockedBy, checkedOut, conflict, missing, isUncommitted, needsMerge, ...rest } = found
    const left = files || leaves ? null : this.leftToDeliver(task)
    // Fixes after a completion are committed to the task's former branch, if that is checked out in the project's folder.
    const last = task.workflow.postCompletion
    const goesOn = !worktreePath && last?.branch !== undefined && last.branch === found.targetBranch
    const base = (left ?? (goesOn ? last : found)).targetBranch ?? null
    const opensPull = action === 'openPullRequest'
    const forgeRefusal = opensPull ? await this.findForgeRefusal(projectCwd, base) : null
    if (left) {
      const { branch, committedFiles = 0, targetBranch = null } = left
      const warnings = ['The files are committed to this branch already. Only what follows is left to do.']
      return {
        preview: { ...preview, files: committedFiles, branch, targetBranch, warnings, refusal: forgeRefusal },
        left,
      }
    }
    const merges = migrates && mode === 'merge'
    const makesCommit = migrates ? merges && (isUncommitted || needsMerge) : isUncommitted
    const lost = this.places.explainLostWork(task)
    const isEmpty = files === 0 && found.commits === 0
    const refused: Failure | false | '' | null =
      (forgeRefusal && { message: forgeRefusal }) ||
      missing ||
      (migrates && checkedOut && beganElsewhere(found.targetBranch!, checkedOut)) ||
      (merges && !found.targetBranch && NO_BRANCH) ||
      (!worktreePath && blockedBy && FOLDER_CHANGED) ||
      (migrates && blockedBy && changedAlready(blockedBy)) ||
      (merges && conflict) ||
      (isEmpty && lost && { message: lost })
    const shared = worktreePath || leaves ? [] : await this.findSharedFiles(task)
    const isPushed = !migrates && (preview.push || opensPull)
    const goesOut = isPushed ? 'committed and pushed' : 'committed'
    const place = { cwd: worktreePath ?? projectCwd, branch: base ?? '' }
    const besides = isPushed && (await gitClient.run('describeUnpublished', place))
    const planned = {
      ...preview,
      ...rest,
      ...(goesOn && {
        targetBranch: base,
        branchCheckout: 'stayOnNewBranch' as const,
      }),
      warnings: [
        !isEmpty && lost,
        besides && `This also publishes ${besides}.`,
        shared.length &&
          `${describeShared(shared)} They are ${goesOut}, too. To keep them out, cancel, and commit or stash them first.`,
      ].filter(warning => typeof warning === 'string'),
      skipped: isEmpty && !missing && !lost,
      message: makesCommit ? this.messageOf(task, action) : null,
      branch: goesOn ? last.branch! : this.branchOf(task),
      ...(refused && { refusal: refused.message, refusalReason: refused.reason }),
    }
    return { preview: planned }
  }

  async approve(taskId: string): Promise<Task> {
    const task = this.records.get(taskId)
    this.requireReview(task)
    if (task.workflow.completion?.state !== 'approved')
      this.change(task, { state: 'approved' }, edit => edit.event(taskId, 'user', { kind: 'reviewApproved' }))
    const completes = this.settingsOf(task).effective.autoCompleteOnApproval.value
    // Warnings, for example about files that aren't the task's, have to be seen before the completion. "Complete task" shows them.
    const isPlain = completes && !(await this.preview(taskId)).warnings.length
    return isPlain ? await this.complete(taskId, true) : this.records.get(taskId)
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
    if (isTaskAtWork(task)) throw new Error('An agent works on this task. Stop it first.')
    // The task was completed in another window meanwhile.
    if (isDoneStatus(TASK_STATUSES, task.status) && !task.workflow.completion) return task
    const action = runsGit ? this.actionOf(task) : 'nothing'
    if (action === 'nothing') return this.close(taskId, null)
    this.refusals.delete(taskId)
    this.change(task, { state: 'completing' })
    const failed = (error: unknown): LocalWork => {
      this.noteRefusal(taskId, error)
      return { made: { action, outcome: 'failed', message: toErrorMessage(error) } }
    }
    const { made, delivery } = await this.workHere(task, action).catch(failed)
    if (delivery) {
      const late = new Promise(done => setTimeout(done, PATIENCE_MS).unref())
      await Promise.race([this.deliver(task, made, delivery), late])
    } else this.settle(taskId, made)
    return this.records.find(taskId) ?? task
  }
  private noteRefusal(taskId: string, error: unknown): void {
    const failure = toFailure(error)
    if (failure.transcript) this.refusals.set(taskId, failure)
  }
  /** Does the work that needs a remote. The person doesn't have to wait for it. */
  private deliver(task: Task, made: PostCompletionResult, delivery: Delivery): Promise<void> {
    const { branch, cwd, reason, run } = delivery
    const { id: taskId } = task
    const control = new AbortController()
    const stopped = new Promise<never>((_, reject) => {
      control.signal.addEventListener('abort', () => reject(new Error(STOPPED)))
    })
    if (this.records.find(taskId))
      this.change(task, { state: 'completing', reason }, edit => {
        // Names only the branch for now, because the pull request doesn't exist yet.
        const action = made.committedFiles === undefined ? 'createBranch' : 'commitToBranch'
        edit.update(taskId, {
          workflow: { ...edit.get(taskId).workflow, postCompletion: { ...made, action } },
        })
      })
    const ended = Promise.race([run(control.signal), stopped])
      .catch((error: unknown): PostCompletionResult => {
        this.noteRefusal(taskId, error)
        return { ...made, outcome: 'failed', message: toErrorMessage(error) }
      })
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
  /** Stops waiting for the remote. Commits that were made here stay, and can be pushed later. */
  async stop(taskId: string): Promise<void> {
    const delivery = this.deliveries.get(taskId)
    delivery?.stop()
    await delivery?.ended
    const task = this.records.get(taskId)
    // The task may have been deleted during its completion and restored since. Then it is still marked as being completed.
    if (task.workflow.completion?.reason) this.interrupt(task, STOPPED)
  }
  /** Stores the result of a completion. If it failed, the task stays open and shows the reason. */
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
      const { overrides, workflow } = edit.get(taskId)
      edit.update(taskId, { workflow: { ...workflow, ...rest } })
      // The message was for the commit that exists now, and not for later ones of the same task.
      if (overrides?.commitMessage)
        edit.update(taskId, { overrides: patchOverrides(overrides, { commitMessage: null }) })
      putInStatus(edit, taskId, statusOfRole(TASK_STATUSES, 'done')!.id, 'user')
    })
    return this.records.get(taskId)
  }
  /** Marks completions as failed that were interrupted when Orvo ended, because nobody knows how far they got. */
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

  /** Does everything that needs no remote, such as committing and merging. */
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
      const message = this.messageOf(task, action)
      const work = { projectCwd, worktreePath: worktreePath!, mode, message, into: targetBranch }
      await gitClient.run('migrateWorktree', work)
      // The merge has succeeded, even if the worktree can't be removed.
      const kept =
        mode === 'merge' ? await this.places.removeUnused(task, 'merged').catch(toErrorMessage) : null
      const stays = kept && { message: `the worktree stays, as ${kept}` }
      const made = { action, outcome: 'succeeded', migrateMode: mode, ...stays } as const
      return { made: { ...made, ...(targetBranch && { targetBranch }) } }
    }
    const wanted = { projectCwd, branch: preview.branch!, message: this.messageOf(task, action) }
    const made = worktreePath
      ? await gitClient.run('branchFromWorktree', { ...wanted, worktreePath })
      : (left ?? (await this.commitFromFolder(task, wanted, preview)))
    const result: PostCompletionResult = { action, outcome: 'succeeded', ...made, pushed: false }
    const place = { cwd: worktreePath ?? projectCwd, branch: made.branch }
    if (action === 'openPullRequest') {
      const run = async (signal: AbortSignal): Promise<PostCompletionResult> => {
        const about = { task, ...place, projectCwd, base: targetBranch, settings: effective, signal }
        // The branch isn't pushed here. The forge's adapter does that, because it may need the account's login.
        const opened = await openTaskPull(this.forge!, this.work, about)
        // The person has stopped the completion, but the pull request was opened already. So it is linked to the task.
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
    { branchCheckout, targetBranch }: TaskCompletionPreview,
  ): Promise<MadeBranch> {
    const paths = this.changedFiles(task)
    const stays = branchCheckout === 'stayOnNewBranch'
    const { branch, files } = await gitClient.run('branchFromFolder', { ...wanted, paths, stays })
    return {
      branch,
      committedFiles: files,
      ...(branchCheckout && { branchCheckout }),
      ...(targetBranch && { targetBranch }),
    }
  }

  private readonly committing = new Map<string, Promise<Task>>()
  /**
   * Commits the changes of a task. Calls at the same time make a single commit, because an agent needs a while to write the
   * message.
   */
  commitChanges(taskId: string): Promise<Task> {
    const running =
      this.committing.get(taskId) ??
      this.commitLeftovers(taskId).finally(() => this.committing.delete(taskId))
    this.committing.set(taskId, running)
    return running
  }
  /** Commits what the agents have left in the project's own folder. An agent writes the message. */
  private async commitLeftovers(taskId: string): Promise<Task> {
    const task = this.records.get(taskId)
    const cwd = this.places.rootOf(task.projectId)
    const paths = this.changedFiles(task)
    const work = { projectCwd: cwd, worktreePath: null, beganOn: null, mode: 'merge', paths } as const
    const { files } = await gitClient.run('readTaskWork', work)
    const digest = files ? await gitClient.run('readChangeDigest', { cwd }) : null
    if (!digest) {
      // The person has committed or discarded the changes, so the task mustn't go on offering to commit them.
      this.forgetLeftovers(task)
      throw new Error("None of the agents' changes are left to commit.")
    }
    const requireNoShared = async () => {
      const shared = await this.findSharedFiles(task)
      if (shared.length)
        throw new Error(`${describeShared(shared)} Commit them yourself among the project's changes.`)
    }
    await requireNoShared()
    const target = commitMessageTarget(this.appSettings(), task.projectId, cwd)
    const raw = await this.work.ask({ ...target, prompt: commitMessagePrompt(digest) })
    const message = normalizeCommitMessage(readMessage(raw), this.trailerOf(task))
    // The agent may have needed minutes for the message, and the person may have gone on in these files.
    await requireNoShared()
    const made = await gitClient.run('commitFiles', { cwd, paths, message }).catch((error: unknown) => {
      const { message: said, reason, transcript } = toFailure(error)
      if (reason !== 'commitRefused') throw error
      this.keepMessage(cwd, message)
      throw new KnownError(`${said}\n${KEPT_MESSAGE}`, reason, { transcript })
    })
    this.forgetLeftovers(task, edit => edit.event(taskId, 'system', { kind: 'changesCommitted', ...made }))
    return this.records.get(taskId)
  }
  private forgetLeftovers({ id, projectId }: Task, more?: (edit: TaskEdit) => void): void {
    this.records.edit(projectId, edit => {
      edit.update(id, { workflow: { ...edit.get(id).workflow, changes: null } })
      more?.(edit)
    })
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

/** Returns the message from an agent's answer, which may be JSON. */
function readMessage(raw: string): string {
  try {
    const { message } = JSON.parse(raw) as { message?: unknown }
    return typeof message === 'string' ? message : raw
  } catch {
    return raw
  }
}
