import type { UndatedInboxItem } from './inbox-item.ts'
import { INBOX_KINDS, type InboxItemKind } from './item-kinds.ts'
import { PULL_REQUEST_ENTRIES, type PullRequestSignals } from './pull-request-entries.ts'

export function buildPullRequestItems(projectId: string, signals: PullRequestSignals): UndatedInboxItem[] {
  return Object.entries(PULL_REQUEST_ENTRIES).flatMap(([name, entriesOf]) => {
    const kind = name as InboxItemKind
    const { bucket, caption } = INBOX_KINDS[kind]
    return entriesOf(signals).map(({ atMs, entry, occurrence, suffix }) => ({
      key: `pr:${projectId}#${entry.number}:${suffix}`,
      occurrence,
      kind,
      bucket,
      projectId,
      title: entry.title,
      subtitle: caption,
      source: { kind: 'pullRequest', projectId, number: entry.number, htmlUrl: entry.htmlUrl } as const,
      ...(atMs !== undefined && { atMs }),
    }))
  })
}
