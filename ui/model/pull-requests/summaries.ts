import { PULL_REQUEST_FILTERS } from '@shared/pull-requests/filters.ts'
import {
  type PullRequestId,
  pullRequestId,
  readPullRequestId,
} from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestDetail, PullRequestList, PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { AppState } from '../app/app-state.ts'
import { numberedPullRequestKey, projectScopedKey, pullRequestKey } from '../app/keys.ts'

type Known = PullRequestDetail | PullRequestSummary

export function unwrapPullRequestSummary(known: Known | null | undefined): PullRequestSummary | null {
  if (!known) return null
  return 'summary' in known ? known.summary : known
}

export const isPullRequestOpen = ({ merged, state }: Pick<PullRequestSummary, 'merged' | 'state'>): boolean =>
  state === 'open' && !merged

/** Finds a pull request in a list, which may be that of another repository by now, with a pull request of the same number. */
export function findInList(
  list: PullRequestList | undefined,
  pullId: PullRequestId,
): PullRequestSummary | undefined {
  const { number } = readPullRequestId(pullId)
  return list && pullRequestId({ ...list, number }) === pullId
    ? list.pullRequests.find(one => one.number === number)
    : undefined
}

/** The cached details of a pull request, or else its summary from a list. */
export function findPullRequestSummary(
  state: Pick<AppState, 'pullRequests'>,
  projectId: string,
  pullId: PullRequestId,
): Known | null {
  const { detailsByKey, listsByKey } = state.pullRequests
  const detail = detailsByKey[pullRequestKey(projectId, pullId)]
  if (detail) return detail
  for (const filter of PULL_REQUEST_FILTERS) {
    const found = findInList(listsByKey[projectScopedKey(projectId, filter)], pullId)
    if (found) return found
  }
  return null
}

/** The most recent cached summary. Lists are refreshed more often than the details of an open pane. */
export function findNewestPullRequestSummary(
  state: Pick<AppState, 'pullRequests'>,
  projectId: string,
  pullId: PullRequestId,
): PullRequestSummary | null {
  const { detailsByKey, listsByKey } = state.pullRequests
  const listed = PULL_REQUEST_FILTERS.flatMap(
    filter => findInList(listsByKey[projectScopedKey(projectId, filter)], pullId) ?? [],
  )
  const detail = detailsByKey[pullRequestKey(projectId, pullId)]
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

/** When the person last opened a pull request. */
export function pullRequestViewedAt(
  { explorer }: Pick<AppState, 'explorer'>,
  key: string,
): string | undefined {
  const viewedAt = explorer.pullRequestLastViewedAt ?? {}
  return viewedAt[key] ?? viewedAt[numberedPullRequestKey(key)]
}
/** Whether the pull request changed since the person last opened it; false if they never did. */
export function isPullRequestUpdatedSinceViewed(
  state: Pick<AppState, 'explorer'>,
  key: string,
  known: Known,
): boolean {
  const viewedAt = pullRequestViewedAt(state, key)
  const updatedAt = unwrapPullRequestSummary(known)?.updatedAt
  return !!viewedAt && !!updatedAt && updatedAt > viewedAt
}
