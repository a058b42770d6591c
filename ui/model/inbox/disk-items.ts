/*
 * Turns disk news into inbox items: at most one item for low space, placed first, then those of
 * the cleanup log entries in the order given. An entry yields up to two items, because its trigger
 * and its failures are judged separately. Missing log entries count as an empty list.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { DiskCleanupLogEntry } from '@shared/contract/disk-space.ts'
import { formatDiskBytes } from '@/model/app/texts/format-bytes.ts'
import type { DiskInboxNews } from '@/model/disk-space/inbox-news.ts'
import type { InboxBucket, InboxItemKind } from './item-kinds.ts'

export interface DiskInboxItem {
  key: string
  occurrence: string
  kind: Extract<InboxItemKind, `diskSpace${string}`>
  bucket: InboxBucket
  projectId: null
  title: string
  subtitle: string
  source: { kind: 'diskSpace'; logEntryId?: string }
  atMs: number | null
}

export const DISK_LOW_KEY = 'disk:low'

function buildLowItem({
  diskPressureOccurrence,
  diskStatus,
  diskStillFull,
}: DiskInboxNews): DiskInboxItem | null {
  // `diskStillFull` counts only while `diskStatus` is null or undefined; a present status with
  // tier `ok` gives no item.
  const status = diskStatus ?? diskStillFull
  if (!status || status.tier === 'ok') return null
  const { freeBytes, mountPoint, tier } = status
  const isHard = tier === 'hard'
  // The key is fixed while the occurrence includes mount point and tier, so a change of tier is a
  // new occurrence under the same key.
  return {
    key: DISK_LOW_KEY,
    occurrence: [mountPoint, tier, diskPressureOccurrence].filter(part => part !== undefined).join(':'),
    kind: 'diskSpaceLow',
    bucket: 'needsYou',
    projectId: null,
    title: isHard ? 'Disk almost full' : 'Disk space low',
    subtitle: `${formatDiskBytes(freeBytes)} free on ${mountPoint}${isHard ? ' · New worktrees paused' : ''}`,
    source: { kind: 'diskSpace' },
    atMs: null,
  }
}
function buildLogItems(entry: DiskCleanupLogEntry): DiskInboxItem[] {
  const { dryRun, failed, finishedAtMs: atMs, freedBytes, id, outcomes, removed, scope, skipped } = entry
  // A dry run gives no items, not even for failures.
  if (dryRun) return []
  const common = {
    occurrence: id,
    projectId: null,
    source: { kind: 'diskSpace', logEntryId: id } as const,
    atMs,
  }
  const items: DiskInboxItem[] = []
  // A manual run gets no sweep item, but its failures are still reported below.
  if (entry.trigger.kind !== 'manual')
    items.push({
      ...common,
      key: `disk:sweep:${id}`,
      kind: 'diskSpaceSweep',
      bucket: 'update',
      title: `Sweep freed ${formatDiskBytes(freedBytes)}`,
      subtitle: `${removed} items · ${skipped} skipped`,
    })
  if (failed > 0) {
    const first = outcomes.find(({ result }) => result.kind === 'failed')
    // The test inside `find` doesn't narrow the type of `first`, so the kind is checked again to
    // reach `message`. If no failed outcome is listed, the subtitle falls back to `scope`.
    const message = first?.result.kind === 'failed' ? first.result.message : ''
    items.push({
      ...common,
      key: `disk:failure:${id}`,
      kind: 'diskSpaceFailure',
      bucket: 'needsYou',
      title: `Cleanup failed for ${pluralizeCount(failed, 'item')}`,
      subtitle: first ? `${first.path} · ${message}` : scope,
    })
  }
  return items
}

export function buildDiskInboxItems(news: DiskInboxNews): DiskInboxItem[] {
  const low = buildLowItem(news)
  return [...(low ? [low] : []), ...(news.diskLogEntries ?? []).flatMap(buildLogItems)]
}
