import { PULL_REQUEST_FILTERS } from '@shared/pull-requests/filters.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { AppState } from '../app/app-state.ts'
import { projectScopedKey, pullRequestKeyBase } from '../app/keys.ts'
import { isPullRequestOpen } from './summaries.ts'

type Known = Pick<AppState, 'pullRequests'>

/**
 * An open pull request in data fetched after `since`. Those from a fork's branch of the same name don't count, unless the person
 * has opened them: the branch may have been pushed to their own fork.
 */
function findOpenFrom(
  { pullRequests: { detailsByKey, listsByKey } }: Known,
  projectId: string,
  branch: string,
  since: number,
): PullRequestSummary | undefined {
  const isOf = (one: PullRequestSummary, isYours = false) =>
    one.headRef === branch &&
    one.baseRef !== branch &&
    isPullRequestOpen(one) &&
    (isYours || !one.isCrossRepository)
  for (const filter of PULL_REQUEST_FILTERS) {
    const list = listsByKey[projectScopedKey(projectId, filter)]
    const isNew = list && list.fetchedAtMs > since
    const found = isNew && list.pullRequests.find(one => isOf(one, filter === 'yours'))
    if (found) return found
  }
  return Object.entries(detailsByKey).find(
    ([key, detail]) =>
      detail.fetchedAtMs > since && pullRequestKeyBase(key) === projectId && isOf(detail.summary),
  )?.[1].summary
}

/** The cached pull request of a branch. A closed one is returned only if none is open. */
export function pullRequestOfBranch(
  state: Known,
  projectId: string,
  branch: string | null,
): PullRequestSummary | null {
  if (!branch) return null
  const status = state.pullRequests.branchStatusesByKey[projectScopedKey(projectId, branch)]
  const asked = status?.pullRequest ?? null
  if (asked && isPullRequestOpen(asked)) return asked
  return findOpenFrom(state, projectId, branch, status?.fetchedAtMs ?? 0) ?? asked
}
export function openPullRequestOfBranch(
  ...of: Parameters<typeof pullRequestOfBranch>
): PullRequestSummary | null {
  const known = pullRequestOfBranch(...of)
  return known && isPullRequestOpen(known) ? known : null
}

/** Number of the pull request that a worktree was made for, or else of its branch's pull request. */
export function pullRequestOfWorktree(
  state: Known,
  projectId: string,
  { branch, pullRequest }: { branch: string | null; pullRequest?: number | null },
): number | null {
  return pullRequest ?? pullRequestOfBranch(state, projectId, branch)?.number ?? null
}
