/*
 * Turns the state of the disk space store into the totals and short texts of a summary. The sweep
 * texts depend on the shared clock as well, so they are renewed as time passes, even if no sweep
 * happens. The store itself is handed on for whatever else the caller needs.
 */
import { computed, type ComputedRef, type Ref } from 'vue'
import { useSharedNow } from '@/components/Common/Time/useSharedNow.ts'
import { formatDiskBytes } from '@/model/app/texts/format-bytes.ts'
import { formatIdleSince } from '@/model/disk-space/formats.ts'
import { type DiskUsageTotals, diskUsageTotals } from '@/model/disk-space/volume-bar.ts'
import { type DiskSpaceOperations, useDiskSpace } from '@/store/disk-space/disk-space-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const TIERS = { ok: 'Scheduled', soft: 'Soft tier', hard: 'Hard tier' }

export interface DiskSpaceSummary {
  runner: DiskSpaceOperations
  now: Readonly<Ref<number>>
  totals: ComputedRef<DiskUsageTotals>
  lastSweep: ComputedRef<string>
  nextSweep: ComputedRef<string>
  openSettings: () => void
}

export function useDiskSpaceSummary(): DiskSpaceSummary {
  const runner = useDiskSpace()
  const { openSettingsAt, state } = useVelmora()
  const now = useSharedNow()
  return {
    runner,
    now,
    totals: computed(() =>
      diskUsageTotals(runner.diskReport.value, runner.diskInUse.value, runner.diskKeep.value),
    ),
    lastSweep: computed(() => {
      // Without a sweep there is neither a time nor a freed size to format, so a fixed text stands
      // in.
      const sweep = runner.diskLastSweep.value
      if (!sweep) return 'No recent sweep'
      return `${formatIdleSince(sweep.finishedAtMs, now.value)} · freed ${formatDiskBytes(sweep.freedBytes)}`
    }),
    nextSweep: computed(() => {
      if (!state.settings.diskSpaceSweeper) return 'Off'
      const next = runner.diskNextSweep.value
      if (!next || next.atMs === null) return 'Not scheduled'
      // Rounded to the nearest minute: 90 seconds become 2 min, 20 seconds become 0 min. A sweep
      // that is overdue also shows 0 instead of a negative number.
      const minutes = Math.max(0, Math.round((next.atMs - now.value) / 60_000))
      return `${TIERS[next.tier]} · in ${minutes} min`
    }),
    openSettings: () => void openSettingsAt('disk-space.clean-on-finish'),
  }
}
