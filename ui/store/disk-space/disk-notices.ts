import type { DiskCleanupLogEntry, DiskStatus, DiskTier } from '@shared/contract/disk-space.ts'
import { onScopeDispose, type Ref, shallowReadonly, shallowRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { buildDiskInboxItems, DISK_LOW_KEY, type DiskInboxItem } from '@/model/inbox/disk-items.ts'
import type { NotificationDispatcher } from '../inbox/notification-dispatcher.ts'

/**
 * The next warning comes only after the free space has exceeded the threshold by this share of the disk. Otherwise small changes
 * would repeat the warning.
 */
const MARGIN = 0.02
const LARGE_SWEEP = 1024 ** 3
const SWEEP_SHOWN_MS = 8000
type Pressure = Exclude<DiskTier, 'ok'>

export interface DiskSpaceNotices {
  diskPressureNotice: Readonly<Ref<Pressure | null>>
  /** Identifies one period of low disk space, so that the inbox can tell a new warning from a seen one. */
  diskPressureOccurrence: Readonly<Ref<string | undefined>>
  diskSweepNotice: Readonly<Ref<DiskCleanupLogEntry | null>>
  dismissDiskPressure: () => void
  dismissDiskSweep: () => void
}

/** Notifies the person when the disk runs low, once for each time, and after automatic cleanups. */
export function createDiskSpaceNotices(
  state: AppState,
  { sendNotification }: Pick<NotificationDispatcher, 'sendNotification'>,
  source: {
    isLive: () => boolean
    status: () => DiskStatus | null
    logEntry: () => DiskCleanupLogEntry | null
  },
): DiskSpaceNotices {
  const pressure = shallowRef<Pressure | null>(null)
  const occurrence = shallowRef<string>()
  const sweep = shallowRef<DiskCleanupLogEntry | null>(null)
  const armed = { soft: true, hard: true }
  const handled = new Set<string>()
  let lastNumber = 0
  let isFirst = true
  let timer: ReturnType<typeof setTimeout> | undefined

  function notify({
    key: inboxKey,
    kind: inboxKind,
    occurrence: seen,
    subtitle,
    title,
  }: DiskInboxItem): void {
    const options = { target: { inboxKey, occurrence: seen }, inboxKind }
    void sendNotification(title, subtitle, options).catch(() => {})
  }
  function dismissDiskSweep(): void {
    clearTimeout(timer)
    sweep.value = null
  }
  function reset(): void {
    Object.assign(armed, { soft: true, hard: true })
    pressure.value = null
    occurrence.value = undefined
    dismissDiskSweep()
    isFirst = true
    handled.clear()
  }
  /**
   * Numbers the periods of low disk space. After a reload, continues with the number stored in the inbox, so that a seen warning
   * isn't shown as new.
   */
  function chooseNumber({ checkedAtMs, mountPoint, tier }: DiskStatus): number {
    const start = `${mountPoint}:${tier}:`
    const seen = isFirst ? state.inbox?.firstSeen[DISK_LOW_KEY]?.occurrence : null
    isFirst = false
    const number = seen?.startsWith(start) ? Number(seen.slice(start.length)) : 0
    return number > 0 ? number : Math.max(lastNumber + 1, checkedAtMs)
  }
  function follow(status: DiskStatus): void {
    const { freeBytes, hardBytes, softBytes, tier, totalBytes } = status
    const margin = totalBytes * MARGIN
    if (freeBytes >= softBytes + margin) armed.soft = true
    if (freeBytes >= hardBytes + margin) armed.hard = true
    if (tier === 'ok' || (pressure.value === 'hard' && tier !== 'hard')) pressure.value = null
    if (tier === 'ok' || !armed[tier]) return
    armed.soft = false
    if (tier === 'hard') armed.hard = false
    lastNumber = chooseNumber(status)
    occurrence.value = String(lastNumber)
    pressure.value = tier
    const { diskSpaceNotifyCritical, diskSpaceNotifyLow } = state.settings
    if (tier === 'hard' ? diskSpaceNotifyCritical : diskSpaceNotifyLow)
      buildDiskInboxItems({ diskStatus: status, diskPressureOccurrence: occurrence.value }).forEach(notify)
  }
  function followLog(entry: DiskCleanupLogEntry): void {
    if (entry.dryRun || handled.has(entry.id)) return
    handled.add(entry.id)
    for (const item of buildDiskInboxItems({ diskLogEntries: [entry] }))
      if (item.kind === 'diskSpaceFailure' || state.settings.diskSpaceNotifySweepResults) notify(item)
    if (entry.trigger.kind === 'manual' || entry.freedBytes < LARGE_SWEEP) return
    dismissDiskSweep()
    sweep.value = entry
    timer = setTimeout(dismissDiskSweep, SWEEP_SHOWN_MS)
  }

  const options = { immediate: true, flush: 'sync' } as const
  watch(source.isLive, live => live || reset(), options)
  watch([source.isLive, source.status], ([live, status]) => live && status && follow(status), options)
  watch([source.isLive, source.logEntry], ([live, entry]) => live && entry && followLog(entry), options)
  onScopeDispose(dismissDiskSweep)

  return {
    diskPressureNotice: shallowReadonly(pressure),
    diskPressureOccurrence: shallowReadonly(occurrence),
    diskSweepNotice: shallowReadonly(sweep),
    dismissDiskPressure: () => (pressure.value = null),
    dismissDiskSweep,
  }
}
