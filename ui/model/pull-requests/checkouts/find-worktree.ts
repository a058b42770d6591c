import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { AppState } from '../../app/app-state.ts'
import { projectScopedKey, pullRequestKey } from '../../app/keys.ts'

/** The head branch of the pull request if it is in this repository, not in a fork. */
function ownBranchOf(
  { detailsByKey }: AppState['pullRequests'],
  projectId: string,
  number: number,
): string | undefined {
  const detail = detailsByKey[pullRequestKey(projectId, number)]
  return detail && !detail.isCrossRepository ? detail.headRef : undefined
}

export function isInProjectFolder(
  { git, pullRequests }: Pick<AppState, 'git' | 'pullRequests'>,
  projectId: string,
  number: number,
): boolean {
  const branch = git.repoSnapshots[projectId]?.summary.branch
  if (!branch) return false
  // A fork may have a branch of the same name. Only the branch status from the forge tells them apart.
  const known = pullRequests.branchStatusesByKey[projectScopedKey(projectId, branch)]?.pullRequest
  return known ? known.number === number : branch === ownBranchOf(pullRequests, projectId, number)
}

/** The worktree made for a pull request, or the one with its head branch. */
export function findPullRequestWorktree(
  { git, pullRequests }: Pick<AppState, 'git' | 'pullRequests'>,
  projectId: string,
  number: number,
): GitLinkedWorktree | null {
  const worktrees = (git.linkedWorktrees[projectId] ?? []).filter(({ prunable }) => !prunable)
  const ownBranch = ownBranchOf(pullRequests, projectId, number)
  return (
    worktrees.find(({ pullRequest }) => pullRequest === number) ??
    worktrees.find(({ branch, pullRequest }) => !pullRequest && branch === ownBranch) ??
    null
  )
}
