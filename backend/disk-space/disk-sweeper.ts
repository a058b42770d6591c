import { join } from 'node:path'
import type {
  DiskCleanupLogEntry,
  DiskHolder,
  DiskItem,
  DiskNextSweep,
  DiskStatus,
  DiskWorktree,
} from '@shared/contract/disk-space.ts'
import { canGoUnasked } from '@shared/disk-space/items.ts'
import { listIdleSweepCandidates } from '@shared/disk-space/sweep-candidates.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import type { CleanupStep, DiskCleanup } from './disk-cleanup.ts'
import type { DiskScan } from './disk-scan.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const GB = 1024 ** 3
/** Age above which a report is made anew before anything is deleted. */
const MAX_REPORT_AGE = 12 * HOUR
type Trigger = DiskCleanupLogEntry['trigger']['kind']

/** Values of settings that the person hasn't changed. */
const DEFAULTS = {
  diskSpaceCheckIntervalMinutes: 5,
  diskSpaceSweeper: true,
  diskSpaceCleanOnFinish: true,
  diskSpaceCleanOnFinishKeepHours: 72,
  diskSpaceRemoveFinishedWorktrees: true,
  diskSpaceRemoveFinishedKeepHours: 24,
  diskSpaceHardIdleMinutes: 60,
  diskSpaceSoftIdleHours: 72,
  diskSpaceEcosystems: { cargo: true, node: true, web: true, python: true, jvm: true, worktree: true },
  diskSpaceWorktreeCap: false,
  diskSpaceWorktreeCapGb: 30,
} satisfies Partial<AppSettings>

/**
 * Deletes unused build output and worktrees automatically, as far as the settings allow. Does nothing if the person doesn't want
 * Orvo to watch the disk.
 */
export class DiskSweeper {
  private readonly timer: ReturnType<typeof setInterval>
  private lastCheckAt = Date.now()
  private postponedUntil = 0
  private running: Promise<void> | null = null
  private status: DiskStatus | null = null

  constructor(
    private readonly backend: Backend,
    private readonly scan: DiskScan,
    private readonly cleanup: DiskCleanup,
    private readonly readStatus: () => Promise<DiskStatus>,
    /** Tells if the work in a worktree is finished. Checks that anew. */
    private readonly isFinished: (path: string) => Promise<boolean>,
    /** Tells if everything that was done in a worktree is in its target branch. */
    private readonly isMerged: (path: string) => Promise<boolean>,
  ) {
    this.timer = setInterval(() => void this.check(), MINUTE)
    this.timer.unref()
  }
  close(): void {
    clearInterval(this.timer)
  }

  private get settings() {
    return { ...DEFAULTS, ...readSettings(this.backend.database.documents) }
  }
  /**
   * Tells if the person still wants Orvo to watch the disk. Asked before each folder is deleted, because they may turn that off
   * at any time.
   */
  private readonly isWanted = () => this.settings.diskSpaceUi === true

  private get interval(): number {
    return this.settings.diskSpaceCheckIntervalMinutes * MINUTE
  }
  next(): DiskNextSweep {
    const { diskSpaceSweeper } = this.settings
    const tier = this.status?.tier ?? 'ok'
    if (!this.isWanted() || !diskSpaceSweeper || tier === 'ok') return { atMs: null, tier }
    return { atMs: Math.max(this.lastCheckAt + this.interval, this.postponedUntil), tier }
  }
  /** Pauses the automatic clean-up. A running clean-up stops before its next folder. */
  postpone(minutes: number): void {
    this.postponedUntil = Date.now() + minutes * MINUTE
  }
  private get isPostponed(): boolean {
    return Date.now() < this.postponedUntil
  }
  /**
   * Notes how much space is free. When it first gets low, some time passes before anything is deleted, so that the person can be
   * told.
   */
  note(status: DiskStatus): void {
    if (status.tier !== 'ok' && this.status?.tier !== status.tier) this.lastCheckAt = Date.now()
    this.status = status
  }

  private async check(): Promise<void> {
    try {
      if (!this.isWanted() || this.running || Date.now() < this.lastCheckAt + this.interval) return
      this.lastCheckAt = Date.now()
      this.running = this.sweep()
      await this.running
    } catch (error) {
      console.error('[disk] looking after the disk failed:', error)
    } finally {
      this.running = null
    }
  }

  /** Deletes what the settings allow. Each folder is checked again right before that. */
  async sweep(): Promise<void> {
    if (!this.isWanted()) return
    const status = await this.readStatus()
    this.backend.emit('disk-space:status', status)
    if (this.isPostponed) return
    if (!this.scan.isRunning && Date.now() - (this.scan.report?.scannedAtMs ?? 0) > MAX_REPORT_AGE)
      await this.scan.scan(null)
    await this.scan.listInUse()
    await this.clean('worktreeFinished', await this.listFinished())
    await this.clean('worktreeCap', this.listOverCap())
    const { tier } = status
    if (!this.settings.diskSpaceSweeper || tier === 'ok' || this.isPostponed) return
    const { inUse, keep, report } = this.scan
    const ids = listIdleSweepCandidates({
      report,
      tier,
      inUse,
      keep,
      settings: this.settings,
      nowMs: Date.now(),
    })
    await this.clean(tier === 'hard' ? 'pressureHard' : 'pressureSoft', ids)
    const after = await this.readStatus()
    this.backend.emit('disk-space:status', after)
    if (after.tier !== 'ok') this.backend.emit('disk-space:still-full', after)
  }

  private listFree(worktree: DiskWorktree) {
    const { inUse, keep } = this.scan
    const { diskSpaceEcosystems: kinds } = this.settings
    return worktree.items.filter(
      item =>
        (item.ecosystem === 'custom' || kinds[item.ecosystem] === true) &&
        canGoUnasked(item, worktree, inUse, keep),
    )
  }
  /** Lists worktrees whose work was finished long enough ago. If the worktree itself is to stay, lists its build output. */
  private async listFinished(): Promise<string[]> {
    const { settings } = this
    const now = Date.now()
    const ids: string[] = []
    for (const worktree of this.scan.report?.worktrees ?? []) {
      const { kind, sinceMs } = worktree.lifecycle
      if (kind !== 'finished' || !sinceMs) continue
      const free = this.listFree(worktree)
      // If there are newer files in the folder, the waiting time begins with them.
      const isOver = (hours: number, { newestMtimeMs }: DiskItem) =>
        now - Math.max(sinceMs, newestMtimeMs) >= hours * HOUR
      const whole = free.find(item => item.kind === 'wholeWorktree')
      if (
        whole &&
        settings.diskSpaceRemoveFinishedWorktrees &&
        isOver(settings.diskSpaceRemoveFinishedKeepHours, whole) &&
        (await this.isMerged(worktree.path).catch(() => false))
      )
        ids.push(whole.id)
      else if (settings.diskSpaceCleanOnFinish)
        for (const item of free)
          if (item.kind === 'buildOutput' && isOver(settings.diskSpaceCleanOnFinishKeepHours, item))
            ids.push(item.id)
    }
    return ids
  }
  /** Lists the oldest build output of those worktrees that are larger than the person's limit. */
  private listOverCap(): string[] {
    const { settings } = this
    if (!settings.diskSpaceWorktreeCap) return []
    const idleBefore = Date.now() - settings.diskSpaceHardIdleMinutes * MINUTE
    return (this.scan.report?.worktrees ?? []).flatMap(worktree => {
      const outputs = worktree.items.filter(item => item.kind === 'buildOutput')
      let over =
        outputs.reduce((sum, { uniqueBytes }) => sum + uniqueBytes, 0) - settings.diskSpaceWorktreeCapGb * GB
      const idle = this.listFree(worktree)
        .filter(item => item.kind === 'buildOutput' && item.newestMtimeMs < idleBefore)
        .toSorted((one, other) => one.newestMtimeMs - other.newestMtimeMs)
      return idle.flatMap(({ id, uniqueBytes }) => {
        if (over <= 0) return []
        over -= uniqueBytes
        return [id]
      })
    })
  }

  /**
   * Finds a reason not to delete a folder after all. The report may be hours old: the worktree's task may have been opened again,
   * or the person may have turned the automatic cleanup off.
   */
  private async findObjection(
    { action, worktree }: CleanupStep,
    trigger: Trigger,
  ): Promise<DiskHolder | null> {
    if (!this.isWanted() || this.isPostponed || !worktree) return { kind: 'cancelled' }
    const isForFinished = trigger === 'worktreeFinished' || trigger === 'pressureSoft'
    if (isForFinished && !(await this.isFinished(worktree.path)))
      return { kind: 'guard', error: 'Its work goes on.' }
    if (action.kind === 'removeWorktree' && !(await this.isMerged(worktree.path)))
      return { kind: 'guard', error: 'Its work has not arrived in its target branch.' }
    return null
  }
  private async clean(trigger: Trigger, ids: readonly string[]): Promise<void> {
    if (!ids.length || !this.isWanted()) return
    this.backend.emit('disk-space:sweep-state', { kind: 'running' })
    try {
      const plan = await this.cleanup.plan(ids, false, true)
      const isChanged = new Set(
        plan.actions.filter(({ reason }) => reason?.kind === 'changedSinceScan').map(({ path }) => path),
      )
      // If there is nothing to delete, nothing is recorded.
      if (plan.actions.some(({ kind }) => kind !== 'skip'))
        await this.cleanup.run(plan.id, trigger, step => this.findObjection(step, trigger))
      // Measures folders again that have changed since, to know when they can be deleted.
      const worktrees = (this.scan.report?.worktrees ?? []).filter(({ items, path }) =>
        items.some(({ relativePath }) => isChanged.has(join(path, relativePath))),
      )
      if (worktrees.length) await this.scan.scan(worktrees.map(({ path }) => path))
    } finally {
      this.backend.emit('disk-space:sweep-state', { kind: 'idle' })
    }
  }
}
