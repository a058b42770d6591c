import type { AppState } from '@/model/app/app-state.ts'
import { openPullRequestOfBranch } from '@/model/pull-requests/pull-request-of-branch.ts'

/** Opens the dialog for a new pull request. The code for pull requests is loaded first if needed. */
export async function openPullRequestCreate(projectId: string, cwd?: string): Promise<void> {
  const { usePullRequests } = await import('./pull-requests-area.ts')
  usePullRequests().openPullRequestCreate(projectId, cwd)
}

export async function askBranchPullRequest(projectId: string, cwd: string, branch: string): Promise<void> {
  const { usePullRequests } = await import('./pull-requests-area.ts')
  await usePullRequests().refreshBranchPrStatus(projectId, cwd, branch)
}

/**
 * Whether a pull request can be created for the worktree's branch: not if it has an open one, or if the project has no forge.
 * While that is unknown, creating one may be tried.
 */
export function canCreateEnvPullRequest(
  state: Pick<AppState, 'pullRequests'>,
  projectId: string,
  worktree: { branch: string | null; pullRequest?: number | null } | null,
): boolean {
  if (!worktree || worktree.pullRequest) return false
  if (state.pullRequests.forgeRepoByProjectId[projectId] === null) return false
  // Only an open pull request prevents another one for the same branch, not one that was merged or closed.
  return !openPullRequestOfBranch(state, projectId, worktree.branch)
}
