import type { GitBranch } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import { computed, type ComputedRef } from 'vue'
import { branchNameOnRemote } from '@/model/git/branch-rows.ts'
import { collectProjectPullRequests } from '@/model/pull-requests/known-pull-requests.ts'
import { isPullRequestOpen } from '@/model/pull-requests/summaries.ts'
import { state } from '@/store/app/state.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'

export type PullRequestOfBranch = (project: Project, branch: GitBranch) => PullRequestSummary | null

/** The open pull request of a branch, as far as it is known without asking. */
export function useBranchPullRequests(): PullRequestOfBranch {
  const { getPrStatusForBranch } = usePullRequests()
  /** All rows of a project look into the same list. */
  const listed = new Map<string, ComputedRef<Map<string, PullRequestSummary>>>()
  function listOf(project: Project): Map<string, PullRequestSummary> {
    const known =
      listed.get(project.id) ??
      computed(() => {
        const byHead = new Map<string, PullRequestSummary>()
        for (const { pullRequest } of collectProjectPullRequests(state, [project])) {
          const { headRef } = pullRequest
          if (headRef && isPullRequestOpen(pullRequest) && !byHead.has(headRef))
            byHead.set(headRef, pullRequest)
        }
        return byHead
      })
    listed.set(project.id, known)
    return known.value
  }
  return (project, branch) => {
    const known = listOf(project).get(branchNameOnRemote(branch))
    if (known) return known
    const asked = getPrStatusForBranch(project.id, branch.shortName)?.pullRequest
    return asked && isPullRequestOpen(asked) ? asked : null
  }
}
