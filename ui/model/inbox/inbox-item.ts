import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { InboxBucket, InboxItemKind } from './item-kinds.ts'

export type InboxItemSource =
  | { kind: 'ai'; sessionKey: string; threadId: string }
  | {
      kind: 'extension'
      installationId: string
      extensionId: string
      paneId: string
      projectId: string | null
    }
  | { kind: 'usage'; providerId: string; windowId: string }
  | { kind: 'diskSpace'; logEntryId?: string }
  | { kind: 'pullRequest'; projectId: string; pullId: PullRequestId; htmlUrl: string }
  /** `leafId` is the id of a script, dashboard or terminal location. */
  | { kind: 'script'; leafId: string }
  | { kind: 'automation'; automationId: string; executionId: string }

export interface InboxItem {
  /** Identifies the subject that needs attention, such as a thread or script. Begins with the name of its source. */
  key: string
  /** Changes when the same subject needs attention again. */
  occurrence: string
  kind: InboxItemKind
  bucket: InboxBucket
  projectId: string | null
  title: string
  subtitle: string
  source: InboxItemSource
  atMs: number
  /** For items of extensions: whether a notification is shown as well. */
  notificationMode?: 'notify' | 'inbox'
}
/** An item as its source creates it. Some sources don't know the time. */
export type UndatedInboxItem = Omit<InboxItem, 'atMs'> & { atMs?: number }

/** Sorts inbox items: those that need the person come first, then the latest. */
export function compareInboxItems(a: InboxItem, b: InboxItem): number {
  const rank = (item: InboxItem) => (item.bucket === 'needsYou' ? 0 : 1)
  return rank(a) - rank(b) || compareInboxAges(a, b)
}
export function compareInboxAges(a: InboxItem, b: InboxItem): number {
  return b.atMs - a.atMs || a.key.localeCompare(b.key, undefined, { numeric: true })
}
export function sortInboxItems(items: readonly InboxItem[]): InboxItem[] {
  return items.toSorted(compareInboxItems)
}
