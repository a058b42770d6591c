import type { GitRepoSnapshot } from '../contract/git-records.ts'

/** The target for pushing a pull request's checkout; "blocked" if the person may not push there. */
export type PullRequestPush = 'upstream' | 'fork' | 'blocked'

/** A folder in which a pull request's branch is checked out. */
export interface PullRequestCheckout {
  path: string
  kind: 'project' | 'environment'
  branch: string | null
  /** Includes untracked files. */
  dirty: boolean
  trackedDirty: boolean
  /** Commits that are only in the checkout. */
  localAhead: number
  /** Commits that are only in the pull request. */
  remoteAhead: number
  push: PullRequestPush
}
export interface PullRequestCheckoutStatus {
  checkouts: PullRequestCheckout[]
  headSha: string | null
}

export type PullRequestSyncMode = 'fastForward' | 'rebase' | 'reset'
export type PullRequestSyncOutcome =
  | { kind: 'updated'; commits: number }
  | { kind: 'reset'; discarded: number }
  | { kind: 'upToDate' }
  | { kind: 'notFastForward'; localAhead: number; remoteAhead: number }
  | { kind: 'dirty' }
/** `Worktree` is the type of entries in the list of worktrees. */
export interface PullRequestCheckoutSyncResult<Worktree> {
  outcome: PullRequestSyncOutcome
  kind: PullRequestCheckout['kind']
  path: string
  /** The previous head of the checkout, or after a forced push that of the pull request. */
  previousSha?: string
  /** The pull request's head after a forced push. */
  pushedSha?: string
  repoSnapshot?: GitRepoSnapshot | null
  worktrees?: Worktree[]
}
