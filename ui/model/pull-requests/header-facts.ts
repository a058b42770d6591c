/*
 * Turns a pull request's details into the display strings of its header: the counts, the opening
 * time and the parts of a sentence about who did what. The state decides which parts are filled:
 * closed without a merge, merged, or still open. Times are relative to `now`, which a caller can
 * pass in for a repeatable result.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import { formatCount, headBranchLabel, relativeTimeOrNull } from './formatters.ts'

/** Parts of the line "{actor} {verb} into {base} from {head} {when}", and the size of the pull request. */
export interface PullRequestMetaFacts {
  commits: string
  additions: string
  deletions: string
  opened: string | null
  verb: 'closed' | 'merged' | 'wants to merge'
  actor: string | null
  when: string | null
  /** Absent for a closed pull request. */
  baseRef?: string
  headRef?: string
}

export function pullRequestMetaFacts(pullRequest: PullRequestDetail, now = Date.now()): PullRequestMetaFacts {
  const { additions, baseRef, closedAt, commits, createdAt, deletions, mergedAt, mergedBy, summary } =
    pullRequest
  const counts = {
    commits: pluralizeCount(commits, 'commit'),
    additions: `+${formatCount(additions)}`,
    deletions: `−${formatCount(deletions)}`,
    opened: relativeTimeOrNull(createdAt, now),
  }
  // A merged pull request can have the state `closed` too. Without the test of `merged`, it would
  // get the verb "closed" and lose its actor and branches.
  if (summary.state === 'closed' && !summary.merged)
    return { ...counts, verb: 'closed', actor: null, when: relativeTimeOrNull(closedAt, now) }
  const branches = { baseRef, headRef: headBranchLabel(pullRequest) }
  return summary.merged
    ? { ...counts, ...branches, verb: 'merged', actor: mergedBy, when: relativeTimeOrNull(mergedAt, now) }
    : { ...counts, ...branches, verb: 'wants to merge', actor: summary.authorLogin, when: null }
}
