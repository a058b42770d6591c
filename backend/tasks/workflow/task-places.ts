import { existsSync } from 'node:fs'
import type { Task } from '@shared/contract/task-records.ts'
import { resolveInside } from '../../resolve-inside.ts'
import { gitClient } from '../../git/git-client.ts'
import { findWorktreeLoss, isTrusted, requireTrustedFiles } from '../../git/trust.ts'
import type { FormerWork } from '../../git/worktrees/restore-worktree.ts'
import { findTargetBranch, LinkedWorktrees, TERMINAL_IS_USED } from '../../git/worktrees/linked-worktrees.ts'
import { settleIn } from '../../git/worktrees/worktree-identity.ts'
import { isBegun } from '@shared/tasks/workflow-rules.ts'
import type { Backend } from '../../service.ts'
import { findProject } from '../../workspace/app-data.ts'
import { requireProjectFolder } from '../../workspace/project-folder.ts'
import type { TaskRecords } from '../task-records.ts'
import { isOpen, nearestEnv, takeOverWorktree, wholeOf } from '../task-relations.ts'
import type { StepPlace } from './step-run.ts'

export const WORKTREE = 'wt:'

type EarlierWork = FormerWork & { number: number }

export class TaskPlaces {
  private readonly worktrees: LinkedWorktrees
  private readonly making = new Map<string, Promise<void>>()

  constructor(
    private readonly backend: Backend,
    private readonly records: TaskRecords,
    private readonly findWorkerIn: (folder: string) => string | null,
    private readonly isTerminalUsedIn: (folder: string) => boolean,
    private readonly endIdleAgentsIn: (folder: string) => Promise<void>,
  ) {
    this.worktrees = new LinkedWorktrees(backend)
  }

  rootOf(projectId: string): string {
    return findProject(this.backend.database.documents, projectId).path
  }
  /**
   * Throws if the project's folder is missing, before anything is done in one that only took its place. If the person hasn't answered
   * yet for its repository, they are asked: git isn't used there before, and the task would fail.
   */
  async requireRoot(projectId: string): Promise<void> {
    const root = this.rootOf(projectId)
    await requireProjectFolder(this.backend.database.documents, root)
    if (!isTrusted(root)) await requireTrustedFiles(root)
  }
  /** Returns the worktree of a task, or that of its nearest parent that has one. */
  worktreeOf(task: Task): string | null {
    const envId = nearestEnv(this.records.tasksOf(task.projectId), task)
    return envId?.startsWith(WORKTREE) ? envId.slice(WORKTREE.length) : null
  }
  /** Explains why the worktree of a task can't be used any more. Null if it can, or if there is none. */
  findLoss(task: Task): string | null {
    const folder = this.worktreeOf(task)
    // Sub-tasks share the worktree of their parent.
    return folder && this.worktrees.findLoss({ id: this.ownerOf(task).id, folder })
  }
  /** Remembers which worktree a task was given, because another one may be at the same path later. */
  settle(task: Task, folder: string, inPlaceOfFormer = false): void {
    settleIn(this.backend.database.documents, { id: this.ownerOf(task).id, folder }, inPlaceOfFormer)
  }
  /** Returns the branch into which a worktree will be merged. Null if that isn't known. */
  findOrigin(worktreePath: string): string | null {
    return findTargetBranch(this.backend.database.documents, worktreePath)
  }
  hasPlace(task: Task): boolean {
    return nearestEnv(this.records.tasksOf(task.projectId), task) !== null
  }
  /** Returns the task that gets a new worktree. It is the topmost open parent, so that all sub-tasks work in the same one. */
  ownerOf(task: Task): Task {
    return wholeOf(this.records.tasksOf(task.projectId), task)
  }
  /** Returns the folder in which a task is worked on. By this, the engine notices if two tasks would use the same one. */
  folderOf(task: Task): string {
    return this.worktreeOf(task) ?? this.rootOf(task.projectId)
  }

  /** Returns the task's earlier worktree if it was deleted. A new one continues with what is left of it. */
  private findFormer({ id }: Task): string | undefined {
    const events = this.records.store.listParts('entry', id).map(({ event }) => event)
    const last = events.findLast(event => event?.kind === 'envAssigned')
    // If the person has removed the worktree from the task themselves, they want to begin anew.
    if (last?.envId !== null || !last.reason || !last.from?.startsWith(WORKTREE)) return undefined
    return last.from.slice(WORKTREE.length)
  }
  /** Explains that an earlier worktree of the task still has its files, but no repository that they could be merged from. */
  explainLostWork({ id }: Task): string | null {
    for (const { event } of this.records.store.listParts('entry', id)) {
      const path =
        event?.kind === 'envAssigned' && event.from?.startsWith(WORKTREE) && event.from.slice(WORKTREE.length)
      const loss = path && existsSync(path) && findWorktreeLoss(path)
      if (loss) return loss
    }
    return null
  }
  /**
   * Lists the work of completed tasks that had to be done before this one. Orvo hasn't merged it itself if a pull request was merged
   * at the forge. Then the earlier task's worktree tells what it was.
   */
  private async listEarlierWork({ blockedBy, projectId }: Task): Promise<EarlierWork[]> {
    const works: EarlierWork[] = []
    for (const id of blockedBy) {
      const earlier = this.records.tasksOf(projectId).get(id)
      const { branch = null, outcome = 'succeeded' } = earlier?.workflow.postCompletion ?? {}
      if (!earlier || isOpen(earlier) || outcome !== 'succeeded') continue
      const path = this.worktreeOf(earlier) ?? this.findFormer(earlier)
      const gone = path ? this.worktrees.findGone(path) : null
      const head =
        (path && !gone && (await gitClient.run('readHead', { cwd: path }).catch(() => null))) || undefined
      const work = { branch, head, target: path ? this.findOrigin(path) : null, ...gone }
      if (work.branch || work.head)
        works.push({ number: earlier.number, ...work, branch: branch ?? work.branch })
    }
    return works
  }
  private async findStart(task: Task): Promise<string | undefined> {
    const works = await this.listEarlierWork(task)
    const [start, ...others] = await this.worktrees.findStarts(this.rootOf(task.projectId), works)
    if (!others.length) return start
    const places = works
      .map(({ branch, number, target }) => `#${number} is on ${branch ?? target}`)
      .join(', ')
    throw new Error(`This task builds on work that isn't in one place yet: ${places}. Merge that, and retry.`)
  }
  async create(task: Task, allowLowDisk = false, inPlaceOf = this.findFormer(task)) {
    const worktree = await this.worktrees.create({
      cwd: this.rootOf(task.projectId),
      commit: inPlaceOf ? undefined : await this.findStart(task),
      threadId: null,
      nameHint: `${task.number} ${task.title}`,
      inPlaceOf,
      allowLowDisk,
    })
    this.settle(task, worktree.path, !!inPlaceOf)
    return worktree
  }
  /**
   * Removes a task's worktree. That is done only if Orvo has created it, if nothing would be lost, and if no other task uses it.
   * Otherwise, returns why it stays.
   */
  async removeUnused(task: Task, reason: 'merged' | 'deleted'): Promise<string | null> {
    const path = this.worktreeOf(task)
    if (!path) return null
    const projectCwd = this.rootOf(task.projectId)
    const other = [...this.records.tasksOf(task.projectId).values()].find(
      known => known.id !== task.id && isOpen(known) && isBegun(known) && this.worktreeOf(known) === path,
    )
    if (other) return `#${other.number} is worked on there`
    if (!(await this.worktrees.isOurs(projectCwd, path))) return 'it is one of your own'
    // This is checked last, because somebody may have begun to work there meanwhile.
    const worker = this.findWorkerIn(path)
    if (worker) return `“${worker}” works there`
    if (this.isTerminalUsedIn(path)) return TERMINAL_IS_USED
    const endAgents = () => this.endIdleAgentsIn(path)
    const { kept } = await this.worktrees.remove(projectCwd, path, endAgents, true)
    if (kept) return kept
    this.leave(path, reason)
    // An agent that is still open would write its next files into the deleted folder, outside of any repository.
    await endAgents()
    return null
  }
  /**
   * Takes a worktree that can't be used any more from its tasks. A new one may be at the same path by now, because an agent has gone
   * on working.
   */
  leave(path: string, why: string): void {
    const isLeftBehind = existsSync(path) && findWorktreeLoss(path)
    const reason = isLeftBehind ? `left at ${path}, as its repository is gone` : why
    const from = WORKTREE + path
    for (const projectId of this.records.store.listProjects()) {
      const tasks = [...this.records.tasksOf(projectId).values()].filter(
        task => task.envId === from && this.findLoss(task),
      )
      if (!tasks.length) continue
      this.records.edit(projectId, edit => {
        for (const { id } of tasks) {
          edit.update(id, { envId: null })
          edit.event(id, 'system', { kind: 'envAssigned', envId: null, from, reason })
        }
      })
    }
  }

  /** Creates the worktree of a task. If agents begin on several of its sub-tasks at the same time, it is created only once. */
  private makeFor(owner: Task, allowLowDisk: boolean, inPlaceOf?: string): Promise<void> {
    const make = async () => {
      const { path } = await this.create(owner, allowLowDisk, inPlaceOf)
      this.records.edit(owner.projectId, edit => {
        const envId = WORKTREE + path
        edit.update(owner.id, { envId })
        edit.event(owner.id, 'system', { kind: 'envAssigned', envId, from: null, created: true })
      })
    }
    const making = this.making.get(owner.id) ?? make().finally(() => this.making.delete(owner.id))
    this.making.set(owner.id, making)
    return making
  }
  /** Returns a folder in which to continue after the task's worktree is gone, for example because it was merged. */
  async goOn(taskId: string, inPlaceOf: string): Promise<StepPlace | null> {
    const task = this.records.find(taskId)
    if (!task) return null
    const path = this.worktreeOf(task)
    if (path) this.leave(path, 'deleted')
    return await this.prepare(taskId, true, false, inPlaceOf)
  }
  /**
   * Refuses to start an agent in the project's folder while that lacks commits of this task, or of one that had to be done before
   * it. The agent would do that work again, on a second branch.
   */
  private async requireEarlierWork(task: Task): Promise<void> {
    const { branch } = task.workflow.postCompletion ?? {}
    const cwd = this.rootOf(task.projectId)
    const refuse = (whose: string, place: string | null) => {
      throw new Error(
        `The work on ${whose} is on the branch ${place}. Check that out in the project folder, and retry.`,
      )
    }
    if (branch && !(await gitClient.run('hasWorkOf', { cwd, branch }))) refuse('this task so far', branch)
    for (const { number, ...work } of await this.listEarlierWork(task)) {
      const [lacking] = await this.worktrees.findStarts(cwd, [work])
      if (lacking) refuse(`#${number}`, work.branch ?? work.target)
    }
  }
  /** Creates a worktree for a task, unless the task has a folder already, or the repository has no commits yet. */
  async make(taskId: string, allowLowDisk: boolean, inPlaceOf?: string): Promise<void> {
    const { projectId } = this.records.get(taskId)
    await this.requireRoot(projectId)
    if (!(await gitClient.run('hasCommit', { cwd: this.rootOf(projectId) }))) return
    const task = this.records.get(taskId)
    if (!this.hasPlace(task)) await this.makeFor(this.ownerOf(task), allowLowDisk, inPlaceOf)
  }
  /** Returns the project's folder within a worktree. It isn't the worktree itself if the project is only a part of the repository. */
  private async findFolderIn(path: string, projectRootPath: string): Promise<string> {
    const known = (await this.worktrees.list(projectRootPath)).find(worktree => worktree.path === path)
    // In the branch, the project's folder may be a link. Agents would read and write whatever that leads to.
    const isThere = known && existsSync(known.folder) && resolveInside(path, known.folder)
    return isThere ? known.folder : path
  }
  /** Returns the folder that has a task's work: its worktree, or the project's own folder once that was merged. */
  async findWork(taskId: string): Promise<string> {
    const task = this.records.get(taskId)
    const [path, projectRootPath] = [this.worktreeOf(task), this.rootOf(task.projectId)]
    const { action, outcome } = task.workflow.postCompletion ?? {}
    const isMerged = !isOpen(task) && action === 'migrateToProject' && outcome === 'succeeded'
    return path && !isMerged ? await this.findFolderIn(path, projectRootPath) : projectRootPath
  }
  /** Returns the folder in which agents work on a task. If the task should have a worktree, it is created first. */
  async prepare(
    taskId: string,
    makesOwn: boolean,
    allowLowDisk: boolean,
    inPlaceOf?: string,
  ): Promise<StepPlace> {
    // Reads the task again each time, because it may be changed while the worktree is created.
    const task = () => this.records.get(taskId)
    const projectRootPath = this.rootOf(task().projectId)
    await this.requireRoot(task().projectId)
    if (makesOwn) await this.make(taskId, allowLowDisk, inPlaceOf)
    const path = this.worktreeOf(task())
    if (!path) {
      await this.requireEarlierWork(task())
      return { cwd: projectRootPath, projectRootPath }
    }
    if (!this.ownerOf(task()).envId)
      this.records.edit(task().projectId, edit => takeOverWorktree(edit, task()))
    const loss = this.findLoss(task())
    if (loss) {
      // Agents that were started in the deleted folder can't continue there, even after it is restored.
      await this.endIdleAgentsIn(path)
      // If the worktree was deleted by hand, it is restored from its branch.
      const owner = this.ownerOf(task()).id
      if (!(await this.worktrees.restore(projectRootPath, { id: owner, folder: path })))
        throw new Error(`${loss} Choose another environment for the task, and retry.`)
    }
    const targetBranch = this.findOrigin(path)
    if (targetBranch && !this.findWorkerIn(path)) {
      const head = await gitClient.run('readHead', { cwd: path })
      const isNew = head && (await gitClient.run('hasArrived', { cwd: path, head, target: targetBranch }))
      const commit = isNew ? await this.findStart(task()) : undefined
      await gitClient.run('renewWorktree', { cwd: path, targetBranch, commit })
    }
    return { cwd: await this.findFolderIn(path, projectRootPath), projectRootPath }
  }
}
