import { join } from 'node:path'
import type {
  DiskEcosystem,
  DiskHolder,
  DiskItem,
  DiskKeepList,
  DiskReport,
  DiskUnattributedEntry,
  DiskWorktree,
  DiskWorktreeOwner,
} from '@shared/contract/disk-space.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Task } from '@shared/contract/task-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import type { Invoke } from '../automations/run-context.ts'
import { describeUnsavedWork } from '../git/worktrees/unsaved-work.ts'
import type { Backend } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { diskClient } from './disk-client.ts'
import type { MeasuredFolder } from './measure-folder.ts'

const KIND = 'disk'
const AT_WORK = ['running', 'awaitingInput']
const NO_REPORT: DiskReport = {
  scannedAtMs: 0,
  complete: false,
  cancelled: false,
  worktrees: [],
  unattributed: [],
  outside: [],
  byEcosystem: [],
}

interface Place {
  project: Project
  /** Null for the project's own folder. */
  worktree: GitLinkedWorktree | null
  path: string
}

function sumByEcosystem(
  items: readonly Pick<DiskItem, 'ecosystem' | 'uniqueBytes'>[],
): DiskReport['byEcosystem'] {
  const sums = new Map<DiskEcosystem, number>()
  for (const { ecosystem, uniqueBytes } of items)
    sums.set(ecosystem, (sums.get(ecosystem) ?? 0) + uniqueBytes)
  return [...sums]
}

/** Knows what the worktrees and their build output take, and who uses them. */
export class DiskScan {
  private last: Promise<unknown> = Promise.resolve()
  private cancelled = 0

  constructor(
    private readonly backend: Backend,
    private readonly invoke: Invoke,
  ) {}

  get report(): DiskReport | null {
    return this.backend.database.documents.get<DiskReport>(KIND, 'report') ?? null
  }
  get keep(): DiskKeepList {
    return this.backend.database.documents.get<DiskKeepList>(KIND, 'keep') ?? { version: 1, paths: {} }
  }
  setKeep(path: string, isKept: boolean): DiskKeepList {
    const { [path]: _, ...others } = this.keep.paths
    const keep: DiskKeepList = { version: 1, paths: isKept ? { ...others, [path]: true } : others }
    this.backend.database.documents.put(KIND, 'keep', keep)
    this.backend.emit('disk-space:keep', keep)
    return keep
  }

  cancel(): void {
    this.cancelled++
    void diskClient.run('cancelMeasures', null).catch(() => {})
  }
  /** One scan at a time: two would only slow each other down. */
  scan(paths: readonly string[] | null): Promise<DiskReport> {
    const run = this.last.then(
      () => this.measure(paths),
      () => this.measure(paths),
    )
    this.last = run
    return run
  }

  private async listPlaces(): Promise<Place[]> {
    const projects = listProjects(this.backend.database.documents)
    const found = await Promise.all(
      projects.map(async (project): Promise<Place[]> => {
        const worktrees = await this.invoke('list_git_worktrees', { cwd: project.path }).catch(() => [])
        const managed = worktrees.filter(({ appManaged, prunable }) => appManaged && !prunable)
        return [
          { project, worktree: null, path: project.path },
          ...managed.map(worktree => ({ project, worktree, path: worktree.path })),
        ]
      }),
    )
    return found.flat()
  }
  private async measure(paths: readonly string[] | null): Promise<DiskReport> {
    const own = this.cancelled
    const places = await this.listPlaces()
    const wanted = places.filter(({ path }) => !paths || paths.includes(path))
    const before = this.report ?? NO_REPORT
    const known = new Set(places.map(({ path }) => path))
    const isOld = (path: string) => known.has(path) && !wanted.some(place => place.path === path)
    const worktrees = before.worktrees.filter(({ path }) => isOld(path))
    const measured = new Set<string>()
    const loose: DiskUnattributedEntry[] = []
    for (const [scanned, place] of wanted.entries()) {
      if (this.cancelled !== own) break
      this.backend.emit('disk-space:scan-progress', {
        scanned,
        total: wanted.length,
        currentPath: place.path,
      })
      const found = await diskClient.run('measureFolder', { path: place.path })
      if (!found) break
      measured.add(place.path)
      if (place.worktree) worktrees.push(await this.describe(place, place.worktree, found))
      else loose.push(...this.describeLoose(place.project, found))
    }
    const isCancelled = this.cancelled !== own
    // What a cancelled scan didn't reach stands as it was.
    const kept = (path: string) => ![...measured].some(folder => isPathInside(path, folder))
    const left = before.worktrees.filter(
      ({ path }) => known.has(path) && !worktrees.some(worktree => worktree.path === path),
    )
    const all = [...worktrees, ...left]
    const report: DiskReport = {
      scannedAtMs: Date.now(),
      complete: paths === null ? !isCancelled : before.complete,
      cancelled: isCancelled,
      worktrees: all,
      unattributed: [...loose, ...before.unattributed.filter(({ path }) => kept(path))],
      outside: [],
      byEcosystem: sumByEcosystem(all.flatMap(({ items }) => items)),
    }
    this.backend.database.documents.put(KIND, 'report', report)
    this.backend.emit('disk-space:report', report)
    return report
  }

  private describeLoose({ id, name, path }: Project, { outputs }: MeasuredFolder): DiskUnattributedEntry[] {
    return outputs.map(({ relativePath, ecosystem: label, ...sizes }) => {
      const folder = join(path, relativePath)
      return { id: folder, path: folder, projectId: id, projectName: name, label, deletable: false, ...sizes }
    })
  }
  private async describe(
    { project, path }: Place,
    worktree: GitLinkedWorktree,
    { outputs, ...whole }: MeasuredFolder,
  ): Promise<DiskWorktree> {
    const task = await this.invoke('find_task_for_worktree', { cwd: path }).catch(() => null)
    const role = task && roleOfStatus(await this.invoke('list_task_statuses', null), task.status)
    const unsaved = await diskClient.run('findUnsavedWork', { cwd: project.path, path }).catch(() => null)
    const unsavedWork = !unsaved || describeUnsavedWork(unsaved).length > 0
    const sizes = { approximate: false, mergedDirty: !!unsaved?.uncommitted && !unsaved.commits }
    const items = outputs.map((output): DiskItem => ({
      id: join(path, output.relativePath),
      kind: 'buildOutput',
      ...sizes,
      ...output,
      unsavedWork: false,
    }))
    const isDone = role === 'done'
    return {
      path,
      projectId: project.id,
      projectName: project.name,
      branch: worktree.branch ?? '',
      worktreeBytes: whole.uniqueBytes,
      owner: await this.findOwner(worktree, task, role ?? null),
      lifecycle: {
        kind: isDone ? 'finished' : 'active',
        ...(isDone && { reason: 'taskDone', ...(task!.closedAt && { sinceMs: task!.closedAt }) }),
      },
      items: [
        ...items,
        {
          id: path,
          kind: 'wholeWorktree',
          relativePath: '',
          ecosystem: 'worktree',
          ...whole,
          ...sizes,
          unsavedWork,
        },
      ],
    }
  }
  private async findOwner(
    { threadId }: GitLinkedWorktree,
    task: Task | null,
    statusRole: ReturnType<typeof roleOfStatus> | null,
  ): Promise<DiskWorktreeOwner> {
    if (task && statusRole) {
      const { id: taskId, projectId, number, title, closedAt } = task
      const closed = closedAt ? { closedAtMs: closedAt } : {}
      return { kind: 'task', taskId, projectId, number, title, statusRole, ...closed }
    }
    if (!threadId) return { kind: 'none' }
    const threads = await this.invoke('list_ai_thread_summaries', null).catch(() => [])
    const thread = threads.find(known => known.threadId === threadId)
    return { kind: 'thread', ...(thread && { title: thread.title }), archived: thread?.archived ?? false }
  }

  /** Who uses the items of the last report. */
  async listInUse(): Promise<[string, DiskHolder][]> {
    const worktrees = this.report?.worktrees ?? []
    const items = worktrees.flatMap(({ path, items: all }) =>
      all.map(({ id, relativePath }) => ({ id, root: path, folder: join(path, relativePath) })),
    )
    if (!items.length) return []
    const users = await diskClient.run(
      'findOutputUsers',
      items.map(({ root, folder }) => ({ root, folder })),
    )
    const tasks = new Map(
      await Promise.all(worktrees.map(async ({ path }) => [path, await this.findTaskAtWork(path)] as const)),
    )
    return items.flatMap(({ id, root }, at): [string, DiskHolder][] => {
      const holder = tasks.get(root) ?? users[at]
      return holder ? [[id, holder]] : []
    })
  }
  async findTaskAtWork(path: string): Promise<DiskHolder | null> {
    const task = await this.invoke('find_task_for_worktree', { cwd: path }).catch(() => null)
    return task && AT_WORK.includes(task.workflow.state)
      ? { kind: 'taskLease', taskId: task.id, number: task.number }
      : null
  }
}
