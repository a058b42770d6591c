/*
 * Deletes external folders in two phases: a preview shows what can be deleted and what needs
 * confirmation, and the final step requests a plan with these confirmations and runs it. Between
 * them the user walks through up to three stages. If the second plan no longer matches what was
 * confirmed, nothing is deleted and a new preview is shown. Closing, other paths or a changed
 * setting reset everything, and a generation counter keeps late answers from touching the new
 * state. The result may come as an event or as the answer of the command, whichever is first.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type {
  DiskCleanupPlan,
  DiskCleanupResult,
  DiskExternalDeleteItem,
  DiskExternalDeletePlan,
} from '@shared/contract/disk-space.ts'
import { computed, type ComputedRef, onScopeDispose, reactive, type Ref, ref, shallowRef, watch } from 'vue'
import { formatDiskBytes } from '@/model/app/texts/format-bytes.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { type DiskSpaceOperations, useDiskSpace } from '@/store/disk-space/disk-space-area.ts'

export type ExternalStage = 'review' | 'inUse' | 'sensitive'
type Items = ComputedRef<DiskExternalDeleteItem[]>

export interface ExternalDiskDelete {
  runner: DiskSpaceOperations
  items: Items
  eligible: Items
  refused: Items
  inUseItems: Items
  sensitiveItems: Items
  totalBytes: ComputedRef<number>
  stage: ComputedRef<ExternalStage>
  isLast: ComputedRef<boolean>
  finished: Readonly<Ref<DiskCleanupResult | null>>
  planning: Readonly<Ref<boolean>>
  running: Readonly<Ref<boolean>>
  stopping: Readonly<Ref<boolean>>
  error: Readonly<Ref<string>>
  notice: Readonly<Ref<string>>
  progress: ComputedRef<DiskSpaceOperations['diskCleanupProgress']['value']>
  canAdvance: ComputedRef<boolean>
  sensitiveAcked: ReadonlySet<string>
  toggleSensitive: (path: string) => void
  next: () => Promise<void>
  stop: () => Promise<void>
}

function tellFreed({ failed, freedBytes, removed, skipped }: DiskCleanupResult): void {
  useToastQueue().add({
    title: `Freed ${formatDiskBytes(freedBytes)}`,
    description: `${removed} removed · ${skipped} skipped · ${failed} failed`,
    color: failed ? 'warning' : 'success',
  })
}

export function useExternalDiskDelete(options: {
  open: () => boolean
  paths: () => readonly string[]
}): ExternalDiskDelete {
  const runner = useDiskSpace()
  const preview = shallowRef<DiskExternalDeletePlan | null>(null)
  // The plan being carried out, as opposed to the preview. Results and progress are matched
  // against its ID.
  const active = shallowRef<DiskCleanupPlan | null>(null)
  const finished = shallowRef<DiskCleanupResult | null>(null)
  const [planning, running, stopping] = [ref(false), ref(false), ref(false)]
  const [error, notice] = [ref(''), ref('')]
  const index = ref(0)
  const sensitiveAcked = reactive(new Set<string>())

  let generation = 0
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
    generation++
  })
  const isEnabled = () => runner.diskSpaceOutsideEnabled.value
  // Makes a check to repeat after each await. It fails for good once a newer preview or a reset
  // has raised the counter.
  const follow = (own: number) => () => own === generation && options.open() && isEnabled() && !isDisposed

  async function makePreview(): Promise<void> {
    // Raising the counter here also outdates a preview that is still being made.
    const isCurrent = follow(++generation)
    planning.value = true
    error.value = ''
    preview.value = active.value = null
    index.value = 0
    sensitiveAcked.clear()
    try {
      const made = await runner.planDiskExternalDelete([...options.paths()])
      if (isCurrent()) preview.value = made
    } catch (failure) {
      if (isCurrent()) error.value = toErrorMessage(failure)
    }
    // An outdated call leaves the flag alone, because it now belongs to the newer preview.
    if (isCurrent()) planning.value = false
  }
  // The paths are compared as one text, so a new array with the same paths doesn't reset a
  // deletion under way.
  watch(
    [options.open, () => options.paths().join('\n'), isEnabled],
    () => {
      generation++
      preview.value = active.value = finished.value = null
      running.value = planning.value = stopping.value = false
      notice.value = ''
      if (options.open() && isEnabled() && options.paths().length) void makePreview()
    },
    { immediate: true },
  )

  const items = computed(() => preview.value?.items ?? [])
  const isEligible = ({ needsToken, refusal }: DiskExternalDeleteItem) => !refusal && needsToken
  const eligible = computed(() => items.value.filter(isEligible))
  const inUseItems = computed(() => eligible.value.filter(({ needs }) => needs.inUse.length > 0))
  const sensitiveItems = computed(() => eligible.value.filter(({ needs }) => needs.sensitive))
  // The stages follow from the preview. If some folders are in use but none is sensitive, they are
  // review and inUse, and index 1 is the last.
  const stages = computed<ExternalStage[]>(() => [
    'review',
    ...(inUseItems.value.length ? (['inUse'] as const) : []),
    ...(sensitiveItems.value.length ? (['sensitive'] as const) : []),
  ])
  // The index is capped, so there is a stage even while the preview is empty.
  const stage = computed(() => stages.value[Math.min(index.value, stages.value.length - 1)]!)
  const isLast = computed(() => index.value >= stages.value.length - 1)
  // The sensitive stage is passed only when each of its folders is ticked. The other stages need
  // no ticks.
  const canAdvance = computed(
    () =>
      !planning.value &&
      !running.value &&
      !finished.value &&
      eligible.value.length > 0 &&
      (stage.value !== 'sensitive' || sensitiveItems.value.every(({ path }) => sensitiveAcked.has(path))),
  )

  // Called for the event and for the answer of the command. The first call clears the running
  // flag, so the second is ignored, and there is one toast. Dry runs and results of other plans
  // are ignored as well.
  function finish(result: DiskCleanupResult | null): void {
    if (!running.value || !result || result.dryRun || result.id !== active.value?.id) return
    finished.value = result
    running.value = stopping.value = false
    tellFreed(result)
    void runner.loadDiskSnapshots()
  }
  watch(runner.diskCleanupFinished, result => options.open() && finish(result), { flush: 'sync' })

  /** Whether the new plan contains exactly what was confirmed. */
  const isAsConfirmed = (answer: DiskExternalDeletePlan, confirmed: readonly DiskExternalDeleteItem[]) =>
    answer.items.every(({ ready }) => ready) &&
    confirmed.every(({ kind, path, resolvedPath }) =>
      answer.items.some(
        item => item.path === path && item.kind === kind && item.resolvedPath === resolvedPath,
      ),
    )
  async function deleteAll(): Promise<void> {
    const isCurrent = follow(generation)
    // Kept for the comparison below, as a new preview would replace the computed list.
    const confirmed = eligible.value
    running.value = true
    error.value = notice.value = ''
    const paths = confirmed.map(({ path }) => path)
    // Sends back what the preview showed for each folder, so the new plan is made with exactly
    // these confirmations.
    const acks = confirmed.map(({ needs, needsToken, path }) => ({
      path,
      inUseReasons: needs.inUse,
      sensitive: !!needs.sensitive,
      needsToken,
    }))
    try {
      const answer = await runner.planDiskExternalDelete(paths, acks)
      if (!isCurrent()) return
      // "Stop" has found nothing to cancel in the backend, because the deletion hasn't begun there.
      if (stopping.value) {
        running.value = stopping.value = false
        notice.value = 'Stopped. The remaining folders are kept.'
        return
      }
      // A folder that now resolves to another path, for instance, has not been confirmed in this
      // form. It leads back to the review instead of being deleted.
      if (!answer.plan || !isAsConfirmed(answer, confirmed)) {
        running.value = stopping.value = false
        await makePreview()
        // Set only after the new preview, which clears the error when it starts.
        error.value = answer.items.find(({ refusal }) => refusal)?.refusal?.message ?? ''
        notice.value = 'What needs your confirmation changed. Review before deleting.'
        return
      }
      // Must be set before the cleanup starts, as its events may arrive before the command returns
      // and would otherwise match no plan.
      active.value = answer.plan
      const result = await runner.runDiskCleanup(answer.plan.id)
      // Runs in the background, even if the dialog has been closed. A failed scan doesn't turn the
      // deletion into an error.
      void runner.scanDisk(paths).catch(() => {})
      // If the dialog was closed or reset meanwhile, its state stays untouched, and only the toast
      // tells what was freed.
      if (isCurrent()) finish(result)
      else if (!result.dryRun && result.id === answer.plan.id) tellFreed(result)
    } catch (failure) {
      // If the event has already delivered the result, a late failure of the command must not
      // replace it with a new preview.
      if (!isCurrent() || !running.value) return
      running.value = stopping.value = false
      await makePreview()
      error.value = toErrorMessage(failure)
      notice.value = 'Plan refreshed. Review before deleting.'
    }
  }

  return {
    runner,
    items,
    eligible,
    refused: computed(() => items.value.filter(item => !isEligible(item))),
    inUseItems,
    sensitiveItems,
    totalBytes: computed(() => eligible.value.reduce((sum, { bytes }) => sum + bytes, 0)),
    stage,
    isLast,
    finished,
    planning,
    running,
    stopping,
    error,
    notice,
    progress: computed(() => {
      // Progress of another cleanup, such as a managed one, is hidden.
      const progress = runner.diskCleanupProgress.value
      return progress && progress.planId === active.value?.id ? progress : null
    }),
    canAdvance,
    sensitiveAcked,
    toggleSensitive(path) {
      if (!sensitiveAcked.delete(path)) sensitiveAcked.add(path)
    },
    async next() {
      if (!canAdvance.value) return
      // Before the last stage this only moves on. The deletion itself starts from the last one.
      if (isLast.value) await deleteAll()
      else index.value++
    },
    async stop() {
      if (!running.value || stopping.value) return
      const isCurrent = follow(generation)
      // Set before the cancel request, because the deletion checks this flag once its plan has
      // arrived.
      stopping.value = true
      try {
        await runner.cancelDiskCleanup()
      } catch (failure) {
        // A failed cancel matters only to the deletion it was meant for, not to the state after a
        // reset.
        if (!isCurrent()) return
        stopping.value = false
        error.value = toErrorMessage(failure)
      }
    },
  }
}
