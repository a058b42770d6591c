import type { DiskCleanupLogEntry, DiskStatus } from '@shared/contract/disk-space.ts'

export interface DiskInboxNews {
  diskStatus?: DiskStatus | null
  diskStillFull?: DiskStatus | null
  diskPressureOccurrence?: string
  diskLogEntries?: readonly DiskCleanupLogEntry[]
  /** Until then what isn't among the entries isn't gone. */
  diskLogLoaded?: boolean
}
