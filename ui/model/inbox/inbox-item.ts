import type { InboxBucket, InboxItemKind } from './item-kinds.ts'

/** Where an item comes from, so that it can be shown and opened. */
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
  | { kind: 'pullRequest'; projectId: string; number: number; htmlUrl: string }
  /** A script, a dashboard, or the place of a terminal. */
  | { kind: 'script'; leafId: string }

export interface InboxItem {
  /** What wants the person: a thread, a signal of a pull request, a script. It begins with the name of its source. */
  key: string
  /** Another text when the same thing wants the person anew. */
  occurrence: string
  kind: InboxItemKind
  bucket: InboxBucket
  projectId: string | null
  title: string
  subtitle: string
  source: InboxItemSource
  atMs: number
  /** Of an extension's item: whether it tells of itself as well. */
  notificationMode?: 'notify' | 'inbox'
}
/** As its source tells it, which may not know since when it waits. */
export type UndatedInboxItem = Omit<InboxItem, 'atMs'> & { atMs?: number }

/** What needs the person first, then the newest first. */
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
