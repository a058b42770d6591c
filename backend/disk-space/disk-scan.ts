/*
 * Measures the folders of projects and their git worktrees, and keeps one saved report of what
 * could be deleted. Scans and refreshes of the caches pass through one queue, so two never run at
 * once. A scan lists the places, shares them out among the measuring processes, turns each result
 * into a worktree or into loose entries, and merges that with the previous report, so what a
 * partial or cancelled scan didn't measure is carried over. Finding out what is in use starts from
 * the saved report and measures nothing, so it needs an earlier scan.
 */
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type {
  DiskEcosystem,
  DiskHolder,
  DiskItem,
  DiskKeepList,
  DiskOutsideEntry,
  DiskReport,
  DiskSensitivity,
  DiskUnattributedEntry,
  DiskWorktree,
} from '@shared/contract/disk-space.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { PROJECT_BUILD_FOLDER_KINDS } from '@shared/disk-space/project-build-folders.ts'
import { isPathInside } from '@shared/paths.ts'
import { isOwnWorktree } from '@shared/project-envs.ts'
import { describeUnsavedWork } from '../git/worktrees/unsaved-work.ts'
import type { Backend, Invoke } from '../service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listSharedCargoTargets } from './cargo-target.ts'
import { diskClient, measureClients, outsideClient } from '../folders/disk-client.ts'
import { fitsPattern } from './external-targets.ts'
import { findGitFolder } from '../workspace/git-folder.ts'
import { findProtection } from '../folders/matches-pattern.ts'
import type { MeasuredFolder, MeasuredOutput } from './measure-folder.ts'
import type { OutsideCache } from './outside-caches.ts'
import type { WorktreeWork } from './worktree-work.ts'

const KIND = 'disk'
const DAY = 86_400_000
/** Files that are never deleted, as long as the person hasn't changed that setting. */
const NEVER_TOUCH = ['**/.env*']
const OWN_FILES = {
  reason: 'It may hold files that no build makes again',
  consequence: 'Files that you put there are lost.',
}
/** Kinds of build output that may also contain the person's own files, with the warning for each. */
const SENSITIVE = new Map<string | null, DiskSensitivity>([
  [
    'pythonVenv',
    {
      reason: 'The project may not list all of its packages',
      consequence: 'Packages that you installed by hand are lost.',
    },
  ],
  ['dist', OWN_FILES],
  ['build', OWN_FILES],
])
/**
 * Returns an object to spread, which is empty if there is nothing to warn about. Output marked as
 * fetched gets no warning even if its kind is listed: a fetched `dist` gives {}, any other `dist`
 * gives the text of OWN_FILES.
 */
const describeRisk = ({ folderKind, isFetched }: MeasuredOutput): { sensitivity?: DiskSensitivity } => {
  const sensitivity = isFetched ? undefined : SENSITIVE.get(folderKind)
  return { ...(sensitivity && { sensitivity }) }
}
/**
 * The lookups below use the label without a check, so each kind they ask for has to be in the
 * shared list.
 */
const LABELS = new Map<string, string>(PROJECT_BUILD_FOLDER_KINDS.map(({ key, label }) => [key, label]))
/** Name under which folders outside of projects are listed that the person has allowed to clean. */
const ALLOWED = 'Allowed folders'
/**
 * Allowed folders have the shape of a worktree but belong to no project. The kind of their item
 * tells them apart when a partial scan carries them over.
 */
const isExternal = ({ items }: DiskWorktree) => items.some(({ kind }) => kind === 'externalTarget')
/**
 * Takes the place of the previous report in the first scan. A partial scan copies its time and
 * completeness, so a first scan of single folders stays incomplete, with time 0.
 */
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
  /** Null stands for the project's own folder. */
  worktree: GitLinkedWorktree | null
  /**
   * The project's own path or that of the worktree. Results are matched with the previous report
   * by this path.
   */
  path: string
}

/**
 * Adds up what could be deleted, by the kind of project. Each folder counts once. For a worktree whose work is finished, that
 * includes everything that isn't build output.
 */
function sumByEcosystem(worktrees: readonly DiskWorktree[]): DiskReport['byEcosystem'] {
  const sums = new Map<DiskEcosystem, number>()
  const add = (ecosystem: DiskEcosystem, bytes: number) =>
    sums.set(ecosystem, (sums.get(ecosystem) ?? 0) + bytes)
  for (const { items, lifecycle } of worktrees) {
    // The item for the whole worktree includes its parts, so it is kept apart and only its rest is
    // added. With 10 GB in all and parts of 3 and 2 GB, a finished worktree adds 5 GB under
    // `worktree`, and an unfinished one adds just the parts.
    const parts = items.filter(({ kind }) => kind !== 'wholeWorktree')
    for (const { ecosystem, uniqueBytes } of parts) add(ecosystem, uniqueBytes)
    const whole = items.find(({ kind }) => kind === 'wholeWorktree')
    // If the parts add up to more than the whole, the rest counts as 0 and doesn't lower the sum.
    if (whole && lifecycle.kind === 'finished')
      add('worktree', Math.max(0, whole.uniqueBytes - parts.reduce((sum, item) => sum + item.uniqueBytes, 0)))
  }
  return [...sums]
}

/** Measures worktrees and their build output, and finds out what uses them. */
export class DiskScan {
  /**
   * The end of the queue. The next job starts when this promise settles.
   */
  private last: Promise<unknown> = Promise.resolve()
  /**
   * A counter and not a flag: a scan remembers the number from its start and stops once it
   * differs. Nothing has to be reset, and a scan that starts after a cancel isn't affected by it.
   */
  private cancelled = 0
  /**
   * Also true while only the caches outside of projects are measured, because that uses the same
   * queue.
   */
  private isMeasuring = false
  /** The caches that were found by the last scan. No others can be cleaned. */
  private caches: readonly OutsideCache[] = []
  /** For each item, the program or thread that used it when that was last checked. */
  inUse: ReadonlyMap<string, DiskHolder> = new Map()

  constructor(
    private readonly backend: Backend,
    private readonly invoke: Invoke,
    readonly work: WorktreeWork,
  ) {}

  /**
   * Read again at each use, so changed settings apply without a restart.
   */
  private get settings() {
    return readSettings(this.backend.database.documents)
  }
  get patterns(): readonly string[] {
    return this.settings.diskSpaceCustomPatterns ?? []
  }
  /**
   * The default applies only while the setting is missing. An empty list is the person's own
   * choice and protects nothing.
   */
  get protect(): readonly string[] {
    return this.settings.diskSpaceNeverTouch ?? NEVER_TOUCH
  }
  /** Returns the pattern that protects a folder. Null if there is none. */
  findProtection(path: string): string | null {
    return findProtection(path, this.protect)
  }
  /** Finds a cache that was measured before, because no others may be cleaned. */
  async findCache(fits: (entry: DiskOutsideEntry) => boolean): Promise<OutsideCache | null> {
    // After a restart, the last report is read from the database, but the list of caches has to be made again.
    if (!this.caches.length && this.report?.outside.some(fits)) await this.refreshOutside()
    return this.caches.find(({ entry }) => fits(entry)) ?? null
  }
  get isRunning(): boolean {
    return this.isMeasuring
  }

  /**
   * Null until a first scan has saved a report.
   */
  get report(): DiskReport | null {
    return this.backend.database.documents.get<DiskReport>(KIND, 'report') ?? null
  }
  get keep(): DiskKeepList {
    return this.backend.database.documents.get<DiskKeepList>(KIND, 'keep') ?? { version: 1, paths: {} }
  }
  /**
   * Takes the path out first and adds it only if it is kept, so the list holds no entries with
   * false. The whole new list is saved, sent as an event and returned.
   */
  setKeep(path: string, isKept: boolean): DiskKeepList {
    const { [path]: _, ...others } = this.keep.paths
    const keep: DiskKeepList = { version: 1, paths: isKept ? { ...others, [path]: true } : others }
    this.backend.database.documents.put(KIND, 'keep', keep)
    this.backend.emit('disk-space:keep', keep)
    return keep
  }

  /**
   * Works on two levels: the higher number stops a scan from taking further folders, and the
   * message asks the processes to give up the folder they are in. Scans that still wait in the
   * queue run anyway.
   */
  cancel(): void {
    this.cancelled++
    if (this.isMeasuring)
      for (const client of measureClients) void client.run('cancelMeasures', null).catch(() => {})
  }
  /** Scans the disk. If another scan is running, waits for it, because two would slow each other down. */
  scan(paths: readonly string[] | null): Promise<DiskReport> {
    return this.enqueue(() => this.measureAll(paths))
  }
  /**
   * Must not be awaited by a job that is itself in the queue: it would wait for its own end. That
   * is why a scan calls `measureOutside` directly.
   */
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
        // Ends the processes that have measured folders. They use memory, and the next scan may be a day away.
        for (const client of measureClients) client.close()
      }
    }
    // The job is passed for success and for failure, so a failed scan doesn't block those after
    // it. Its error still reaches whoever asked for that scan.
    const run = this.last.then(measure, measure)
    this.last = run
    return run
  }

  private async listPlaces(): Promise<Place[]> {
    const projects = listProjects(this.backend.database.documents)
    const found = await Promise.all(
      projects.map(async (project): Promise<Place[]> => {
        // If the worktrees can't be listed, the project is still measured, just without them.
        const worktrees = await this.invoke('list_git_worktrees', { cwd: project.path }).catch(() => [])
        // Other worktrees, and those that git would prune, aren't measured and so don't get into
        // the report.
        const managed = worktrees.filter(worktree => isOwnWorktree(worktree) && !worktree.prunable)
        return [
          { project, worktree: null, path: project.path },
          ...managed.map(worktree => ({ project, worktree, path: worktree.path })),
        ]
      }),
    )
    return found.flat()
  }
  /**
   * Has to run inside the queue. Without a report, the result is kept only in memory. With one,
   * just its `outside` part is replaced; during a full scan, the final report then overwrites
   * this.
   */
  private async measureOutside(): Promise<DiskOutsideEntry[]> {
    this.caches = await outsideClient.run('measureOutsideCaches', null)
    const outside = this.caches.map(({ entry }) => entry)
    const report = this.report
    if (report) this.backend.database.documents.put(KIND, 'report', { ...report, outside })
    return outside
  }
  /**
   * Finds Cargo output outside of all known places and splits it: folders that fit the person's
   * allowlist become cleanable entries, the others are only listed. Shared targets are searched
   * too, but don't count as allowed for that reason.
   */
  private async listTargets(
    places: readonly string[],
  ): Promise<{ loose: DiskUnattributedEntry[]; allowed: DiskWorktree[] }> {
    const patterns = this.settings.diskSpaceExternalAllowlist ?? []
    // Checked in both directions. With a project in /a/app, both /a/app/target and /a are dropped,
    // since their bytes would overlap with the project's, while /b/target stays.
    const isElsewhere = ({ path }: { path: string }) =>
      !places.some(place => isPathInside(path, place) || isPathInside(place, path))
    const found = (
      await outsideClient.run('findCargoTargets', {
        patterns: [...patterns, ...listSharedCargoTargets(this.backend.folder)],
      })
    ).filter(isElsewhere)
    const isAllowed = ({ path }: { path: string }) => patterns.some(pattern => fitsPattern(path, pattern))
    return {
      loose: found
        .filter(target => !isAllowed(target))
        .map(({ path, ...sizes }) => ({
          id: path,
          path,
          label: LABELS.get('cargoTarget')!,
          externalKind: 'cargoTarget',
          // Only folders in which Cargo has built are ever listed, so this allows no others.
          suggestedPattern: join(dirname(path), '*'),
          ...this.describeProtection(path),
          ...sizes,
        })),
      // The person can clean these folders like those of worktrees, but it never happens automatically.
      allowed: found.filter(isAllowed).map(({ path, ...sizes }) => ({
        path,
        projectName: ALLOWED,
        branch: '',
        worktreeBytes: sizes.uniqueBytes,
        owner: { kind: 'none' },
        lifecycle: { kind: 'active' },
        items: [
          {
            id: path,
            kind: 'externalTarget',
            relativePath: '',
            ecosystem: 'cargo',
            ...sizes,
            unsavedWork: false,
            mergedDirty: false,
            approximate: false,
          },
        ],
      })),
    }
  }
  /**
   * Returns an object to spread, so `blocked` is missing altogether if no pattern protects the
   * folder.
   */
  private describeProtection(path: string): Pick<DiskUnattributedEntry, 'blocked'> {
    const pattern = this.findProtection(path)
    return pattern ? { blocked: { reason: `The settings protect ${pattern}.` } } : {}
  }
  /**
   * Null as `paths` means everything. Otherwise only the places named are measured, and all else
   * comes from the previous report.
   */
  private async measureAll(paths: readonly string[] | null): Promise<DiskReport> {
    // Has to be read before the first await, or a cancel during the preparation would go
    // unnoticed.
    const own = this.cancelled
    const places = await this.listPlaces()
    const wanted = places.filter(({ path }) => !paths || paths.includes(path))
    const before = this.report ?? NO_REPORT
    const known = new Set(places.map(({ path }) => path))
    // Places that still exist but weren't asked for. Their old entries are taken over at once;
    // those of worktrees that are no longer listed fall away.
    const isOld = (path: string) => known.has(path) && !wanted.some(place => place.path === path)
    const worktrees = before.worktrees.filter(({ path }) => isOld(path))
    const measured = new Set<string>()
    const loose: DiskUnattributedEntry[] = []
    const { patterns } = this
    const threads = await this.work.listThreads()
    // Shared by all workers. `shift` runs without an await in between, so no two get the same
    // folder, and a process with small folders simply takes more of them.
    const waiting = [...wanted]
    const work = async (client: (typeof measureClients)[number]) => {
      for (let place = waiting.shift(); place && this.cancelled === own; place = waiting.shift()) {
        const progress = { scanned: measured.size, total: wanted.length, currentPath: place.path }
        this.backend.emit('disk-space:scan-progress', progress)
        const found = await client.run('measureFolder', { path: place.path, patterns })
        // Without a result, this worker ends and the folder doesn't count as measured, so its old
        // entry is kept below.
        if (!found) return
        if (place.worktree) worktrees.push(await this.describe(place, place.worktree, found, threads))
        else loose.push(...this.describeLoose(place.project, found))
        measured.add(place.path)
      }
    }
    await Promise.all(measureClients.map(work))
    // Only a full scan that wasn't cancelled may replace the entries outside of projects, because
    // only then is the list of places to leave out complete and measured.
    const isWhole = paths === null && this.cancelled === own
    const failed = (error: unknown) => console.error('[disk] measuring outside of projects failed:', error)
    const targets = (isWhole && (await this.listTargets([...known]).catch(failed))) || null
    if (targets) loose.push(...targets.loose)
    // After a partial, cancelled or failed search, the allowed folders of the previous report are
    // used, as far as they still exist.
    const allowed =
      targets?.allowed ??
      before.worktrees.filter(worktree => isExternal(worktree) && existsSync(worktree.path))
    const isCache = (path: string) => before.outside.some(entry => entry.path === path)
    const isOutside = isWhole || paths?.some(isCache)
    // An empty list is truthy in JavaScript, so finding no caches clears the old ones. Only a
    // failure or a skipped measurement falls back to them.
    const outside = (isOutside && (await this.measureOutside().catch(failed))) || before.outside
    const isCancelled = this.cancelled !== own
    // If the scan was cancelled, folders that it didn't reach keep their old values.
    const isGone = (path: string) => paths?.includes(path) && !existsSync(path)
    // Decides which old loose entries stay. One in a project goes if its folder was measured
    // again, since new entries replace it. One without a project goes after a whole scan. One that
    // was asked for and is no longer on the disk goes in either case.
    const kept = ({ path, projectId }: DiskUnattributedEntry) =>
      !isGone(path) && !(projectId ? [...measured].some(folder => isPathInside(path, folder)) : isWhole)
    // Worktrees that were wanted but not reached. Those that weren't asked for are in `worktrees`
    // already, so nothing is listed twice.
    const left = before.worktrees.filter(
      ({ path }) => known.has(path) && !worktrees.some(worktree => worktree.path === path),
    )
    const all = [...worktrees, ...left, ...allowed]
    const report: DiskReport = {
      // The report only counts as new if all folders were scanned.
      scannedAtMs: paths === null ? Date.now() : before.scannedAtMs,
      complete: paths === null ? !isCancelled : before.complete,
      cancelled: isCancelled,
      worktrees: all,
      unattributed: [...loose, ...before.unattributed.filter(kept)],
      outside,
      byEcosystem: sumByEcosystem(all),
    }
    this.backend.database.documents.put(KIND, 'report', report)
    this.backend.emit('disk-space:report', report)
    return report
  }

  /**
   * Lists a project's old build output. If the feature is off or the project is excluded, the list
   * is empty, and because the folder still counts as measured, earlier entries disappear with this
   * scan.
   */
  private describeLoose({ id, name, path }: Project, { outputs }: MeasuredFolder): DiskUnattributedEntry[] {
    const { settings } = this
    const {
      diskSpaceProjectBuildExcludedKinds: withoutKinds = [],
      diskSpaceProjectBuildExcludedProjects: withoutProjects = [],
      diskSpaceProjectBuildIdleDays: idleDays = 14,
    } = settings
    if (settings.diskSpaceProjectBuild === false || withoutProjects.includes(id)) return []
    // With the default of 14 days, output whose newest file changed 13 days ago is left out, and
    // after 15 days it is listed.
    const before = Date.now() - idleDays * DAY
    // Outside of git, nobody can tell if these files would be built again, so only build output is listed.
    const isInGit = findGitFolder(path) !== null
    return outputs.flatMap((output): DiskUnattributedEntry[] => {
      const { apparentBytes, folderKind, newestMtimeMs, uniqueBytes } = output
      if (!folderKind || withoutKinds.includes(folderKind) || newestMtimeMs > before) return []
      const folder = join(path, output.relativePath)
      return [
        {
          id: folder,
          path: folder,
          projectId: id,
          projectName: name,
          label: LABELS.get(folderKind)!,
          externalKind: folderKind,
          ...describeRisk(output),
          ...(!isInGit && { deletable: false }),
          ...this.describeProtection(folder),
          apparentBytes,
          newestMtimeMs,
          uniqueBytes,
        },
      ]
    })
  }
  /**
   * Turns a measured worktree into its report entry: one item for each build output, then one for
   * the whole folder. An item's id is its full path, so the whole item has the path of the
   * worktree.
   */
  private async describe(
    { project, path }: Place,
    worktree: GitLinkedWorktree,
    { outputs, ...whole }: MeasuredFolder,
    threads: readonly AiThreadSummary[],
  ): Promise<DiskWorktree> {
    const unsaved = await diskClient
      .run('findUnsavedWork', { cwd: project.path, path, targetBranch: worktree.targetBranch })
      .catch(() => null)
    // If the check fails, the work counts as unsaved, so an unknown state is never reported as
    // having nothing to lose.
    const unsavedWork = !unsaved || describeUnsavedWork(unsaved).length > 0
    // True only for uncommitted changes without unsaved commits. If the check failed, it is false.
    const sizes = { approximate: false, mergedDirty: !!unsaved?.uncommitted && !unsaved.commits }
    const items = outputs.map((found): DiskItem => {
      const { folderKind: _, isFetched: __, ...output } = found
      return {
        id: join(path, output.relativePath),
        kind: 'buildOutput',
        ...sizes,
        ...output,
        unsavedWork: false,
        ...describeRisk(found),
      }
    })
    return {
      path,
      projectId: project.id,
      projectName: project.name,
      branch: worktree.branch ?? '',
      worktreeBytes: whole.uniqueBytes,
      ...(await this.work.describe(worktree, threads)),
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
  /**
   * Returns pairs of item id and holder, for items in use only, and stores them in `inUse`. What
   * is known about threads and programs through `work` comes first; processes found in the folder
   * itself are the second choice.
   */
  async listInUse(): Promise<[string, DiskHolder][]> {
    const worktrees = this.report?.worktrees ?? []
    const items = [
      ...worktrees.flatMap(({ path, items: all }) =>
        all.map(({ id, kind, relativePath }) => ({
          id,
          root: path,
          folder: join(path, relativePath),
          isWhole: kind === 'wholeWorktree',
        })),
      ),
      // A program in the project's folder doesn't necessarily use its old build output, so only programs in the output itself
      // count.
      ...(this.report?.unattributed ?? []).map(({ id, path }) => ({
        id,
        root: path,
        folder: path,
        isWhole: false,
      })),
    ]
    if (!items.length) return []
    const users = await diskClient.run(
      'findOutputUsers',
      items.map(({ isWhole, root, folder }) => ({ isWhole, root, folder })),
    )
    const held: [string, DiskHolder][] = []
    const known = new Map<string, Promise<DiskHolder | null>>()
    for (const [at, { id, isWhole, root }] of items.entries()) {
      // All build outputs of a worktree share a root, so `work` is asked once for them and once
      // for the whole. The promise is stored, which means that an answer of null isn't asked for
      // again.
      const key = `${isWhole} ${root}`
      const own = known.get(key) ?? this.work.findUser(root, isWhole)
      known.set(key, own)
      // `users` is matched by position, so the list sent to the process must keep the order of
      // `items`.
      const holder = (await own) ?? users[at]
      if (holder) held.push([id, holder])
    }
    this.inUse = new Map(held)
    return held
  }
}
