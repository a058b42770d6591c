import type { GitDiffFile } from '../contract/git-records.ts'
import type { ForgeRef } from '../forge-refs.ts'
import type { ReactionSummary } from './reactions.ts'
import type { ForgeItemId } from './item-id.ts'

/** The old or the new file. */
export type ReviewSide = 'LEFT' | 'RIGHT'

export interface PullRequestDiff {
  headSha: string
  /** Where the pull request parts from its base; between both lie the files' texts. */
  baseSha: string
  files: GitDiffFile[]
  /** Left out of a very large diff. */
  omittedFileCount: number
}

export interface ReviewComment {
  id: ForgeItemId
  /** Markdown, as the forge has it. */
  body: string
  authorLogin: string | null
  authorAvatarUrl: string | null
  createdAt: string
  htmlUrl: string
  reactions?: ReactionSummary
}
export interface ReviewThread {
  id: ForgeItemId
  /** Needed to resolve it; absent where a forge can't. */
  nodeId?: string
  path: string
  /** Null when it is on no line of the diff any more. */
  line: number | null
  startLine?: number | null
  /** Where it was written. */
  originalLine?: number | null
  side: ReviewSide
  outdated: boolean
  isResolved: boolean
  viewerCanResolve: boolean
  /** Oldest first; the first opened the thread. */
  comments: ReviewComment[]
}
export interface ReviewThreadsResult extends ForgeRef {
  repoFullName: string
  number: number
  threads: ReviewThread[]
  /** Only the newest were read. */
  truncated: boolean
  viewerLogin: string | null
  fetchedAtMs: number
}

export interface PullRequestViewedFiles {
  viewedPaths: string[]
  fetchedAtMs: number
}

/** Where a line of an earlier head stands in a later one. */
export interface FoundLine {
  /** The nearest one if it was changed itself. */
  line: number
  isChanged: boolean
}
/** A comment that is to stand at a line, or at several. */
export interface ReviewLineComment {
  path: string
  side: ReviewSide
  /** The last line. */
  line: number
  startLine?: number
  startSide?: ReviewSide
  body: string
  /** The commit whose diff it was written at. */
  headSha?: string | null
}
export type ReviewVerdict = 'comment' | 'approve' | 'requestChanges'
export interface ReviewSubmission {
  event: ReviewVerdict
  body: string | null
  comments: ReviewLineComment[]
  commitId: string
}
