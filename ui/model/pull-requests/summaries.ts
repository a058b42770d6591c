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

/** The cached details of a pull request, or else its summary from a list. */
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

/** The most recent cached summary. Lists are refreshed more often than the details of an open pane. */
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

/** Fields that only some responses of a forge contain. */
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

/** The newer summary, completed with optional fields of the older one. */
export function mergePullRequestSummary(
  older: PullRequestSummary,
  newer: PullRequestSummary,
): PullRequestSummary {
  const kept = OPTIONAL.filter(field => newer[field] == null && older[field] != null)
  return { ...newer, ...Object.fromEntries(kept.map(field => [field, older[field]])) }
}

/** Whether the pull request changed since the person last opened it; false if they never did. */
export function isPullRequestUpdatedSinceViewed(
  state: Pick<AppState, 'explorer'>,
  key: string,
  known: Known,
): boolean {
  const viewedAt = state.explorer.pullRequestLastViewedAt?.[key]
  const updatedAt = unwrapPullRequestSummary(known)?.updatedAt
  return !!viewedAt && !!updatedAt && updatedAt > viewedAt
}
