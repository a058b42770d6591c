/*
 * Records the newest update time seen per pull request in the explorer state, and keeps at most
 * 500 of these times. Marking a single one takes its time from the loaded summary and does nothing
 * without it.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import { findPullRequestSummary, unwrapPullRequestSummary } from '@/model/pull-requests/summaries.ts'
import type { PullRequestReadOperations } from './pull-request-operations.ts'

const MOST_TIMES = 500

const compareText = (a: string, b: string) => Number(a > b) - Number(a < b)

/** Stores up to which change the user has seen each pull request. */
export function createLastViewed(
  state: AppState,
): Pick<PullRequestReadOperations, 'markPullRequestViewed' | 'markPullRequestsViewed'> {
  const markPullRequestsViewed: PullRequestReadOperations['markPullRequestsViewed'] = items => {
    const viewed = (state.explorer.pullRequestLastViewedAt ??= {})
    for (const { projectId, pullId, updatedAt } of items) {
      const key = pullRequestKey(projectId, pullId)
      // A time only moves forward, so an outdated summary can't make a seen change look new.
      if (updatedAt > (viewed[key] ?? '')) viewed[key] = updatedAt
    }
    const times = Object.entries(viewed)
    if (times.length <= MOST_TIMES) return
    // Oldest first, with the key deciding between equal times. Of 502 entries, the slice below
    // yields the first 2 for deletion.
    times.sort(([keyA, a], [keyB, b]) => compareText(a, b) || compareText(keyA, keyB))
    for (const [key] of times.slice(0, -MOST_TIMES)) delete viewed[key]
  }
  return {
    markPullRequestsViewed,
    markPullRequestViewed(projectId, pullId) {
      const updatedAt = unwrapPullRequestSummary(findPullRequestSummary(state, projectId, pullId))?.updatedAt
      if (updatedAt) markPullRequestsViewed([{ projectId, pullId, updatedAt }])
    },
  }
}
