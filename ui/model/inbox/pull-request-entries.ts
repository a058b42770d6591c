import type { InboxItemKind } from './item-kinds.ts'

export interface SignalledPullRequest {
  number: number
  title: string
  htmlUrl: string
}
export type ReviewEventKind = 'approved' | 'changesRequested' | 'merged'
/** The events of a project's pull requests that may concern the person. */
export interface PullRequestSignals {
  reviewRequested: readonly SignalledPullRequest[]
  checksFailing: readonly SignalledPullRequest[]
  recentReviewEvents?: readonly {
    id: string
    kind: ReviewEventKind
    entry: SignalledPullRequest
    atMs: number
  }[]
}
export interface PullRequestInboxEntry {
  entry: SignalledPullRequest
  suffix: string
  occurrence: string
  atMs?: number
}

function pullRequestNumberEntries(
  list: readonly SignalledPullRequest[],
  suffix: string,
): PullRequestInboxEntry[] {
  return list.map(entry => ({ entry, suffix, occurrence: String(entry.number) }))
}
function pullRequestEventEntries(news: PullRequestSignals, wanted: ReviewEventKind): PullRequestInboxEntry[] {
  return (news.recentReviewEvents ?? [])
    .filter(({ kind }) => kind === wanted)
    .map(({ id, entry, atMs }) => ({ entry, suffix: `event:${id}`, occurrence: id, atMs }))
}

/** Creates the entries for each kind of pull request item, in display order. */
export const PULL_REQUEST_ENTRIES = {
  prReviewRequested: news => pullRequestNumberEntries(news.reviewRequested, 'review'),
  prChecksFailing: news => pullRequestNumberEntries(news.checksFailing, 'checks'),
  prApproved: news => pullRequestEventEntries(news, 'approved'),
  prChangesRequested: news => pullRequestEventEntries(news, 'changesRequested'),
  prMerged: news => pullRequestEventEntries(news, 'merged'),
} satisfies Partial<Record<InboxItemKind, (news: PullRequestSignals) => PullRequestInboxEntry[]>>

/** Matches the pull request's key at the start of an item's key, after "pr:". */
export const PR_INBOX_KEY_PATTERN = /^(.*#\d+):/
