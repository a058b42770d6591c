import type { GitDiffFile, GitLogCommit } from '../contract/git-records.ts'
import type { ForgeRef } from '../forge-refs.ts'
import type { PullRequestDetail } from './records.ts'

export interface PullRequestFormDefaults extends ForgeRef {
  headBranch: string
  baseBranch: string
  /** From the repository's template. */
  bodyTemplate: string
  /** The repository in which the pull request is opened. */
  repoFullName: string
  /** The repository with the branch, if it is another one. */
  headRepoFullName: string | null
  /** The forge's name for the branch. */
  headLabel: string | null
  /** Whether the forge lacks the latest commits of the branch. */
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
  /** The branch's last commit that the person saw. If there are others, nothing is pushed or opened. */
  headSha?: string
}
export interface CreatedPullRequest {
  pullRequest: PullRequestDetail
  alreadyExisted: boolean
  /** The pull request was opened, but requesting reviews failed. */
  reviewerError?: string | null
}
