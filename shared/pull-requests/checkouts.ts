import type { GitRepoSnapshot } from '../contract/git-records.ts'

/** Where a push of a pull request's checkout goes; "blocked" when the person may not push there. */
export type PullRequestPush = 'upstream' | 'fork' | 'blocked'

/** A folder in which a pull request's branch is checked out. */
export interface PullRequestCheckout {
  path: string
  kind: 'project' | 'environment'
  branch: string | null
  /** Also by files that git doesn't know. */
  dirty: boolean
  trackedDirty: boolean
  /** Commits that only the checkout has. */
  localAhead: number
  /** Commits that only the pull request has. */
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
/** `Worktree` is the list's record of a linked worktree. */
export interface PullRequestCheckoutSyncResult<Worktree> {
  outcome: PullRequestSyncOutcome
  kind: PullRequestCheckout['kind']
  path: string
  /** Where the checkout, or after a forced push the pull request, stood before. */
  previousSha?: string
  /** The pull request's head after a forced push. */
  pushedSha?: string
  repoSnapshot?: GitRepoSnapshot | null
  worktrees?: Worktree[]
}
