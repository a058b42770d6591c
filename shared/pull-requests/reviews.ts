import type { GitDiffFile } from '../contract/git-records.ts'
import type { ForgeRef } from '../forge-refs.ts'
import type { ReactionSummary } from './reactions.ts'
import type { ForgeItemId } from './item-id.ts'

/** LEFT is the old file, RIGHT the new one. */
export type ReviewSide = 'LEFT' | 'RIGHT'

export interface PullRequestDiff {
  headSha: string
  /** The merge base, which the diff compares with `headSha`. */
  baseSha: string
  files: GitDiffFile[]
  /** Number of files left out of a very large diff. */
  omittedFileCount: number
}

export interface ReviewComment {
  id: ForgeItemId
  /** Markdown. */
  body: string
  authorLogin: string | null
  authorAvatarUrl: string | null
  createdAt: string
  htmlUrl: string
  reactions?: ReactionSummary
}
export interface ReviewThread {
  id: ForgeItemId
  /** Needed to resolve the thread; missing if the forge doesn't support that. */
  nodeId?: string
  path: string
  /** Null if the line is no longer in the diff. */
  line: number | null
  startLine?: number | null
  /** The line at which the thread was started. */
  originalLine?: number | null
  side: ReviewSide
  outdated: boolean
  isResolved: boolean
  viewerCanResolve: boolean
  /** Oldest first. */
  comments: ReviewComment[]
}
export interface ReviewThreadsResult extends ForgeRef {
  repoFullName: string
  number: number
  threads: ReviewThread[]
  /** Only the newest threads were read. */
  truncated: boolean
  viewerLogin: string | null
  fetchedAtMs: number
}

export interface PullRequestViewedFiles {
  viewedPaths: string[]
  fetchedAtMs: number
}

/** Lines of a pull request's diff, as it was at the commit `from`. They are searched in the diff of the commit `to`. */
export interface WantedLines {
  path: string
  side: ReviewSide
  from: string
  to: string
  lines: number[]
}
/** The position of an earlier line in a newer version. */
export interface FoundLine {
  /** The file's current path. */
  path: string
  /** The nearest line, if this one was changed. */
  line: number
  isChanged: boolean
}
export interface ReviewLineComment {
  path: string
  side: ReviewSide
  /** The last line. */
  line: number
  startLine?: number
  startSide?: ReviewSide
  body: string
  /** The commit in whose diff the comment was written. */
  headSha?: string | null
}
export type ReviewVerdict = 'comment' | 'approve' | 'requestChanges'
export interface ReviewSubmission {
  event: ReviewVerdict
  body: string | null
  comments: ReviewLineComment[]
  commitId: string
}
