import type { AppState } from '@/model/app/app-state.ts'
import { openPullRequestOfBranch } from '@/model/pull-requests/pull-request-of-branch.ts'

/** Asks about a new pull request from the folder's branch. The first window may call it: the rest of the code comes then. */
export async function openPullRequestCreate(projectId: string, cwd?: string): Promise<void> {
  const { usePullRequests } = await import('./pull-requests-area.ts')
  usePullRequests().openPullRequestCreate(projectId, cwd)
}

/** Finds out whether the branch has one already. */
export async function askBranchPullRequest(projectId: string, cwd: string, branch: string): Promise<void> {
  const { usePullRequests } = await import('./pull-requests-area.ts')
  await usePullRequests().refreshBranchPrStatus(projectId, cwd, branch)
}

/** False where one is open, or no forge to open it on; what isn't known yet keeps nobody from trying. */
export function canCreateEnvPullRequest(
  state: Pick<AppState, 'pullRequests'>,
  projectId: string,
  worktree: { branch: string | null; pullRequest?: number | null } | null,
): boolean {
  if (!worktree || worktree.pullRequest) return false
  if (state.pullRequests.forgeRepoByProjectId[projectId] === null) return false
  // After a merge one may go on there.
  return !openPullRequestOfBranch(state, projectId, worktree.branch)
}
