import { existsSync } from 'node:fs'
import type { Task } from '@shared/contract/task-records.ts'
import { gitClient } from '../../git/git-client.ts'
import { findTargetBranch, LinkedWorktrees, TERMINAL_IS_USED } from '../../git/worktrees/linked-worktrees.ts'
import { isBegun } from '@shared/tasks/workflow-rules.ts'
import type { Backend } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { findProject } from '../../workspace/app-data.ts'
import type { TaskRecords } from '../task-records.ts'
import { isOpen, nearestEnv, takeOverWorktree, wholeOf } from '../task-relations.ts'
import type { StepPlace } from './step-run.ts'

export const WORKTREE = 'wt:'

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
  /** The worktree of a task or of its nearest ancestor with one. */
  worktreeOf(task: Task): string | null {
    const envId = nearestEnv(this.records.tasksOf(task.projectId), task)
    return envId?.startsWith(WORKTREE) ? envId.slice(WORKTREE.length) : null
  }
  /** The branch into which the worktree will be merged; null if unknown. */
  findOrigin(worktreePath: string): string | null {
    return findTargetBranch(this.backend.database.documents, worktreePath)
  }
  hasPlace(task: Task): boolean {
    return nearestEnv(this.records.tasksOf(task.projectId), task) !== null
  }
  /** The task that gets a new worktree: the topmost open ancestor, so that all sub-tasks share it. */
  ownerOf(task: Task): Task {
    return wholeOf(this.records.tasksOf(task.projectId), task)
  }
  /** The folder that a task uses, to detect tasks that would work in the same one. */
  folderOf(task: Task): string {
    return this.worktreeOf(task) ?? this.rootOf(task.projectId)
  }

  /** The task's former worktree, if it was deleted. A new one continues with what is left of it. */
  private findFormer({ id }: Task): string | undefined {
    const events = this.records.store.listParts('entry', id).map(({ event }) => event)
    const last = events.findLast(event => event?.kind === 'envAssigned')
    // If the person unlinked the worktree themselves, they want to start anew.
    if (last?.envId !== null || !last.reason || !last.from?.startsWith(WORKTREE)) return undefined
    return last.from.slice(WORKTREE.length)
  }
  async create(task: Task, allowLowDisk = false, inPlaceOf = this.findFormer(task)) {
    const { documents } = this.backend.database
    return await this.worktrees.create({
      cwd: this.rootOf(task.projectId),
      threadId: null,
      nameHint: `${task.number} ${task.title}`,
      parentDir: readSettings(documents).gitWorktreeParentDirectory || null,
      inPlaceOf,
      allowLowDisk,
    })
  }
  /**
   * Removes a task's worktree if the app created it, it has no unsaved work, and no other task uses it. Otherwise returns why it
   * stays.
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
    // Checked last, because work may have begun there meanwhile.
    const worker = this.findWorkerIn(path)
    if (worker) return `“${worker}” works there`
    if (this.isTerminalUsedIn(path)) return TERMINAL_IS_USED
    const { kept } = await this.worktrees.remove(projectCwd, path, true)
    if (!kept) this.leave(path, reason)
    return kept
  }
  leave(path: string, reason: string): void {
    const from = WORKTREE + path
    for (const projectId of this.records.store.listProjects()) {
      const tasks = [...this.records.tasksOf(projectId).values()].filter(({ envId }) => envId === from)
      if (!tasks.length) continue
      this.records.edit(projectId, edit => {
        for (const { id } of tasks) {
          edit.update(id, { envId: null })
          edit.event(id, 'system', { kind: 'envAssigned', envId: null, from, reason })
        }
      })
    }
  }

  /** Creates a task's worktree. Agents that begin on several sub-tasks at once share one creation. */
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
  /** Returns a new folder to continue in after the worktree is gone, for example after its merge. */
  async goOn(taskId: string, inPlaceOf: string): Promise<StepPlace | null> {
    const task = this.records.find(taskId)
    if (!task) return null
    const path = this.worktreeOf(task)
    if (path && !existsSync(path)) this.leave(path, 'deleted')
    return await this.prepare(taskId, true, false, inPlaceOf)
  }
  /** The folder for a step's agents. Creates the task's worktree if it should have one. */
  async prepare(
    taskId: string,
    makesOwn: boolean,
    allowLowDisk: boolean,
    inPlaceOf?: string,
  ): Promise<StepPlace> {
    // Read again each time, because creating the worktree and the person may change the record.
    const task = () => this.records.get(taskId)
    const projectRootPath = this.rootOf(task().projectId)
    const canMake = makesOwn && (await gitClient.run('hasCommit', { cwd: projectRootPath }))
    if (canMake && !this.hasPlace(task())) await this.makeFor(this.ownerOf(task()), allowLowDisk, inPlaceOf)
    const path = this.worktreeOf(task())
    if (!path) return { cwd: projectRootPath, projectRootPath }
    if (!this.ownerOf(task()).envId)
      this.records.edit(task().projectId, edit => takeOverWorktree(edit, task()))
    if (!existsSync(path)) {
      // Agents that began in the deleted folder can't continue there.
      await this.endIdleAgentsIn(path)
      // A worktree that was deleted by hand is restored from its branch.
      if (!(await this.worktrees.restore(projectRootPath, path)))
        throw new Error(`The worktree ${path} is gone. Choose another environment for the task, and retry.`)
    }
    const known = (await this.worktrees.list(projectRootPath)).find(worktree => worktree.path === path)
    const cwd = known?.folder && existsSync(known.folder) ? known.folder : path
    return { cwd, projectRootPath }
  }
}
