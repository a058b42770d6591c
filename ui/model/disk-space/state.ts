import type { DiskInboxNews } from './inbox-news.ts'

/** The room on the person's disk. */
export interface DiskSpaceAreaState {
  diskSpaceOpen: boolean
  /** What the inbox tells of it; null while the person doesn't have their disk watched. */
  diskInboxNews: DiskInboxNews | null
}

export function defaultDiskSpaceAreaState(): DiskSpaceAreaState {
  return { diskSpaceOpen: false, diskInboxNews: null }
}
