import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { AppState } from '../../app/app-state.ts'
import { pullRequestKey } from '../../app/keys.ts'

/** The worktree in which a pull request is checked out, or whose own branch became it. */
export function findPullRequestWorktree(
  { git, pullRequests }: Pick<AppState, 'git' | 'pullRequests'>,
  projectId: string,
  number: number,
): GitLinkedWorktree | null {
  const worktrees = (git.linkedWorktrees[projectId] ?? []).filter(({ prunable }) => !prunable)
  const detail = pullRequests.detailsByKey[pullRequestKey(projectId, number)]
  const ownBranch = detail && !detail.isCrossRepository ? detail.headRef : undefined
  return (
    worktrees.find(({ pullRequest }) => pullRequest === number) ??
    worktrees.find(({ branch, pullRequest }) => !pullRequest && branch === ownBranch) ??
    null
  )
}
