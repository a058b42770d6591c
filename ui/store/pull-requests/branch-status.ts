/*
 * Keeps the pull request status of branches current, both by asking the backend and by taking in
 * `git:pr-status` events. A request writes to the entry of its own project, whereas an event goes
 * to each existing entry that matches it, in whichever project. Both write through `keepNewer`.
 */
import { isSameForge } from '@shared/forge-refs.ts'
import type { BranchPrStatus } from '@shared/pull-requests/records.ts'
import { projectScopedKey } from '@/model/app/keys.ts'
import { keepNewer } from '@/model/pull-requests/keep-newer.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { PullRequestStoreContext } from './store-context.ts'

export interface BranchStatusOperations {
  /** Loads the pull request of a branch, by default the one that is checked out in `cwd`. Resolves with null on failure. */
  refreshBranchPrStatus: (
    projectId: string,
    cwd: string,
    branch: string | null,
    options?: { forceRefresh?: boolean },
  ) => Promise<BranchPrStatus | null>
}

export function createBranchStatuses({ state, getPath }: PullRequestStoreContext): {
  operations: BranchStatusOperations
  events: NonNullable<StoreArea['events']>
} {
  const { branchStatusesByKey } = state.pullRequests
  return {
    operations: {
      async refreshBranchPrStatus(projectId, cwd, branch, { forceRefresh = false } = {}) {
        if (!getPath(projectId)) return null
        try {
          const status = await invokeBackend('get_git_branch_pr_status', { cwd, branch, forceRefresh })
          // The project may have been closed during the request; then the status is returned but
          // not stored. The key uses the branch from the reply, because `branch` is null when the
          // caller asks for the one that is checked out.
          if (status && getPath(projectId))
            keepNewer(branchStatusesByKey, projectScopedKey(projectId, status.branch), status)
          return status
        } catch (error) {
          console.warn('[git] branch PR status lookup failed', error)
          return null
        }
      },
    },
    events: {
      'git:pr-status'(status) {
        // Two projects can be clones of one repository, so an event may update several entries.
        // The branch alone isn't enough, as many repositories have a `main`.
        for (const [key, kept] of Object.entries(branchStatusesByKey))
          if (
            kept.branch === status.branch &&
            kept.repoFullName === status.repoFullName &&
            isSameForge(kept, status)
          )
            keepNewer(branchStatusesByKey, key, status)
      },
    },
  }
}
