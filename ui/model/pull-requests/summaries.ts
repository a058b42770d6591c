import { PULL_REQUEST_FILTERS } from '@shared/pull-requests/filters.ts'
import type { PullRequestDetail, PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { AppState } from '../app/app-state.ts'
import { projectScopedKey, pullRequestKey } from '../app/keys.ts'

type Known = PullRequestDetail | PullRequestSummary

export function unwrapPullRequestSummary(known: Known | null | undefined): PullRequestSummary | null {
  if (!known) return null
  return 'summary' in known ? known.summary : known
}

export const isPullRequestOpen = ({ merged, state }: Pick<PullRequestSummary, 'merged' | 'state'>): boolean =>
  state === 'open' && !merged

/** What is known of a pull request without asking: all of it, or its line in a list. */
export function findPullRequestSummary(
  state: Pick<AppState, 'pullRequests'>,
  projectId: string,
  number: number,
): Known | null {
  const { detailsByKey, listsByKey } = state.pullRequests
  const detail = detailsByKey[pullRequestKey(projectId, number)]
  if (detail) return detail
  for (const filter of PULL_REQUEST_FILTERS) {
    const list = listsByKey[projectScopedKey(projectId, filter)]
    const found = list?.pullRequests.find(pullRequest => pullRequest.number === number)
    if (found) return found
  }
  return null
}

/** What was told of it last: the lists are read more often than the pull request that a pane holds. */
export function findNewestPullRequestSummary(
  state: Pick<AppState, 'pullRequests'>,
  projectId: string,
  number: number,
): PullRequestSummary | null {
  const { detailsByKey, listsByKey } = state.pullRequests
  const listed = PULL_REQUEST_FILTERS.flatMap(
    filter =>
      listsByKey[projectScopedKey(projectId, filter)]?.pullRequests.find(one => one.number === number) ?? [],
  )
  const detail = detailsByKey[pullRequestKey(projectId, number)]
  const known = [...(detail ? [detail.summary] : []), ...listed]
  return known.reduce<PullRequestSummary | null>(
    (newest, one) => (newest && newest.updatedAt >= one.updatedAt ? newest : one),
    null,
  )
}

/** What only some of a forge's answers tell. */
const OPTIONAL = [
  'checks',
  'reviewDecision',
  'headRef',
  'baseRef',
  'additions',
  'deletions',
  'changedFiles',
  'commentsCount',
  'unresolvedThreads',
  'mergeable',
] as const satisfies readonly (keyof PullRequestSummary)[]

/** The newer one, with what only the older one knows. */
export function mergePullRequestSummary(
  older: PullRequestSummary,
  newer: PullRequestSummary,
): PullRequestSummary {
  const kept = OPTIONAL.filter(field => newer[field] == null && older[field] != null)
  return { ...newer, ...Object.fromEntries(kept.map(field => [field, older[field]])) }
}

/** Something happened since the person last opened it; false when they never did. */
export function isPullRequestUpdatedSinceViewed(
  state: Pick<AppState, 'explorer'>,
  key: string,
  known: Known,
): boolean {
  const viewedAt = state.explorer.pullRequestLastViewedAt?.[key]
  const updatedAt = unwrapPullRequestSummary(known)?.updatedAt
  return !!viewedAt && !!updatedAt && updatedAt > viewedAt
}
