/*
 * Joins managed cleanup, deletion of external folders and outside commands into one action with
 * common progress, errors and totals. The next step first walks through the confirmation stages of
 * the external deletion and then runs the parts strictly in that order, each only if it has work
 * left. Outside entries that count as removals are not run as commands, but join the external
 * paths. After each run, even a failed or stopped one, the caller learns which parts of its
 * request are settled.
 */
import type { DiskCleanupResult } from '@shared/contract/disk-space.ts'
import { diskEntryKey, isRemovalRun, reclaimableBytes } from '@shared/disk-space/items.ts'
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'
import { worktreeItemPaths } from '@/model/disk-space/descriptions.ts'
import type { DiskCleanupRequest, SettledCleanup } from '@/store/disk-space/cleanup-selection.ts'
import { type DiskOutsideCommands, useDiskOutsideCommands } from './useDiskOutsideCommands.ts'
import {
  type ExternalDiskDelete,
  type ExternalStage,
  useExternalDiskDelete,
} from './useExternalDiskDelete.ts'
import { type ManagedDiskCleanup, useManagedDiskCleanup } from './useManagedDiskCleanup.ts'

export interface DiskActionRun {
  managed: ManagedDiskCleanup
  external: ExternalDiskDelete
  commands: DiskOutsideCommands
  running: ComputedRef<boolean>
  planning: ComputedRef<boolean>
  done: Readonly<Ref<boolean>>
  stage: ComputedRef<ExternalStage>
  isLast: ComputedRef<boolean>
  failure: ComputedRef<string>
  notice: ComputedRef<string>
  totalBytes: ComputedRef<number>
  canNext: ComputedRef<boolean>
  run: () => Promise<void>
  next: () => Promise<void>
  stop: () => Promise<void>
}

const joinLines = (lines: readonly string[]) => lines.filter(Boolean).join('\n')
/**
 * Without a result the set is empty, so nothing counts as removed.
 */
const removedPaths = (result: DiskCleanupResult | null) =>
  new Set(result?.outcomes.filter(outcome => outcome.result.kind === 'removed').map(({ path }) => path))

/** Waits until the work has ended. Its result may arrive as an event before the command itself returns. */
function untilFinished(
  work: Promise<void>,
  finished: Readonly<Ref<DiskCleanupResult | null>>,
): Promise<void> {
  return new Promise(resolve => {
    const stop = watch(finished, result => result && end(), { flush: 'sync' })
    // Both the watcher and the end of the work may call this. The second call has no effect, as a
    // promise resolves only once.
    function end(): void {
      stop()
      resolve()
    }
    void work.finally(end)
  })
}

export function useDiskActionRun(options: {
  open: () => boolean
  request: () => DiskCleanupRequest
  onSettled: (done: SettledCleanup) => void
}): DiskActionRun {
  const { open, request } = options
  const removals = computed(() => request().commands.filter(isRemovalRun))
  const toRun = computed(() => request().commands.filter(entry => !isRemovalRun(entry)))
  // A folder may be requested both as an external path and through a removal entry. The set keeps
  // it from being planned twice.
  const paths = computed(() => [
    ...new Set([...request().external, ...removals.value.map(({ path }) => path)]),
  ])
  const managed = useManagedDiskCleanup({
    open: () => open() && request().managed.length > 0,
    ids: () => request().managed,
  })
  const external = useExternalDiskDelete({
    open: () => open() && paths.value.length > 0,
    paths: () => paths.value,
  })
  const commands = useDiskOutsideCommands(() => toRun.value)

  const done = ref(false)
  const isRunning = ref(false)
  let isStopped = false
  let itemPaths = new Map<string, string>()
  watch(
    [open, request],
    () => {
      // A new request starts afresh, so outcomes and a stop of the previous one must not carry
      // over.
      done.value = isRunning.value = isStopped = false
      commands.reset()
      // The cleanup result names paths while the request holds IDs. The mapping is taken on
      // opening, so that it doesn't depend on a report that changes during the cleanup.
      if (open()) itemPaths = worktreeItemPaths(managed.runner.diskReport.value)
    },
    { immediate: true },
  )

  const running = computed(
    () => isRunning.value || managed.running.value || external.running.value || commands.running.value,
  )
  const planning = computed(() => managed.planning.value || external.planning.value)
  const managedPending = computed(
    () => request().managed.length > 0 && managed.removals.value.length > 0 && !managed.finished.value,
  )
  const externalPending = computed(() => external.eligible.value.length > 0 && !external.finished.value)
  // Any outcome ends this state, even a failed one, so the commands aren't offered as open work
  // again until the reset.
  const commandsPending = computed(() => toRun.value.length > 0 && !commands.outcomes.size)
  const anyWork = computed(() => managedPending.value || externalPending.value || commandsPending.value)
  // Only the external part has several stages. Without open external work, the next step is
  // already the last.
  const isLast = computed(() => !externalPending.value || external.isLast.value)
  const canNext = computed(() => {
    // Until the managed plan is there, its removals can't be counted, and the run would skip them
    // as if there were no work.
    const waitsForPlan = request().managed.length > 0 && !managed.plan.value && !managed.finished.value
    return (
      !planning.value &&
      !running.value &&
      !done.value &&
      !waitsForPlan &&
      anyWork.value &&
      !(managedPending.value && managed.dryRun.value) &&
      commands.acknowledgedAll.value &&
      (!externalPending.value || external.canAdvance.value)
    )
  })

  function settle(): void {
    // Read from the results rather than from the request, as single items may have been skipped or
    // failed.
    const deletedPaths = removedPaths(managed.finished.value)
    const goneOutside = removedPaths(external.finished.value)
    // The result may name the resolved path, while the request knows the folder by another one. If
    // /a/link resolves to /b/dist and /b/dist was removed, /a/link is added, too, and is reported
    // as gone.
    for (const { path, resolvedPath } of external.items.value)
      if (resolvedPath && goneOutside.has(resolvedPath)) goneOutside.add(path)
    const succeeded = toRun.value.filter(entry => commands.outcomes.get(diskEntryKey(entry))?.result?.success)
    const removed = removals.value.filter(({ path }) => goneOutside.has(path))
    options.onSettled({
      managed: request().managed.filter(id => deletedPaths.has(itemPaths.get(id) ?? '')),
      external: request().external.filter(path => goneOutside.has(path)),
      commands: [...succeeded, ...removed].map(diskEntryKey),
    })
  }
  async function carryOut(): Promise<void> {
    // A managed cleanup that ends without a result stops the whole run. The action then isn't
    // done, and the later parts haven't begun.
    if (managedPending.value) {
      await untilFinished(managed.run(), managed.finished)
      if (!managed.finished.value) return
    }
    // The stop flag is checked again before each later part, because "Stop" may come while an
    // earlier one is finishing.
    if (externalPending.value && !isStopped) {
      await untilFinished(external.next(), external.finished)
      // A missing result ends the run here, too, unless the user stopped it. In that case the
      // action counts as done, without running the commands.
      if (!external.finished.value && !isStopped) return
    }
    if (commandsPending.value && !isStopped) await commands.run()
    done.value = true
  }
  async function run(): Promise<void> {
    isRunning.value = true
    isStopped = false
    try {
      // Whatever happens in here, the flag is cleared and the parts that did succeed are reported.
      await carryOut()
    } finally {
      isRunning.value = false
      settle()
    }
  }

  return {
    managed,
    external,
    commands,
    running,
    planning,
    done,
    stage: computed(() => (externalPending.value ? external.stage.value : 'review')),
    isLast,
    failure: computed(() => joinLines([managed.error.value, external.error.value, commands.stopError.value])),
    notice: computed(() => joinLines([managed.notice.value, external.notice.value])),
    totalBytes: computed(
      () =>
        (managed.removals.value.length ? managed.plan.value!.totalBytes : 0) +
        external.totalBytes.value +
        toRun.value.reduce((sum, entry) => sum + reclaimableBytes(entry), 0),
    ),
    canNext,
    run,
    async next() {
      if (!canNext.value) return
      // With folders both in use and sensitive there are three stages: two calls only move on, and
      // the third starts the run, which then calls the external step for the deletion itself.
      if (externalPending.value && !external.isLast.value) await external.next()
      else await run()
    },
    async stop() {
      // Set before the running part is cancelled, so that the run doesn't go on to the next part
      // when this one ends.
      isStopped = true
      if (managed.running.value) await managed.stop()
      else if (external.running.value) await external.stop()
      else await commands.stop()
    },
  }
}
