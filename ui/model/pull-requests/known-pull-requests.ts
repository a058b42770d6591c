import type { Project } from '@shared/contract/workspace.ts'
import { PULL_REQUEST_FILTERS } from '@shared/pull-requests/filters.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { AppState } from '../app/app-state.ts'
import { projectScopedKey, pullRequestKeyBase } from '../app/keys.ts'

export interface KnownPullRequest {
  project: Project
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
    const byNumber = new Map<number, PullRequestSummary>()
    for (const filter of PULL_REQUEST_FILTERS)
      for (const one of pullRequests.listsByKey[projectScopedKey(project.id, filter)]?.pullRequests ?? [])
        if (!byNumber.has(one.number)) byNumber.set(one.number, one)
    // Pull requests that were closed here are no longer in the cached lists, but their details are still known.
    for (const [key, { summary }] of details)
      if (pullRequestKeyBase(key) === project.id && !byNumber.has(summary.number))
        byNumber.set(summary.number, summary)
    return [...byNumber.values()].map(pullRequest => ({
      project,
      repoFullName: repo.repoFullName,
      pullRequest,
      time: Date.parse(pullRequest.updatedAt) || 0,
    }))
  })
  return found.sort((a, b) => b.time - a.time)
}
