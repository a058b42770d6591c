import { pluralizeCount } from '@shared/count-text.ts'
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
import { isOwnBranch } from '@shared/project-envs.ts'
import { findTargetBranch } from '../git/worktrees/linked-worktrees.ts'
import { describeUnsavedWork } from '../git/worktrees/unsaved-work.ts'
import { describeReference } from '../git/worktrees/worktree-references.ts'
import type { Backend, Invoke } from '../service.ts'
import { findProject } from '../workspace/app-data.ts'
import { diskClient } from '../folders/disk-client.ts'
import type { DiskScan } from './disk-scan.ts'
import type { OutputPlace } from './clean-output.ts'
import { RemovalNotes } from '../folders/removal-notes.ts'

const LOG = 'disk-cleanup'
const MAX_LOG = 2000
const MAX_PLANS = 20

export interface CleanupStep {
  action: DiskCleanupAction
  worktree: DiskWorktree | null
  relativePath: string
  item?: DiskItem
  /** True if the person wasn't asked about this step. */
  isUnasked?: boolean
  place?: OutputPlace
}
type Trigger = DiskCleanupLogEntry['trigger']['kind']
type Outcome = Pick<DiskCleanupOutcome, 'result' | 'fallback'>
/** Called before each step. Returns a reason to leave the step out, or null. */
export type FindObjection = (step: CleanupStep) => Promise<DiskHolder | null>
const skipped = (reason: DiskHolder): Outcome => ({ result: { kind: 'skipped', reason } })
const REMOVED: Outcome = { result: { kind: 'removed' } }
const USERS = ['taskLease', 'terminal', 'aiSession', 'process', 'openFile', 'unreadableProcesses']
const skip = (path: string, bytes: number, reason: DiskHolder): DiskCleanupAction => ({
  kind: 'skip',
  path,
  bytes,
  reason,
})

/** Plans what is to be deleted, does it, and records the result. Each folder is checked again right before it is deleted. */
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

  /** Plans to delete the given items. With `isUnasked`, they weren't chosen by the person. */
  async plan(ids: readonly string[], logAsDryRun: boolean, isUnasked = false): Promise<DiskCleanupPlan> {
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
      // If a folder can't be checked, it is kept, and the others are still planned.
      const { holder, files } = await this.check(worktree, item, chosen, isUnasked).catch(
        (error: unknown) => ({
          holder: { kind: 'guard' as const, error: toErrorMessage(error) },
          files: 0,
        }),
      )
      fileCount += files
      const isWhole = item.kind === 'wholeWorktree'
      const bytes = item.uniqueBytes
      const { branch } = worktree
      const action: DiskCleanupAction = holder
        ? skip(path, bytes, holder)
        : isWhole
          ? { kind: 'removeWorktree', path, bytes, ...(!isOwnBranch(branch) && { branchKept: branch }) }
          : { kind: 'removeOutput', path, bytes }
      steps.push({ action, worktree, relativePath, item, isUnasked })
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
  private placeOf({ path: root }: DiskWorktree, item: DiskItem, isUnasked: boolean): OutputPlace {
    const { newestMtimeMs: newestMs, relativePath } = item
    const { patterns, protect } = this.scan
    const isCargoTarget = item.kind === 'externalTarget'
    return {
      root,
      relativePath,
      patterns,
      protect,
      newestMs,
      isUnasked,
      ...(isCargoTarget && { isCargoTarget }),
    }
  }
  /** Finds a reason why a worktree can't be removed. Checks that anew, because the last scan may be outdated. */
  private async findWholeHolder(worktree: DiskWorktree, isUnasked: boolean): Promise<DiskHolder | null> {
    const { path, projectId } = worktree
    const own = await this.scan.work.findUser(path, true)
    if (own) return own
    const [user] = await diskClient.run('findOutputUsers', [
      { root: path, folder: path, isWhole: true, isUnasked },
    ])
    if (user) return user
    const { documents } = this.backend.database
    const reference = describeReference(documents, path)
    if (reference) return { kind: 'guard', error: reference }
    const { path: cwd } = findProject(documents, projectId!)
    const targetBranch = findTargetBranch(documents, path)
    const unsaved = await diskClient.run('findUnsavedWork', { cwd, path, targetBranch })
    if (unsaved.uncommitted || unsaved.commits) return { kind: 'dirty' }
    const held = describeUnsavedWork(unsaved)
    if (held.length) return { kind: 'guard', error: `It holds ${held.join(' and ')}.` }
    const error = await diskClient.run('findProtectedOutput', { path, protect: this.scan.protect })
    return error ? { kind: 'guard', error } : null
  }
  private async check(
    worktree: DiskWorktree,
    item: DiskItem,
    chosen: ReadonlySet<string>,
    isUnasked: boolean,
  ): Promise<{ holder: DiskHolder | null; files: number }> {
    const isWhole = item.kind === 'wholeWorktree'
    const path = join(worktree.path, item.relativePath)
    const held = (holder: DiskHolder) => ({ holder, files: 0 })
    if (!isWhole && worktree.items.some(({ id, kind }) => kind === 'wholeWorktree' && chosen.has(id)))
      return held({ kind: 'overlap' })
    const holder = await this.findRefusal(worktree, path)
    if (holder) return held(holder)
    if (!isWhole) return await diskClient.run('checkOutput', this.placeOf(worktree, item, isUnasked))
    const whole = await this.findWholeHolder(worktree, isUnasked)
    return whole ? held(whole) : { holder: null, files: await diskClient.run('countFiles', { folder: path }) }
  }
  /** Finds a reason to keep a folder: the person wants to keep its worktree, or a task, a thread or a terminal uses it. */
  private async findRefusal({ path: worktree }: DiskWorktree, path: string): Promise<DiskHolder | null> {
    if (Object.hasOwn(this.scan.keep.paths, worktree)) return { kind: 'kept' }
    const pattern = this.scan.findProtection(path)
    if (pattern) return { kind: 'guard', error: `The settings protect ${pattern}.` }
    return await this.scan.work.findUser(worktree)
  }

  cancel(): void {
    this.cancelled++
  }
  async run(
    planId: string,
    trigger: Trigger = 'manual',
    findObjection: FindObjection = async () => null,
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
      const outcome =
        this.cancelled === own
          ? await this.carryOut(step, findObjection).catch((error: unknown): Outcome => ({
              result: { kind: 'failed', message: toErrorMessage(error) },
            }))
          : skipped({ kind: 'cancelled' })
      if (outcome.result.kind === 'removed') removedBytes += bytes
      outcomes.push({ path, bytes, ...outcome })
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
  private async carryOut(step: CleanupStep, findObjection: FindObjection): Promise<Outcome> {
    const { action, isUnasked = false, item, place, worktree } = step
    if (place) return await this.clean(place, action.path)
    if (action.reason || !worktree || !item) return skipped(action.reason ?? { kind: 'unknownItem' })
    // Checks again, because somebody may have begun to work there since the plan was made, or while the last folder was being
    // deleted.
    const reason = (await findObjection(step)) ?? (await this.findRefusal(worktree, action.path))
    if (reason) return skipped(reason)
    if (action.kind !== 'removeWorktree')
      return await this.clean(this.placeOf(worktree, item, isUnasked), action.path)
    const holder = await this.findWholeHolder(worktree, isUnasked)
    if (holder) return skipped(holder)
    const { path: projectCwd } = findProject(this.backend.database.documents, worktree.projectId!)
    await this.invoke('delete_git_worktree', { projectCwd, worktreePath: worktree.path, unasked: true })
    // Waits until the worktree's folder is deleted, because the disk has no more space before that.
    await RemovalNotes.whenDeleted(worktree.path)
    return REMOVED
  }
  private async clean(place: OutputPlace, path: string): Promise<Outcome> {
    const removal = { path, folder: place.trash ?? dirname(place.root) }
    this.removals.begin(removal)
    // Uses the current settings, because the person may have protected more files since the plan was made.
    const request = { ...place, protect: this.scan.protect }
    const { holder, ...rest } = await diskClient.run('cleanOutput', request).catch(async (error: unknown) => {
      await this.removals.settle(removal)
      throw error
    })
    this.removals.end(path)
    return holder ? skipped(holder) : { ...REMOVED, ...rest }
  }
  private sumUp(id: string, outcomes: DiskCleanupOutcome[], dryRun: boolean): DiskCleanupResult {
    const of = (kind: string) => outcomes.filter(({ result }) => result.kind === kind)
    const removed = of('removed')
    const freedBytes = dryRun ? 0 : removed.reduce((sum, { bytes }) => sum + bytes, 0)
    const counts = { removed: removed.length, skipped: of('skipped').length, failed: of('failed').length }
    return { id, dryRun, freedBytes, ...counts, outcomes }
  }

  private log(plan: DiskCleanupPlan, result: DiskCleanupResult, startedAtMs: number, trigger: Trigger): void {
    const scope = pluralizeCount(result.outcomes.length, 'item')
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
      // The disk may still be full. Then only the record of this cleanup is missing.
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
    const isInUse = ({ result }: DiskCleanupOutcome) =>
      result.kind === 'skipped' && USERS.includes(result.reason.kind)
    const skippedInUse = real.reduce((sum, { outcomes }) => sum + outcomes.filter(isInUse).length, 0)
    return {
      entries: entries.slice(0, limit ?? MAX_LOG),
      totals: { freed, automatic: freed - manual, manual, skippedInUse },
    }
  }
}
