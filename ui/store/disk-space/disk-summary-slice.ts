/*
 * Provides the next planned sweep and a merged cleanup log for the summary. The log has two
 * sources: the reply to a read, and entries that arrive as events and are collected in `fresh`.
 * Both are combined in diskLogEntries, from which the last sweep is derived. A watcher reads the
 * plan and the log again whenever something happens that may have changed them.
 */
import type { DiskCleanupLog, DiskCleanupLogEntry, DiskNextSweep } from '@shared/contract/disk-space.ts'
import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import type { DiskSpaceSlice } from './disk-space-slice.ts'
import { createBackendValueCell } from './value-cell.ts'

const MAX_ENTRIES = 2000

export interface DiskSummarySlice {
  diskNextSweep: Readonly<Ref<DiskNextSweep | null>>
  diskLogLoaded: ComputedRef<boolean>
  /** The entries of the cleanup log, the newest first. */
  diskLogEntries: ComputedRef<readonly DiskCleanupLogEntry[]>
  diskLastSweep: ComputedRef<DiskCleanupLogEntry | null>
  refreshDiskSummary: () => Promise<void>
}

export function createDiskSummarySlice(
  state: AppState,
  disk: Pick<
    DiskSpaceSlice,
    'diskCleanupFinished' | 'diskLogEntry' | 'diskSpaceEnabled' | 'diskStatus' | 'diskSweepState'
  >,
): DiskSummarySlice {
  const isLive = () => disk.diskSpaceEnabled.value && state.ready
  const nextSweep = createBackendValueCell<DiskNextSweep | null>(isLive, null)
  const log = createBackendValueCell<DiskCleanupLog | null>(isLive, null)
  // Holds entries from events, so that they show before the log has been read again. It is cleared
  // when access changes, like the cells.
  const fresh = shallowRef<readonly DiskCleanupLogEntry[]>([])
  watch(isLive, () => (fresh.value = []), { flush: 'sync' })
  watch(
    disk.diskLogEntry,
    entry => {
      // An entry with a known id replaces the earlier one and moves to the front: if A arrives
      // again while the list is B, A, the result is A, B.
      if (entry && isLive())
        fresh.value = [entry, ...fresh.value.filter(({ id }) => id !== entry.id)].slice(0, MAX_ENTRIES)
    },
    { flush: 'sync' },
  )

  // The two reads are independent, so one can fail without losing the other. When refreshes
  // overlap, each cell accepts only the reply to its latest read.
  async function refreshDiskSummary(): Promise<void> {
    await Promise.allSettled([
      nextSweep.read('get_disk_next_sweep'),
      log.read('get_disk_cleanup_log', { fromMs: null, limit: MAX_ENTRIES }),
    ])
  }
  // Uses the default flush, so several changes in the same tick lead to a single refresh.
  watch(
    [
      isLive,
      disk.diskSweepState,
      disk.diskCleanupFinished,
      disk.diskLogEntry,
      // When the disk runs low, a cleanup is scheduled, which the summary shows.
      () => disk.diskStatus.value?.tier,
    ],
    () => isLive() && void refreshDiskSummary(),
    { immediate: true },
  )

  // For an id in both sources, the entry from the event wins. With 5 in `fresh` and 5, 4 in the
  // reply, the reply contributes just 4. Together they can have up to 4000 entries, so the limit
  // is applied again after sorting, which drops the oldest.
  const diskLogEntries = computed(() => {
    const known = new Set(fresh.value.map(({ id }) => id))
    const read = (log.value.value?.entries ?? []).filter(({ id }) => !known.has(id))
    return [...fresh.value, ...read]
      .toSorted((one, other) => other.startedAtMs - one.startedAtMs)
      .slice(0, MAX_ENTRIES)
  })
  // diskLastSweep relies on the order of diskLogEntries: the first entry that is neither a dry run
  // nor started manually is also the newest such entry.
  return {
    diskNextSweep: nextSweep.value,
    diskLogLoaded: computed(() => log.value.value !== null),
    diskLogEntries,
    diskLastSweep: computed(
      () => diskLogEntries.value.find(({ dryRun, trigger }) => !dryRun && trigger.kind !== 'manual') ?? null,
    ),
    refreshDiskSummary,
  }
}
