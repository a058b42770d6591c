import type { AppState } from '@/model/app/app-state.ts'
import { projectScopedKey } from '@/model/app/keys.ts'
import { collectProjectPullRequests } from '@/model/pull-requests/known-pull-requests.ts'
import { isPullRequestOpen } from '@/model/pull-requests/summaries.ts'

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
  state: Pick<AppState, 'data' | 'pullRequests'>,
  projectId: string,
  worktree: { branch: string | null; pullRequest?: number | null } | null,
): boolean {
  const { data, pullRequests } = state
  if (!worktree || worktree.pullRequest || pullRequests.forgeRepoByProjectId[projectId] === null) return false
  const status = pullRequests.branchStatusesByKey[projectScopedKey(projectId, worktree.branch ?? '')]
  // After the merge one may go on there.
  if (status?.pullRequest) return status.pullRequest.state !== 'open'
  const project = data.projects.filter(({ id }) => id === projectId)
  return !collectProjectPullRequests(state, project).some(
    ({ pullRequest }) => pullRequest.headRef === worktree.branch && isPullRequestOpen(pullRequest),
  )
}
