import type { DiskCleanupLogEntry, DiskStatus } from '@shared/contract/disk-space.ts'

export interface DiskInboxNews {
  diskStatus?: DiskStatus | null
  diskStillFull?: DiskStatus | null
  diskPressureOccurrence?: string
  diskLogEntries?: readonly DiskCleanupLogEntry[]
  /** While false, an entry that is missing may just not be loaded yet. */
  diskLogLoaded?: boolean
}
