import type { DiskInboxNews } from './inbox-news.ts'

export interface DiskSpaceAreaState {
  diskSpaceOpen: boolean
  /** Null while disk monitoring is off. */
  diskInboxNews: DiskInboxNews | null
}

export function defaultDiskSpaceAreaState(): DiskSpaceAreaState {
  return { diskSpaceOpen: false, diskInboxNews: null }
}
