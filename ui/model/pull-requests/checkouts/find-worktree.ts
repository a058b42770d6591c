import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import { type PullRequestId, pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { AppState } from '../../app/app-state.ts'
import { projectScopedKey, pullRequestKey } from '../../app/keys.ts'
import { projectPullRequestId } from '../references.ts'

/** The head branch of the pull request if it is in this repository, not in a fork. */
function ownBranchOf(
  { detailsByKey }: AppState['pullRequests'],
  projectId: string,
  pullId: PullRequestId,
): string | undefined {
  const detail = detailsByKey[pullRequestKey(projectId, pullId)]
  return detail && !detail.isCrossRepository ? detail.headRef : undefined
}

export function isInProjectFolder(
  { git, pullRequests }: Pick<AppState, 'git' | 'pullRequests'>,
  projectId: string,
  pullId: PullRequestId,
): boolean {
  const branch = git.repoSnapshots[projectId]?.summary.branch
  if (!branch) return false
  // A fork may have a branch of the same name. Only the branch status from the forge tells them apart.
  const status = pullRequests.branchStatusesByKey[projectScopedKey(projectId, branch)]
  return status?.pullRequest
    ? pullRequestId({ ...status, number: status.pullRequest.number }) === pullId
    : branch === ownBranchOf(pullRequests, projectId, pullId)
}

/** The worktree made for a pull request, or the one with its head branch. */
export function findPullRequestWorktree(
  state: Pick<AppState, 'git' | 'pullRequests'>,
  projectId: string,
  pullId: PullRequestId,
): GitLinkedWorktree | null {
  const { git, pullRequests } = state
  const worktrees = (git.linkedWorktrees[projectId] ?? []).filter(({ prunable }) => !prunable)
  const ownBranch = ownBranchOf(pullRequests, projectId, pullId)
  const isMadeFor = ({ pullRequest, pullRequestRepo }: GitLinkedWorktree) =>
    !!pullRequest && projectPullRequestId(state, projectId, pullRequest, pullRequestRepo) === pullId
  return (
    worktrees.find(isMadeFor) ??
    worktrees.find(({ branch, pullRequest }) => !pullRequest && branch === ownBranch) ??
    null
  )
}
