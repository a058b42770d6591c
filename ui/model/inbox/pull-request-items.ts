/*
 * Turns the signals of a project's pull requests into inbox items. The entry table selects the
 * pull requests for each kind and supplies suffix and occurrence; the kind's facts add bucket and
 * caption. The result follows the order of that table, not the time.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestSignals } from '@shared/pull-requests/records.ts'
import { pullRequestKey } from '../app/keys.ts'
import type { UndatedInboxItem } from './inbox-item.ts'
import { INBOX_KINDS, type InboxItemKind } from './item-kinds.ts'
import { PULL_REQUEST_ENTRIES } from './pull-request-entries.ts'

export function buildPullRequestItems(signals: PullRequestSignals): UndatedInboxItem[] {
  const { projectId } = signals
  return Object.entries(PULL_REQUEST_ENTRIES).flatMap(([name, entriesOf]) => {
    const kind = name as InboxItemKind
    const { bucket, caption } = INBOX_KINDS[kind]
    return entriesOf(signals).map(({ atMs, entry, occurrence, suffix }) => {
      const pullId = pullRequestId({ ...signals, number: entry.number })
      // The suffix separates items of the same pull request, such as `review` and `checks`.
      // Entries without a time get no `atMs` property at all.
      return {
        key: `pr:${pullRequestKey(projectId, pullId)}:${suffix}`,
        occurrence,
        kind,
        bucket,
        projectId,
        title: entry.title,
        subtitle: caption,
        source: { kind: 'pullRequest', projectId, pullId, htmlUrl: entry.htmlUrl } as const,
        ...(atMs !== undefined && { atMs }),
      }
    })
  })
}
