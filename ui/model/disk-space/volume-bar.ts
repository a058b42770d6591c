/*
 * Turns a disk report into totals, and these together with the disk status into the segments and
 * the text of a usage bar. The totals come from the report and the disk's size and free space from
 * the status, so the two may disagree; the segments are therefore cut to what the disk has in use.
 * The label, color and rail button depend on the status tier alone or with a setting.
 */
import type { DiskKeepList, DiskReport, DiskStatus } from '@shared/contract/disk-space.ts'
import { type DiskInUse, worktreeReclaimableBytes } from '@shared/disk-space/items.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { formatDiskBytes } from '@/model/app/texts/format-bytes.ts'
import { isIdleDiskItem } from './idle-selection.ts'

/** Bytes in managed worktrees. `managed` is the sum of the other three. */
export interface DiskUsageTotals {
  managed: number
  reclaimable: number
  inUse: number
  kept: number
}
export interface DiskUsageSegment {
  label: string
  bytes: number
  color: string
}

export function diskUsageTotals(
  report: DiskReport | null,
  inUse: DiskInUse,
  keep: DiskKeepList,
): DiskUsageTotals {
  const totals: DiskUsageTotals = { managed: 0, reclaimable: 0, inUse: 0, kept: 0 }
  for (const worktree of report?.worktrees ?? []) {
    const { items, worktreeBytes = 0 } = worktree
    // The measured size may be absent or smaller than what its items add up to. Taking the larger
    // value keeps the parts below from exceeding the whole.
    const size = Math.max(worktreeBytes, worktreeReclaimableBytes(items))
    const free = worktreeReclaimableBytes(items.filter(item => isIdleDiskItem(item, worktree, inUse, keep)))
    const reclaimable = Math.min(size, free)
    const held = worktreeReclaimableBytes(items.filter(({ id }) => inUse.has(id)))
    // Reclaimable bytes take precedence, and bytes in use get at most the remainder, so `kept`
    // can't be negative. With a size of 100, 40 free and 80 held, the result is 40 reclaimable, 60
    // in use and 0 kept.
    const used = Math.min(size - reclaimable, held)
    totals.managed += size
    totals.reclaimable += reclaimable
    totals.inUse += used
    totals.kept += size - used - reclaimable
  }
  return totals
}

export function diskUsageBarSegments(
  { freeBytes, totalBytes }: DiskStatus,
  { inUse, kept, reclaimable }: DiskUsageTotals,
): DiskUsageSegment[] {
  // Each `take` lowers `left`, so the order of the segments is also their priority, and "Other"
  // must come after the calls. With 30 bytes used, 20 reclaimable, 15 in use and 5 kept, the
  // segments get 20, 10, 0 and 0.
  let left = Math.max(0, totalBytes - freeBytes)
  const take = (bytes: number) => {
    const taken = Math.min(bytes, left)
    left -= taken
    return taken
  }
  return [
    { label: 'Reclaimable', bytes: take(reclaimable), color: 'var(--ui-primary)' },
    {
      label: 'In use',
      bytes: take(inUse),
      color: 'color-mix(in oklab, var(--ui-primary) 40%, transparent)',
    },
    { label: 'Orvo kept', bytes: take(kept), color: 'var(--ui-border-accented)' },
    { label: 'Other', bytes: left, color: 'var(--ui-text-dimmed)' },
    { label: 'Free', bytes: Math.min(freeBytes, totalBytes), color: 'var(--ui-bg)' },
  ]
}
export function describeDiskUsageBar(status: DiskStatus, totals: DiskUsageTotals): string {
  const { hardBytes, mayShareExtents, softBytes, totalBytes } = status
  const parts = diskUsageBarSegments(status, totals).map(
    ({ bytes, label }) => `${label} ${formatDiskBytes(bytes)}`,
  )
  // Index 4 is the "Free" segment, so this depends on the order in `diskUsageBarSegments`.
  parts[4] += ` of ${formatDiskBytes(totalBytes)}`
  parts.push(`Soft threshold ${formatDiskBytes(softBytes)} free`)
  parts.push(`Hard threshold ${formatDiskBytes(hardBytes)} free`)
  return parts.join(', ') + (mayShareExtents ? ' (estimate)' : '')
}

export function diskTierLabel(status: DiskStatus | null): string {
  if (!status) return ''
  if (status.tier === 'hard') return 'Almost full'
  return status.tier === 'soft' ? 'Low' : 'OK'
}
export function diskTierColor(status: DiskStatus | null): 'error' | 'warning' | 'neutral' {
  if (status?.tier === 'hard') return 'error'
  return status?.tier === 'soft' ? 'warning' : 'neutral'
}
/**
 * Without a status the button stays hidden, even if the setting is "always".
 */
export const showDiskRailButton = (
  status: DiskStatus | null,
  setting: AppSettings['diskSpaceRailButton'],
): boolean => !!status && (setting === 'always' || status.tier !== 'ok')
