import { existsSync } from 'node:fs'
import { branchPlace } from '@shared/remote-places.ts'
import { DEFAULT_AGENT_ID, slugify } from '@shared/agent-ids.ts'
import type {
  PostCompletionAction,
  PostCompletionResult,
  Task,
  TaskCompletionPreview,
} from '@shared/contract/task-records.ts'
import { BEGAN_ON, PROJECT_FOLDER_HAS, toErrorMessage } from '@shared/errors.ts'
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
const FOLDER_CHANGED = `${PROJECT_FOLDER_HAS} other uncommitted changes. Commit or stash them first.`
const changedAlready = (path: string) =>
  `${PROJECT_FOLDER_HAS} uncommitted changes in ${path}, which this would change, too. Commit or stash them first.`
const beganElsewhere = (branch: string, checkedOut: string) =>
  `${BEGAN_ON} ${branch}, and the project folder has ${checkedOut} checked out. Merge it into ${branch} from its worktree.`
const NO_FORGE =
  'This project has no repository at a code forge, so no pull request can be opened. Add a remote, or choose another action after completion.'

const BEING_COMPLETED = 'This task is being completed.'
const INTERRUPTED = 'Orvo ended while the task was being completed.'
const STOPPED = 'it was stopped'
/** How long an answer waits for a remote. What comes later is told as a change of the task. */
const PATIENCE_MS = 1000

/** What is left to do at a remote, once all is done that can be done here. */
interface Delivery {
  reason: 'pushing' | 'openingPullRequest'
  /** Where the branch is known. */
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

/** Approving and completing, with the work in git that follows. */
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

  /** Committed from the project's folder by an attempt that got no further; the folder holds nothing of it any more. */
  private leftToDeliver(task: Task): MadeBranch | null {
    const { postCompletion: last } = task.workflow
    if (this.places.worktreeOf(task) || last?.outcome !== 'failed') return null
    const { branch, branchCheckout, committedFiles, targetBranch } = last
    return branch && committedFiles ? { branch, branchCheckout, committedFiles, targetBranch } : null
  }

  /** Also where there is one that the person has no account at. */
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
    // A part is merged with the whole.
    const hasOwn = !task.slice && task.envId?.startsWith(WORKTREE)
    if (leaves && !hasOwn) return { preview }
    // Of a note that is ticked off nothing lies anywhere: neither git nor a remote has to answer for that.
    if (!isBegun(task)) return { preview: { ...preview, skipped: true } }
    // The person can still complete the task without what was there.
    if (!leaves && worktreePath && !existsSync(worktreePath))
      return { preview: { ...preview, refusal: `The worktree ${worktreePath} is gone.` } }
    const projectCwd = this.places.rootOf(task.projectId)
    const beganOn = worktreePath && this.places.findOrigin(worktreePath)
    const work = { projectCwd, worktreePath, beganOn, paths: this.changedFiles(task) }
    const found = await gitClient.run('readTaskWork', work).catch((error: unknown) => {
      if (leaves) return null
      throw error
    })
    // A worktree that is gone keeps nobody from completing a task that does nothing there.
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
    // What would be left in the worktree can be merged all the same.
    const migrates = action === 'migrateToProject' || leaves
    const merges = migrates && preview.migrateMode === 'merge'
    const planned = {
      ...preview,
      ...rest,
      skipped: files === 0 && found.commits === 0 && !missing,
      branch: this.branchOf(task),
      refusal:
        forgeRefusal ||
        missing ||
        (migrates && checkedOut && beganElsewhere(found.targetBranch!, checkedOut)) ||
        (merges && !found.targetBranch && `${PROJECT_FOLDER_HAS} no branch checked out.`) ||
        (action === 'commitToBranch' && blockedBy && FOLDER_CHANGED) ||
        (migrates && blockedBy && changedAlready(blockedBy)) ||
        (merges && conflict) ||
        null,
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
    // Another window was faster.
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
  /** Waits for a remote, while the person goes on with everything else. */
  private deliver(task: Task, made: PostCompletionResult, delivery: Delivery): Promise<void> {
    const { branch, cwd, reason, run } = delivery
    const { id: taskId } = task
    const control = new AbortController()
    const stopped = new Promise<never>((_, reject) => {
      control.signal.addEventListener('abort', () => reject(new Error(STOPPED)))
    })
    if (this.records.find(taskId))
      this.change(task, { state: 'completing', reason }, edit => {
        // Of a pull request it says nothing before there is one.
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
  /** Ends the wait for a remote. What was made here stays, and can be given away later. */
  async stop(taskId: string): Promise<void> {
    const delivery = this.deliveries.get(taskId)
    delivery?.stop()
    await delivery?.ended
    const task = this.records.get(taskId)
    // It was deleted while the remote answered, and is back.
    if (task.workflow.completion?.reason) this.interrupt(task, STOPPED)
  }
  /** A failure keeps the task with the person, and says why. */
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
  /** What was being completed when the program ended: nobody knows how far it came. */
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

  /** All that needs no remote. */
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
      // As a merge by hand is called.
      const message = `Merge task#${task.number}: ${this.messageOf(task)}`
      const work = { projectCwd, worktreePath: worktreePath!, mode, message, into: targetBranch }
      await gitClient.run('migrateWorktree', work)
      // The work has arrived, also when its old folder can't be removed.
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
        // The forge pushes it, with the account if need be.
        const opened = await openTaskPull(this.forge!, this.work, about)
        // It was stopped too late: there is one now.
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
  /** Who asks twice while an agent writes the message gets one commit. */
  commitChanges(taskId: string): Promise<Task> {
    const running =
      this.committing.get(taskId) ??
      this.commitLeftovers(taskId).finally(() => this.committing.delete(taskId))
    this.committing.set(taskId, running)
    return running
  }
  /** Commits what the agents of a finished task left in the project's own folder, with a message by an agent. */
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

/** Agents that were asked for a schema answer with a record. */
function readMessage(raw: string): string {
  try {
    const { message } = JSON.parse(raw) as { message?: unknown }
    return typeof message === 'string' ? message : raw
  } catch {
    return raw
  }
}
