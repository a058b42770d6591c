import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { AppState } from '../../app/app-state.ts'
import { projectScopedKey, pullRequestKey } from '../../app/keys.ts'

/** The branch of this repository that it would merge, as far as that is known. */
function ownBranchOf(
  { detailsByKey }: AppState['pullRequests'],
  projectId: string,
  number: number,
): string | undefined {
  const detail = detailsByKey[pullRequestKey(projectId, number)]
  return detail && !detail.isCrossRepository ? detail.headRef : undefined
}

/** Whether the project's own folder is on its branch. */
export function isInProjectFolder(
  { git, pullRequests }: Pick<AppState, 'git' | 'pullRequests'>,
  projectId: string,
  number: number,
): boolean {
  const branch = git.repoSnapshots[projectId]?.summary.branch
  if (!branch) return false
  // A list can't tell a fork's branch of the same name from this one, the forge's own answer can.
  const known = pullRequests.branchStatusesByKey[projectScopedKey(projectId, branch)]?.pullRequest
  return known ? known.number === number : branch === ownBranchOf(pullRequests, projectId, number)
}

/** The worktree in which a pull request is checked out, or whose own branch became it. */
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
