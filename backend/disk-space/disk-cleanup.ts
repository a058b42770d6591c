import { randomUUID } from 'node:crypto'
import { dirname, join } from 'node:path'
import type {
  DiskCleanupAction,
  DiskCleanupLog,
  DiskCleanupLogEntry,
  DiskCleanupOutcome,
  DiskCleanupPlan,
  DiskCleanupResult,
  DiskHolder,
  DiskItem,
  DiskWorktree,
} from '@shared/contract/disk-space.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Invoke } from '../automations/run-context.ts'
import type { Backend } from '../service.ts'
import { findProject } from '../workspace/app-data.ts'
import { diskClient } from './disk-client.ts'
import type { DiskScan } from './disk-scan.ts'
import type { OutputPlace } from './clean-output.ts'
import { RemovalNotes } from './removal-notes.ts'

const LOG = 'disk-cleanup'
const MAX_LOG = 2000
const MAX_PLANS = 20

export interface CleanupStep {
  action: DiskCleanupAction
  worktree: DiskWorktree | null
  relativePath: string
  /** A folder outside of our worktrees. */
  place?: OutputPlace
}
type Trigger = DiskCleanupLogEntry['trigger']['kind']
const skip = (path: string, bytes: number, reason: DiskHolder): DiskCleanupAction => ({
  kind: 'skip',
  path,
  bytes,
  reason,
})

/** Deletes what was planned, and writes down what became of it. Each folder is checked again right before it goes. */
export class DiskCleanup {
  private readonly plans = new Map<string, { plan: DiskCleanupPlan; steps: CleanupStep[] }>()
  private readonly removals: RemovalNotes
  private cancelled = 0

  constructor(
    private readonly backend: Backend,
    private readonly scan: DiskScan,
    private readonly invoke: Invoke,
  ) {
    this.removals = new RemovalNotes(backend)
  }

  async plan(ids: readonly string[], logAsDryRun: boolean): Promise<DiskCleanupPlan> {
    const worktrees = this.scan.report?.worktrees ?? []
    const chosen = new Set(ids)
    let fileCount = 0
    const steps: CleanupStep[] = []
    for (const id of chosen) {
      const worktree = worktrees.find(({ items }) => items.some(item => item.id === id)) ?? null
      const item = worktree?.items.find(known => known.id === id)
      const relativePath = item?.relativePath ?? ''
      if (!worktree || !item) {
        steps.push({ action: skip(id, 0, { kind: 'unknownItem' }), worktree, relativePath })
        continue
      }
      const path = join(worktree.path, relativePath)
      // One that can't be looked at keeps nobody from the others.
      const { holder, files } = await this.check(worktree, item, chosen).catch((error: unknown) => ({
        holder: { kind: 'guard' as const, error: toErrorMessage(error) },
        files: 0,
      }))
      fileCount += files
      const isWhole = item.kind === 'wholeWorktree'
      const bytes = item.uniqueBytes
      const action: DiskCleanupAction = holder
        ? skip(path, bytes, holder)
        : { kind: isWhole ? 'removeWorktree' : 'removeOutput', path, bytes }
      steps.push({ action, worktree, relativePath })
    }
    const plan = this.keepPlan(steps, fileCount)
    if (logAsDryRun) {
      const outcomes = plan.actions.map(({ path, bytes, reason }): DiskCleanupOutcome => ({
        path,
        bytes,
        result: reason ? { kind: 'skipped', reason } : { kind: 'removed' },
      }))
      this.log(plan, this.sumUp(plan.id, outcomes, true), plan.createdAtMs, 'manual')
    }
    return plan
  }
  keepPlan(steps: CleanupStep[], fileCount: number): DiskCleanupPlan {
    const actions = steps.map(({ action }) => action)
    const removals = actions.filter(({ kind }) => kind !== 'skip')
    const totalBytes = removals.reduce((sum, { bytes }) => sum + bytes, 0)
    const plan = { id: randomUUID(), createdAtMs: Date.now(), totalBytes, fileCount, actions }
    this.plans.set(plan.id, { plan, steps })
    if (this.plans.size > MAX_PLANS) this.plans.delete([...this.plans.keys()][0]!)
    return plan
  }
  private async check(
    worktree: DiskWorktree,
    { kind, relativePath, unsavedWork }: DiskItem,
    chosen: ReadonlySet<string>,
  ): Promise<{ holder: DiskHolder | null; files: number }> {
    const isWhole = kind === 'wholeWorktree'
    const path = join(worktree.path, relativePath)
    const held = (holder: DiskHolder) => ({ holder, files: 0 })
    if (!isWhole && worktree.items.some(item => item.kind === 'wholeWorktree' && chosen.has(item.id)))
      return held({ kind: 'overlap' })
    if (this.scan.keep.paths[worktree.path]) return held({ kind: 'kept' })
    const pattern = this.scan.findProtection(path)
    if (pattern) return held({ kind: 'guard', error: `The settings protect ${pattern}.` })
    const task = await this.scan.findTaskAtWork(worktree.path)
    if (task) return held(task)
    const { patterns } = this.scan
    if (!isWhole) return await diskClient.run('checkOutput', { root: worktree.path, relativePath, patterns })
    if (unsavedWork) return held({ kind: 'dirty' })
    const [user] = await diskClient.run('findOutputUsers', [{ root: path, folder: path }])
    return user ? held(user) : { holder: null, files: await diskClient.run('countFiles', { folder: path }) }
  }

  cancel(): void {
    this.cancelled++
  }
  /** `mayGoOn` is asked before each step. */
  async run(
    planId: string,
    trigger: Trigger = 'manual',
    mayGoOn: () => boolean = () => true,
  ): Promise<DiskCleanupResult> {
    const planned = this.plans.get(planId)
    if (!planned) throw new Error('This plan is gone. Plan the cleanup again.')
    this.plans.delete(planId)
    const { plan, steps } = planned
    const own = this.cancelled
    const startedAtMs = Date.now()
    const outcomes: DiskCleanupOutcome[] = []
    let removedBytes = 0
    for (const step of steps) {
      const { path, bytes } = step.action
      const { totalBytes } = plan
      this.backend.emit('disk-space:cleanup-progress', {
        planId,
        removedBytes,
        totalBytes,
        currentPath: path,
      })
      const result: DiskCleanupOutcome['result'] =
        this.cancelled !== own || !mayGoOn()
          ? { kind: 'skipped', reason: { kind: 'cancelled' } }
          : await this.carryOut(step).catch(error => ({ kind: 'failed', message: toErrorMessage(error) }))
      if (result.kind === 'removed') removedBytes += bytes
      outcomes.push({ path, bytes, result })
    }
    const result = this.sumUp(planId, outcomes, false)
    this.backend.emit('disk-space:cleanup-finished', result)
    this.log(plan, result, startedAtMs, trigger)
    const touched = new Set(steps.flatMap(({ place, worktree }) => worktree?.path ?? place?.root ?? []))
    if (result.removed)
      void this.scan
        .scan([...touched])
        .catch(error => console.error('[disk] measuring after a cleanup failed:', error))
    return result
  }
  private async carryOut({
    action,
    place,
    worktree,
    relativePath,
  }: CleanupStep): Promise<DiskCleanupOutcome['result']> {
    if (place) return await this.clean(place, action.path)
    if (action.reason || !worktree)
      return { kind: 'skipped', reason: action.reason ?? { kind: 'unknownItem' } }
    const task = await this.scan.findTaskAtWork(worktree.path)
    if (task) return { kind: 'skipped', reason: task }
    if (this.scan.keep.paths[worktree.path]) return { kind: 'skipped', reason: { kind: 'kept' } }
    if (action.kind === 'removeWorktree') {
      // An agent may have begun there since the plan.
      const [user] = await diskClient.run('findOutputUsers', [{ root: worktree.path, folder: worktree.path }])
      if (user) return { kind: 'skipped', reason: user }
      const { path: projectCwd } = findProject(this.backend.database.documents, worktree.projectId!)
      await this.invoke('delete_git_worktree', { projectCwd, worktreePath: worktree.path, unasked: true })
      return { kind: 'removed' }
    }
    const { patterns } = this.scan
    return await this.clean({ root: worktree.path, relativePath, patterns }, action.path)
  }
  private async clean(place: OutputPlace, path: string): Promise<DiskCleanupOutcome['result']> {
    // The settings may have changed since the plan.
    const pattern = this.scan.findProtection(path)
    if (pattern)
      return { kind: 'skipped', reason: { kind: 'guard', error: `The settings protect ${pattern}.` } }
    const removal = { path, folder: place.trash ?? dirname(place.root) }
    this.removals.begin(removal)
    const reason = await diskClient.run('cleanOutput', place).catch(async (error: unknown) => {
      await this.removals.settle(removal)
      throw error
    })
    this.removals.end(path)
    return reason ? { kind: 'skipped', reason } : { kind: 'removed' }
  }
  private sumUp(id: string, outcomes: DiskCleanupOutcome[], dryRun: boolean): DiskCleanupResult {
    const of = (kind: string) => outcomes.filter(({ result }) => result.kind === kind)
    const removed = of('removed')
    const freedBytes = dryRun ? 0 : removed.reduce((sum, { bytes }) => sum + bytes, 0)
    const counts = { removed: removed.length, skipped: of('skipped').length, failed: of('failed').length }
    return { id, dryRun, freedBytes, ...counts, outcomes }
  }

  private log(plan: DiskCleanupPlan, result: DiskCleanupResult, startedAtMs: number, trigger: Trigger): void {
    const scope = result.outcomes.length === 1 ? '1 item' : `${result.outcomes.length} items`
    const entry: DiskCleanupLogEntry = {
      ...result,
      id: randomUUID(),
      trigger: { kind: trigger },
      scope,
      startedAtMs,
      finishedAtMs: Date.now(),
      estimatedBytes: plan.totalBytes,
    }
    this.backend.emit('disk-space:log', entry)
    try {
      const { documents } = this.backend.database
      documents.put(LOG, entry.id, entry)
      const old = this.entries().slice(MAX_LOG)
      for (const { id } of old) documents.delete(LOG, id)
    } catch (error) {
      // What was deleted may not have made enough room.
      console.error('[disk] the cleanup could not be written down:', error)
    }
  }
  private entries(): DiskCleanupLogEntry[] {
    const all = this.backend.database.documents.list<DiskCleanupLogEntry>(LOG)
    return all.toSorted((one, other) => other.startedAtMs - one.startedAtMs)
  }
  readLog({ fromMs, limit }: { fromMs: number | null; limit: number | null }): DiskCleanupLog {
    const entries = this.entries().filter(({ startedAtMs }) => startedAtMs >= (fromMs ?? 0))
    const real = entries.filter(({ dryRun }) => !dryRun)
    const sumUp = (some: readonly DiskCleanupLogEntry[]) =>
      some.reduce((sum, { freedBytes }) => sum + freedBytes, 0)
    const freed = sumUp(real)
    const manual = sumUp(real.filter(({ trigger }) => trigger.kind === 'manual'))
    const skippedInUse = real.reduce((sum, { skipped }) => sum + skipped, 0)
    return {
      entries: entries.slice(0, limit ?? MAX_LOG),
      totals: { freed, automatic: freed - manual, manual, skippedInUse },
    }
  }
}
