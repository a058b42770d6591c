/*
 * Makes a cleanup plan for the given ids, lets the person preview or delete it, and exposes each
 * stage as refs. A plan is made whenever the view is open, the feature is enabled and there are
 * ids; `run` then executes it by its id. The result can arrive through the awaited call or through
 * `diskCleanupFinished`, and `finish` takes whichever comes first. All async steps share
 * `generation`: raising it makes the answers of earlier attempts stale.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { DiskCleanupPlan, DiskCleanupResult } from '@shared/contract/disk-space.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { describeDiskItems, type DiskItemDetails } from '@/model/disk-space/descriptions.ts'
import { type DiskSpaceOperations, useDiskSpace } from '@/store/disk-space/disk-space-area.ts'

/** A plan older than this is made again before anything is deleted. */
const MAX_PLAN_AGE_MS = 600_000

type Actions = DiskCleanupPlan['actions']
export interface ManagedDiskCleanup {
  runner: DiskSpaceOperations
  plan: Readonly<Ref<DiskCleanupPlan | null>>
  details: Readonly<Ref<ReadonlyMap<string, DiskItemDetails>>>
  finished: Readonly<Ref<DiskCleanupResult | null>>
  planning: Readonly<Ref<boolean>>
  running: Readonly<Ref<boolean>>
  stopping: Readonly<Ref<boolean>>
  dryRun: Readonly<Ref<boolean>>
  error: Ref<string>
  notice: Readonly<Ref<string>>
  removals: ComputedRef<Actions>
  skipped: ComputedRef<Actions>
  progress: ComputedRef<DiskSpaceOperations['diskCleanupProgress']['value']>
  canDelete: ComputedRef<boolean>
  toggleDryRun: () => Promise<void>
  run: () => Promise<void>
  stop: () => Promise<void>
}

export function useManagedDiskCleanup(options: {
  open: () => boolean
  ids: () => readonly string[]
}): ManagedDiskCleanup {
  const runner = useDiskSpace()
  const plan = shallowRef<DiskCleanupPlan | null>(null)
  const details = shallowRef<ReadonlyMap<string, DiskItemDetails>>(new Map())
  const finished = shallowRef<DiskCleanupResult | null>(null)
  const [planning, running, stopping, dryRun] = [ref(false), ref(false), ref(false), ref(false)]
  const [error, notice] = [ref(''), ref('')]

  let generation = 0
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
    generation++
  })
  const isEnabled = () => runner.diskSpaceEnabled.value
  /** Returns a function that tells whether this attempt is still the latest one. Late results of others are dropped. */
  const follow = (own: number) => () => own === generation && options.open() && isEnabled() && !isDisposed

  // Raising `generation` first makes a slower, earlier plan lose to this one. The old plan is
  // cleared before the request, so nothing can be deleted while the new one is pending.
  async function makePlan(isDry: boolean): Promise<void> {
    const isCurrent = follow(++generation)
    planning.value = true
    error.value = ''
    plan.value = null
    details.value = describeDiskItems(runner.diskReport.value)
    try {
      const made = await runner.planDiskCleanup([...options.ids()], { logAsDryRun: isDry })
      // A stale attempt leaves `planning` alone, because the flag now belongs to the newer attempt
      // or was reset by the watcher.
      if (!isCurrent()) return
      plan.value = made
      dryRun.value = isDry
    } catch (failure) {
      if (isCurrent()) error.value = toErrorMessage(failure)
    }
    if (isCurrent()) planning.value = false
  }
  // The ids are joined into a string so that a new array with the same ids in the same order
  // doesn't discard the plan.
  watch(
    [options.open, () => options.ids().join('\n'), isEnabled],
    () => {
      generation++
      plan.value = finished.value = null
      running.value = planning.value = stopping.value = false
      notice.value = ''
      if (options.open() && isEnabled() && options.ids().length) void makePlan(false)
    },
    { immediate: true },
  )

  // Accepts a real result for the shown plan once. Clearing `running` makes the second report of
  // the same result a no-op.
  function finish(result: DiskCleanupResult | null): void {
    if (!running.value || !result || result.dryRun || result.id !== plan.value?.id) return
    finished.value = result
    running.value = stopping.value = false
  }
  // With `sync`, each result is handled as it is assigned, instead of only the last one of a tick.
  watch(runner.diskCleanupFinished, result => options.open() && finish(result), { flush: 'sync' })

  const removals = computed(() => plan.value?.actions.filter(({ kind }) => kind !== 'skip') ?? [])
  // Whether "Delete" is available. It isn't after a dry run, because a second press of the same button must not delete anything.
  const canDelete = computed(
    () => !planning.value && !running.value && !finished.value && !dryRun.value && removals.value.length > 0,
  )
  return {
    runner,
    plan,
    details,
    finished,
    planning,
    running,
    stopping,
    dryRun,
    error,
    notice,
    removals,
    skipped: computed(() => plan.value?.actions.filter(({ kind }) => kind === 'skip') ?? []),
    progress: computed(() => {
      // Progress of a cleanup that was started from another plan is hidden.
      const progress = runner.diskCleanupProgress.value
      return progress && progress.planId === plan.value?.id ? progress : null
    }),
    canDelete,
    // Leaving the dry run keeps the plan and only makes deletion available again. Entering it
    // requests a new plan, which is logged as a dry run.
    async toggleDryRun() {
      if (dryRun.value && plan.value) dryRun.value = false
      else await makePlan(true)
    },
    async run() {
      const current = plan.value
      if (!canDelete.value || !current) return
      // A plan made at 1,000,000 ms still runs at 1,599,999, but at 1,600,000 it is replaced and
      // nothing is deleted until the next press.
      if (Date.now() - current.createdAtMs >= MAX_PLAN_AGE_MS) {
        await makePlan(dryRun.value)
        notice.value = 'Plan refreshed. Review before deleting.'
        return
      }
      // Doesn't raise `generation`, as the run belongs to the plan that is already shown.
      const isCurrent = follow(generation)
      running.value = true
      error.value = notice.value = ''
      try {
        const result = await runner.runDiskCleanup(current.id)
        if (isCurrent()) finish(result)
      } catch (failure) {
        // If `running` is already false, the watcher has recorded the result, and a late failure
        // must not overwrite it.
        if (!isCurrent() || !running.value) return
        running.value = stopping.value = false
        // Without a plan `canDelete` is false, so a failed run can't be repeated with the same
        // plan.
        plan.value = null
        error.value = toErrorMessage(failure)
      }
    },
    // A successful cancel request changes nothing here: both flags stay set until `finish`
    // receives the result.
    async stop() {
      if (!running.value || stopping.value) return
      const isCurrent = follow(generation)
      stopping.value = true
      try {
        await runner.cancelDiskCleanup()
      } catch (failure) {
        if (!isCurrent()) return
        stopping.value = false
        error.value = toErrorMessage(failure)
      }
    },
  }
}
