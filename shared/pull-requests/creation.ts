import type { GitDiffFile, GitLogCommit } from '../contract/git-records.ts'
import type { ForgeRef } from '../forge-refs.ts'
import type { PullRequestDetail } from './records.ts'

/** With what the form for a new pull request begins. */
export interface PullRequestFormDefaults extends ForgeRef {
  headBranch: string
  baseBranch: string
  /** The repository's template. */
  bodyTemplate: string
  /** Where it will be opened. */
  repoFullName: string
  /** Where the branch lies, when that is another repository. */
  headRepoFullName: string | null
  /** What the forge calls the branch. */
  headLabel: string | null
  /** The forge doesn't have the branch's last commits yet. */
  needsPush: boolean
  dirtyPaths: string[]
}
export interface BranchMergePreview {
  commits: Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject'>[]
  files: GitDiffFile[]
}
export interface PullRequestCreateDraft {
  base: string
  head: string
  title: string
  body: string
  draft: boolean
  /** Logins. */
  reviewers: string[]
  /** The last commit that the person saw in it; with others nothing is pushed or opened. */
  headSha?: string
}
export interface CreatedPullRequest {
  pullRequest: PullRequestDetail
  /** The branch had one: that is answered. */
  alreadyExisted: boolean
  /** It is open, but nobody was asked to review it. */
  reviewerError?: string | null
}
