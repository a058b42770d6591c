/*
 * Connects the requests and events about disk space with the scan, the cleanups and the sweeper,
 * which all share one `DiskScan` and so the same report. Each reading of the free space is also
 * passed to the sweeper. While at least one client has the page open, a timer checks which folders
 * are in use and sends an event when that changes. Before new work starts in a project, a
 * preflight judges the space from the last report, without a new scan.
 */
import { existsSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { join } from 'node:path'
import type { ActivityItem } from '@shared/contract/app.ts'
import type {
  DiskHolder,
  DiskPreflight,
  DiskStatus,
  DiskWorktreeReview,
} from '@shared/contract/disk-space.ts'
import { listIdleSweepCandidates } from '@shared/disk-space/sweep-candidates.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { isTaskAtWork } from '@shared/tasks/workflow-rules.ts'
import { whenAnswering } from '../answering-folders.ts'
import { type Client, OWN_WINDOW } from '../clients.ts'
import { findReference } from '../git/worktrees/worktree-references.ts'
import type { Backend, Invoke, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { findProject, listProjects } from '../workspace/app-data.ts'
import { newTargetMode } from './cargo-target.ts'
import { diskClient, measureClients } from '../folders/disk-client.ts'
import { DiskCleanup } from './disk-cleanup.ts'
import { DiskScan } from './disk-scan.ts'
import { DiskSweeper } from './disk-sweeper.ts'
import { ExternalCleanup } from './external-cleanup.ts'
import { findMountPoint } from '../folders/folder-use.ts'
import { readFreeSpace } from '../folders/free-space.ts'
import { WorktreeWork } from './worktree-work.ts'

/** Numbers by which Linux knows file systems on which files can share data: btrfs, XFS and bcachefs. */
const SHARING = [0x9123683e, 0x58465342, 0xca451a4e]
const GB = 1024 ** 3
/**
 * Used if the person has set no limit. Unlike the tiers, it only affects the warning of the
 * preflight.
 */
const WARN_BELOW_GB = 100
/** How often it is checked which folders are in use, while a page shows that. */
const LOOK_MS = 10_000
/**
 * Settings that are used when the person needs space. Build output of any kind may then be suggested, unless it was changed
 * within the last hour.
 */
const ANY_OUTPUT = {
  diskSpaceSoftIdleHours: 1,
  diskSpaceHardIdleMinutes: 60,
  diskSpaceEcosystems: { cargo: true, node: true, web: true, python: true, jvm: true },
}

/** Knows how much space is free, how large the worktrees are, and what of it can be deleted. */
export function createDiskSpaceService(
  backend: Backend,
  invoke: Invoke,
  listActivity: () => readonly ActivityItem[],
): Service {
  const work = new WorktreeWork(invoke, listActivity, path => findReference(backend.database.documents, path))
  const scan = new DiskScan(backend, invoke, work)
  const cleanup = new DiskCleanup(backend, scan, invoke)
  const external = new ExternalCleanup(backend, scan, cleanup)
  const settings = () => readSettings(backend.database.documents)
  const watched = () => settings().gitWorktreeParentDirectory || backend.folder

  // Reads the free space and tells the sweeper. `sweeper` is declared further down, which works
  // because this line is reached only after an await, when the service has been set up.
  async function readStatus(): Promise<DiskStatus> {
    const folder = watched()
    const space = await readFreeSpace(folder, settings())
    // `statfs` fails for a folder that doesn't exist, and the folder for worktrees may not have
    // been made yet.
    const place = existsSync(folder) ? folder : backend.folder
    const { type } = await statfs(place)
    const status = {
      ...space,
      mountPoint: findMountPoint(place),
      checkedAtMs: Date.now(),
      mayShareExtents: SHARING.includes(type),
    }
    sweeper.note(status)
    return status
  }
  // Only worktrees in the last report that belong to a project are accepted, so allowed folders
  // outside of projects are refused here. `linked` is undefined if git no longer lists the
  // worktree.
  async function findLinked(path: string) {
    const worktree = scan.report?.worktrees.find(known => known.path === path)
    if (!worktree?.projectId) throw new Error('Orvo does not know this worktree any more. Scan again.')
    const { path: cwd } = findProject(backend.database.documents, worktree.projectId)
    const linked = (await invoke('list_git_worktrees', { cwd })).find(known => known.path === path)
    return { cwd, linked }
  }
  async function review(path: string): Promise<DiskWorktreeReview> {
    const { cwd, linked } = await findLinked(path)
    return await diskClient.run('reviewWorktree', { cwd, path, targetBranch: linked?.targetBranch ?? null })
  }
  // The last two functions ask git again instead of relying on the report, which may be old. A
  // worktree that is no longer linked, or has no target branch, gets false from both.
  const sweeper = new DiskSweeper(
    backend,
    scan,
    cleanup,
    readStatus,
    async path => {
      const { linked } = await findLinked(path)
      return !!linked && (await work.isFinished(linked))
    },
    async path => {
      const { targetBranch, verdict } = await review(path)
      return !!targetBranch && verdict === 'safe'
    },
  )
  // With new limits, the same free space may count as too little.
  backend.onEvent('settings:changed', ({ diskSpaceUi }) => {
    if (diskSpaceUi)
      void readStatus().then(
        status => backend.emit('disk-space:status', status),
        error => console.error('[disk] the free space could not be read:', error),
      )
  })

  // Sends the free space first, because finding out who uses what can take longer and may fail.
  async function tellRest(): Promise<void> {
    backend.emit('disk-space:status', await readStatus())
    backend.emit('disk-space:in-use', await scan.listInUse())
  }
  let looking: ReturnType<typeof setInterval> | undefined
  // A set, so a client that opens the page twice counts once and a single close removes it.
  const lookers = new Set<Client>()
  // Starts the timer anew after each change, or stops it when nobody looks. The immediate first
  // look spares a new page the wait of ten seconds.
  function lookOn(): void {
    clearInterval(looking)
    looking = undefined
    if (!lookers.size) return
    const lookNow = () =>
      void look().catch(error => console.error('[disk] who uses what is not known:', toErrorMessage(error)))
    looking = setInterval(lookNow, LOOK_MS)
    // The timer alone doesn't keep the process running.
    looking.unref()
    lookNow()
  }
  // `delete` gives true only for a client that was looking, so others that leave don't restart the
  // timer.
  backend.onClientGone(client => lookers.delete(client) && lookOn())
  let lastSeen = ''
  async function look(): Promise<void> {
    // The report is about to be replaced. After a requested scan, `tellRest` sends the new state
    // anyway.
    if (scan.isRunning) return
    const inUse: [string, DiskHolder][] = await scan.listInUse()
    const seen = JSON.stringify(inUse)
    if (seen !== lastSeen) backend.emit('disk-space:in-use', inUse)
    lastSeen = seen
  }

  // Gathers what a person should know before starting work in a project: the space left, what
  // could be freed, how large its worktrees usually are, and how many tasks are at work.
  async function checkRoom(projectId: string): Promise<DiskPreflight> {
    const { diskSpaceWarnBelowGb = WARN_BELOW_GB, ...rest } = settings()
    const { tier, freeBytes } = await readFreeSpace(watched(), rest)
    // Uses the last report and makes no new one, because the person is waiting.
    const { inUse, keep, report } = scan
    const worktrees = report?.worktrees ?? []
    // Worktrees of this project with a known size. Sizes of 2 and 4 GB give a typical size of 3
    // GB; without any, that field is left out.
    const sizes = worktrees.flatMap(({ projectId: id, worktreeBytes }) =>
      id === projectId && worktreeBytes ? [worktreeBytes] : [],
    )
    // Suggestions are made even if there is enough space, as if the tier were `soft`. Values from
    // the person's settings replace those of ANY_OUTPUT because they are spread last.
    const itemIds = listIdleSweepCandidates({
      report,
      tier: tier === 'hard' ? tier : 'soft',
      inUse,
      keep,
      settings: { ...ANY_OUTPUT, ...rest },
      nowMs: Date.now(),
    })
    const proposed = worktrees.flatMap(({ items }) => items).filter(({ id }) => itemIds.includes(id))
    const projects = listProjects(backend.database.documents)
    const { path } = findProject(backend.database.documents, projectId)
    // `existsSync` holds up the whole process until the file system replies, so the wait has to
    // come before it.
    await whenAnswering(path)
    const cargoProject = existsSync(join(path, 'Cargo.toml'))
    // Tasks of all projects count, since they share the same disk.
    const tasks = await Promise.all(projects.map(({ id }) => invoke('list_tasks', { projectId: id })))
    return {
      tier,
      belowWarn: tier !== 'ok' || freeBytes < diskSpaceWarnBelowGb * GB,
      freeBytes,
      reclaimableBytes: proposed.reduce((sum, { uniqueBytes }) => sum + uniqueBytes, 0),
      ...(sizes.length && {
        typicalWorktreeBytes: Math.round(sizes.reduce((sum, size) => sum + size, 0) / sizes.length),
      }),
      runningTasks: tasks.flat().filter(isTaskAtWork).length,
      cargoProject,
      ...(cargoProject && { targetMode: newTargetMode(rest, projectId) }),
      itemIds,
    }
  }

  // Planning and running a cleanup are separate requests: the second names only the plan, so it
  // can't bring in other items.
  return {
    handlers: {
      get_disk_status: readStatus,
      get_disk_report: () => scan.report,
      get_disk_keep: () => scan.keep,
      get_disk_in_use: () => scan.listInUse(),
      set_disk_keep: ({ worktreePath, keep }) => scan.setKeep(worktreePath, keep),
      async scan_disk({ worktreePaths }) {
        const report = await scan.scan(worktreePaths)
        // The page doesn't have to wait until it is known which folders are in use. That follows as events.
        void tellRest().catch(error => console.error('[disk] who uses what is not known:', error))
        return report
      },
      cancel_disk_scan() {
        scan.cancel()
        return null
      },
      plan_disk_cleanup: ({ itemIds, logAsDryRun }) => cleanup.plan(itemIds, logAsDryRun),
      plan_disk_external_delete: ({ paths, acks }) => external.plan(paths, acks),
      run_disk_cleanup: ({ planId }) => cleanup.run(planId),
      cancel_disk_cleanup() {
        cleanup.cancel()
        return null
      },
      measure_disk_outside: () => scan.refreshOutside(),
      // The text of the request only selects a cache that a scan has found. What runs are the
      // arguments stored with that cache.
      async run_disk_outside_command({ command, acknowledged }) {
        const cache = await scan.findCache(entry => entry.command === command)
        if (cache?.entry.run?.mode !== 'command')
          throw new Error('Orvo does not know this command any more. Scan again.')
        const { sensitive, unavailable } = cache.entry.run
        // Checked before the acknowledgement, because agreeing to a risk doesn't make an
        // unavailable command possible.
        if (unavailable) throw new Error(unavailable)
        if (sensitive && !acknowledged) throw new Error(sensitive)
        const end = await diskClient.run('runCommand', { args: cache.args })
        return { command, ...end }
      },
      async cancel_disk_outside_command() {
        await diskClient.run('cancelCommands', null)
        return null
      },
      // The status is read first so that the sweeper answers from the current free space.
      async get_disk_next_sweep() {
        await readStatus()
        return sweeper.next()
      },
      postpone_disk_sweep({ minutes }) {
        sweeper.postpone(minutes)
        return null
      },
      set_disk_view_open({ open }, from = OWN_WINDOW) {
        if (open) lookers.add(from)
        else lookers.delete(from)
        lookOn()
        return null
      },
      get_disk_worktree_review: ({ path }) => review(path),
      get_disk_cleanup_log: request => cleanup.readLog(request),
      get_disk_preflight: ({ projectId }) => checkRoom(projectId),
    },
    // Stops the timer and the sweeper before it ends the measuring processes.
    close() {
      clearInterval(looking)
      sweeper.close()
      for (const client of measureClients) client.close()
    },
  }
}
