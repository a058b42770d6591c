import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type {
  DiskEcosystem,
  DiskHolder,
  DiskItem,
  DiskKeepList,
  DiskOutsideEntry,
  DiskReport,
  DiskUnattributedEntry,
  DiskWorktree,
  DiskWorktreeOwner,
} from '@shared/contract/disk-space.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Task } from '@shared/contract/task-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { PROJECT_BUILD_FOLDER_KINDS } from '@shared/disk-space/project-build-folders.ts'
import { isPathInside } from '@shared/paths.ts'
import { roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import type { Invoke } from '../automations/run-context.ts'
import { describeUnsavedWork } from '../git/worktrees/unsaved-work.ts'
import type { Backend } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { readSettings } from '../settings/settings-service.ts'
import { diskClient, measureClients, outsideClient } from './disk-client.ts'
import { matchesPattern } from './matches-pattern.ts'
import type { MeasuredFolder } from './measure-folder.ts'
import type { OutsideCache } from './outside-caches.ts'

const KIND = 'disk'
const AT_WORK = ['running', 'awaitingInput']
const DAY = 86_400_000
/** What every person's settings hold until they say otherwise. */
const NEVER_TOUCH = ['**/.env*']
const LABELS = new Map<string, string>(PROJECT_BUILD_FOLDER_KINDS.map(({ key, label }) => [key, label]))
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
  /** Where a scan that runs now is. */
  private isMeasuring = false
  /** What was last measured outside: only that can be run or deleted. */
  private caches: readonly OutsideCache[] = []
  /** Who used what when it was last looked up. */
  inUse: ReadonlyMap<string, DiskHolder> = new Map()

  constructor(
    private readonly backend: Backend,
    private readonly invoke: Invoke,
  ) {}

  private get settings() {
    return readSettings(this.backend.database.documents)
  }
  get patterns(): readonly string[] {
    return this.settings.diskSpaceCustomPatterns ?? []
  }
  /** The pattern of the person that keeps a folder from being deleted. */
  findProtection(path: string): string | null {
    const patterns = this.settings.diskSpaceNeverTouch ?? NEVER_TOUCH
    return patterns.find(pattern => pattern.trim() && matchesPattern(path, pattern)) ?? null
  }
  /** Nothing but what was measured here can be run or deleted. */
  async findCache(fits: (entry: DiskOutsideEntry) => boolean): Promise<OutsideCache | null> {
    // The report lives longer than this program.
    if (!this.caches.length && this.report?.outside.some(fits)) await this.refreshOutside()
    return this.caches.find(({ entry }) => fits(entry)) ?? null
  }
  get isRunning(): boolean {
    return this.isMeasuring
  }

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
    if (this.isMeasuring)
      for (const client of measureClients) void client.run('cancelMeasures', null).catch(() => {})
  }
  /** One scan at a time: two would only slow each other down. */
  scan(paths: readonly string[] | null): Promise<DiskReport> {
    return this.enqueue(() => this.measureAll(paths))
  }
  refreshOutside(): Promise<DiskOutsideEntry[]> {
    return this.enqueue(() => this.measureOutside())
  }
  private enqueue<T>(work: () => Promise<T>): Promise<T> {
    const measure = async () => {
      this.isMeasuring = true
      try {
        return await work()
      } finally {
        this.isMeasuring = false
        // They hold memory, and the next scan may be a day away.
        for (const client of measureClients) client.close()
      }
    }
    const run = this.last.then(measure, measure)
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
  /** Measures caches outside of any project. */
  private async measureOutside(): Promise<DiskOutsideEntry[]> {
    this.caches = await outsideClient.run('measureOutsideCaches', null)
    const outside = this.caches.map(({ entry }) => entry)
    const report = this.report
    if (report) this.backend.database.documents.put(KIND, 'report', { ...report, outside })
    return outside
  }
  private async listTargets(): Promise<DiskUnattributedEntry[]> {
    const patterns = this.settings.diskSpaceExternalAllowlist ?? []
    const found = await outsideClient.run('findCargoTargets', { patterns })
    return found.map(({ path, ...sizes }) => ({
      id: path,
      path,
      label: LABELS.get('cargoTarget')!,
      externalKind: 'cargoTarget',
      ...this.describeProtection(path),
      ...sizes,
    }))
  }
  private describeProtection(path: string): Pick<DiskUnattributedEntry, 'blocked'> {
    const pattern = this.findProtection(path)
    return pattern ? { blocked: { reason: `The settings protect ${pattern}.` } } : {}
  }
  private async measureAll(paths: readonly string[] | null): Promise<DiskReport> {
    const own = this.cancelled
    const places = await this.listPlaces()
    const wanted = places.filter(({ path }) => !paths || paths.includes(path))
    const before = this.report ?? NO_REPORT
    const known = new Set(places.map(({ path }) => path))
    const isOld = (path: string) => known.has(path) && !wanted.some(place => place.path === path)
    const worktrees = before.worktrees.filter(({ path }) => isOld(path))
    const measured = new Set<string>()
    const loose: DiskUnattributedEntry[] = []
    const { patterns } = this
    const waiting = [...wanted]
    const work = async (client: (typeof measureClients)[number]) => {
      for (let place = waiting.shift(); place && this.cancelled === own; place = waiting.shift()) {
        const progress = { scanned: measured.size, total: wanted.length, currentPath: place.path }
        this.backend.emit('disk-space:scan-progress', progress)
        const found = await client.run('measureFolder', { path: place.path, patterns })
        if (!found) return
        if (place.worktree) worktrees.push(await this.describe(place, place.worktree, found))
        else loose.push(...this.describeLoose(place.project, found))
        measured.add(place.path)
      }
    }
    await Promise.all(measureClients.map(work))
    const isWhole = paths === null && this.cancelled === own
    const failed = (error: unknown) => console.error('[disk] measuring outside of projects failed:', error)
    if (isWhole) loose.push(...((await this.listTargets().catch(failed)) ?? []))
    const isCache = (path: string) => before.outside.some(entry => entry.path === path)
    const isOutside = isWhole || paths?.some(isCache)
    const outside = (isOutside && (await this.measureOutside().catch(failed))) || before.outside
    const isCancelled = this.cancelled !== own
    // What a cancelled scan didn't reach stands as it was.
    const kept = ({ path, projectId }: DiskUnattributedEntry) =>
      projectId
        ? ![...measured].some(folder => isPathInside(path, folder))
        : !isWhole && !(paths?.includes(path) && !existsSync(path))
    const left = before.worktrees.filter(
      ({ path }) => known.has(path) && !worktrees.some(worktree => worktree.path === path),
    )
    const all = [...worktrees, ...left]
    const report: DiskReport = {
      scannedAtMs: Date.now(),
      complete: paths === null ? !isCancelled : before.complete,
      cancelled: isCancelled,
      worktrees: all,
      unattributed: [...loose, ...before.unattributed.filter(kept)],
      outside,
      byEcosystem: sumByEcosystem(all.flatMap(({ items }) => items)),
    }
    this.backend.database.documents.put(KIND, 'report', report)
    this.backend.emit('disk-space:report', report)
    return report
  }

  private describeLoose({ id, name, path }: Project, { outputs }: MeasuredFolder): DiskUnattributedEntry[] {
    const { settings } = this
    const {
      diskSpaceProjectBuildExcludedKinds: withoutKinds = [],
      diskSpaceProjectBuildExcludedProjects: withoutProjects = [],
      diskSpaceProjectBuildIdleDays: idleDays = 14,
    } = settings
    if (settings.diskSpaceProjectBuild === false || withoutProjects.includes(id)) return []
    const before = Date.now() - idleDays * DAY
    return outputs.flatMap(
      ({ ecosystem: _, folderKind, relativePath, ...sizes }): DiskUnattributedEntry[] => {
        if (!folderKind || withoutKinds.includes(folderKind) || sizes.newestMtimeMs > before) return []
        const folder = join(path, relativePath)
        return [
          {
            id: folder,
            path: folder,
            projectId: id,
            projectName: name,
            label: LABELS.get(folderKind)!,
            externalKind: folderKind,
            ...this.describeProtection(folder),
            ...sizes,
          },
        ]
      },
    )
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
    const items = outputs.map(({ folderKind: _, ...output }): DiskItem => ({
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
    const items = [
      ...worktrees.flatMap(({ path, items: all }) =>
        all.map(({ id, relativePath }) => ({ id, root: path, folder: join(path, relativePath) })),
      ),
      // Who works in a project needn't use what was built there long ago.
      ...(this.report?.unattributed ?? []).map(({ id, path }) => ({ id, root: path, folder: path })),
    ]
    if (!items.length) return []
    const users = await diskClient.run(
      'findOutputUsers',
      items.map(({ root, folder }) => ({ root, folder })),
    )
    const tasks = new Map(
      await Promise.all(worktrees.map(async ({ path }) => [path, await this.findTaskAtWork(path)] as const)),
    )
    const held = items.flatMap(({ id, root }, at): [string, DiskHolder][] => {
      const holder = tasks.get(root) ?? users[at]
      return holder ? [[id, holder]] : []
    })
    this.inUse = new Map(held)
    return held
  }
  async findTaskAtWork(path: string): Promise<DiskHolder | null> {
    const task = await this.invoke('find_task_for_worktree', { cwd: path }).catch(() => null)
    return task && AT_WORK.includes(task.workflow.state)
      ? { kind: 'taskLease', taskId: task.id, number: task.number }
      : null
  }
}
