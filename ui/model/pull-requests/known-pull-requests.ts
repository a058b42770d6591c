/*
 * Gathers the pull requests of several projects from two caches, the lists per filter and the
 * details, into one sorted array. Within a project each id appears once and the copy found first
 * wins: lists are read before details, in the order of `PULL_REQUEST_FILTERS`. A project without a
 * known forge repository adds nothing.
 */
import { type PullRequestId, pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { PULL_REQUEST_FILTERS } from '@shared/pull-requests/filters.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { AppState } from '../app/app-state.ts'
import { projectScopedKey, pullRequestKeyBase } from '../app/keys.ts'

export interface KnownPullRequest {
  project: Project
  pullId: PullRequestId
  repoFullName: string
  pullRequest: PullRequestSummary
}

/** All cached pull requests of the projects, the last updated first. */
export function collectProjectPullRequests(
  { pullRequests }: Pick<AppState, 'pullRequests'>,
  projects: readonly Project[],
): KnownPullRequest[] {
  const details = Object.entries(pullRequests.detailsByKey)
  const found = projects.flatMap(project => {
    const repo = pullRequests.forgeRepoByProjectId[project.id]
    if (!repo) return []
    const byId = new Map<PullRequestId, PullRequestSummary>()
    const add = (one: PullRequestSummary) => {
      const id = pullRequestId({ ...repo, ...one })
      if (!byId.has(id)) byId.set(id, one)
    }
    for (const filter of PULL_REQUEST_FILTERS)
      pullRequests.listsByKey[projectScopedKey(project.id, filter)]?.pullRequests.forEach(add)
    // Pull requests that were closed here are no longer in the cached lists, but their details are still known.
    for (const [key, { summary }] of details) if (pullRequestKeyBase(key) === project.id) add(summary)
    // A date that can't be parsed gives NaN, which `|| 0` turns into 0, so such entries sort last.
    // NaN in the comparison would make the order unreliable.
    return [...byId].map(([pullId, pullRequest]) => ({
      project,
      pullId,
      repoFullName: pullRequest.repoFullName,
      pullRequest,
      time: Date.parse(pullRequest.updatedAt) || 0,
    }))
  })
  return found.sort((a, b) => b.time - a.time)
}
