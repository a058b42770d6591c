import { existsSync } from 'node:fs'
import type { Task } from '@shared/contract/task-records.ts'
import { gitClient } from '../../git/git-client.ts'
import { LinkedWorktrees } from '../../git/linked-worktrees.ts'
import type { Backend } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { findProject } from '../../workspace/app-data.ts'
import type { TaskRecords } from '../task-records.ts'
import { nearestEnv } from '../task-relations.ts'
import type { StepPlace } from './step-run.ts'

export const WORKTREE = 'wt:'

/** The folders in which tasks are worked on. */
export class TaskPlaces {
  private readonly worktrees: LinkedWorktrees

  constructor(
    private readonly backend: Backend,
    private readonly records: TaskRecords,
  ) {
    this.worktrees = new LinkedWorktrees(backend)
  }

  rootOf(projectId: string): string {
    return findProject(this.backend.database.documents, projectId).path
  }
  /** The worktree of a task, or of the task that it is a part of. */
  worktreeOf(task: Task): string | null {
    const envId = nearestEnv(this.records.tasksOf(task.projectId), task)
    return envId?.startsWith(WORKTREE) ? envId.slice(WORKTREE.length) : null
  }
  hasPlace(task: Task): boolean {
    return nearestEnv(this.records.tasksOf(task.projectId), task) !== null
  }
  /** Names the folder for those who must not work there at once. */
  folderOf(task: Task): string {
    return this.worktreeOf(task) ?? this.rootOf(task.projectId)
  }

  async create(task: Task, allowLowDisk = false) {
    const { documents } = this.backend.database
    return await this.worktrees.create({
      cwd: this.rootOf(task.projectId),
      threadId: null,
      nameHint: `${task.number} ${task.title}`,
      parentDir: readSettings(documents).gitWorktreeParentDirectory || null,
      allowLowDisk,
    })
  }
  /** The worktree of a task goes once its work is elsewhere. */
  async remove(task: Task, reason: string): Promise<void> {
    const path = this.worktreeOf(task)
    if (!path) return
    await this.worktrees.remove(this.rootOf(task.projectId), path)
    this.records.edit(task.projectId, edit => {
      const from = WORKTREE + path
      for (const { id, envId } of edit.tasks.values()) {
        if (envId !== from) continue
        edit.update(id, { envId: null })
        edit.event(id, 'system', { kind: 'envAssigned', envId: null, from, reason })
      }
    })
  }

  /** Where the agents of a step work; makes the task's worktree when it should have one. */
  async prepare(taskId: string, makesOwn: boolean, allowLowDisk: boolean): Promise<StepPlace> {
    const task = this.records.get(taskId)
    const projectRootPath = this.rootOf(task.projectId)
    if (!this.hasPlace(task) && makesOwn && (await gitClient.run('hasCommit', { cwd: projectRootPath }))) {
      const worktree = await this.create(task, allowLowDisk)
      this.records.edit(task.projectId, edit => {
        const envId = WORKTREE + worktree.path
        edit.update(taskId, { envId })
        edit.event(taskId, 'system', { kind: 'envAssigned', envId, from: null, created: true })
      })
      return { cwd: worktree.folder, projectRootPath }
    }
    const path = this.worktreeOf(task)
    if (!path) return { cwd: projectRootPath, projectRootPath }
    if (!existsSync(path))
      throw new Error(`The worktree ${path} is gone. Choose another environment for the task, and retry.`)
    const known = (await this.worktrees.list(projectRootPath)).find(worktree => worktree.path === path)
    const cwd = known?.folder && existsSync(known.folder) ? known.folder : path
    return { cwd, projectRootPath }
  }
}
