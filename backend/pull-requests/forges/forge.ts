import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ForgeRef } from '@shared/forge-refs.ts'
import type { CheckRerunTarget, CheckRun } from '@shared/pull-requests/checks.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { ForgeCapabilities, ForgeRepository } from '@shared/pull-requests/forge-accounts.ts'
import type {
  CommentTarget,
  ReactionContent,
  ReactionSummary,
  ReactionTarget,
} from '@shared/pull-requests/reactions.ts'
import type {
  MergeMethod,
  PullRequestDetail,
  PullRequestEdit,
  PullRequestMergeRequest,
  PullRequestMetadataOptions,
  PullRequestSummary,
  PullRequestTimelineData,
} from '@shared/pull-requests/records.ts'
import type {
  ReviewLineComment,
  ReviewSubmission,
  ReviewThread,
  ReviewThreadsResult,
} from '@shared/pull-requests/reviews.ts'

/** A record as an adapter returns it. Its origin and the time of reading are added for all forges alike. */
type Told<T> = Omit<T, keyof ForgeRef | 'repoFullName' | 'number' | 'fetchedAtMs'>
export type ToldTimeline = Told<PullRequestTimelineData>
export interface ToldThread extends ReviewThread {
  /** The commit to which the line numbers belong, if the forge doesn't adjust them after a push. */
  writtenAt?: string
}
export type ToldThreads = Omit<Told<ReviewThreadsResult>, 'threads'> & { threads: ToldThread[] }

/** The signed-in person's rights, as far as the forge reports them. */
export interface PullRequestRights {
  push: boolean
  /** May write to the repository with the pull request's branch. */
  pushHead: boolean
  /** May change title, description and state. */
  update: boolean
  /** False if the forge can't reopen closed pull requests. */
  reopen?: boolean
  label: boolean
  mergeMethods: MergeMethod[]
  deleteBranchOnMerge: boolean
  deleteHeadBranch: boolean
  enableAutoMerge: boolean
  disableAutoMerge: boolean
  /** Merging only adds the pull request to a merge queue. */
  mergeQueue: boolean
  queued: boolean
  draft: boolean
}
export interface PullRequestFacts {
  detail: Omit<PullRequestDetail, keyof ForgeRef | 'fetchedAtMs'>
  rights: PullRequestRights
  /** The target branch's commit, before the merge. */
  baseSha: string | null
  /** The repository from which git can fetch the head, if the forge has no ref for it. */
  headCloneUrl: string | null
}

export interface ForgeViewer {
  login: string
  name: string | null
  avatarUrl: string | null
  /** Null if the forge doesn't say what the token allows. */
  scopes: string[] | null
}

export interface NewPullRequest {
  title: string
  body: string
  base: string
  head: string
  /** The fork with the branch; null when it is in the same repository. */
  headRepoFullName: string | null
  draft: boolean
}

export interface Difference {
  add: string[]
  remove: string[]
}
/** A line of a diff with its number in both files. A line that only one file has gets the number of the other's next line. */
export interface PlacedLine {
  mark: '+' | '-' | ' '
  oldLine: number
  newLine: number
}
/** A comment with its position in the diff, which some forges need in detail. */
export interface PlacedComment extends ReviewLineComment {
  previousPath: string | null
  at: PlacedLine | null
  startsAt: PlacedLine | null
}
export type PlacedReview = Omit<ReviewSubmission, 'comments'> & { comments: PlacedComment[] }
export type PullRequestChange =
  | { kind: 'merge'; request: PullRequestMergeRequest }
  | { kind: 'enableAutoMerge'; request: PullRequestMergeRequest }
  | { kind: 'disableAutoMerge' }
  | { kind: 'setDraft'; draft: boolean }
  | { kind: 'setOpen'; open: boolean }
  | { kind: 'edit'; edit: PullRequestEdit }
  | { kind: 'comment'; body: string }
  | { kind: 'editComment'; target: CommentTarget; body: string }
  | { kind: 'deleteComment'; target: CommentTarget }
  | ({ kind: 'labels' } & Difference)
  | ({ kind: 'assignees' | 'reviewers' } & Difference)
  | { kind: 'react'; target: ReactionTarget; content: ReactionContent }
  | { kind: 'rerun'; target: CheckRerunTarget }
  | { kind: 'review'; submission: PlacedReview }
  | { kind: 'lineComment'; commitId: string; comment: PlacedComment }
  | { kind: 'reply'; inReplyTo: ForgeItemId; body: string }
  | { kind: 'resolve'; threadNodeId: string; resolved: boolean }
  | { kind: 'viewed'; paths: readonly string[]; viewed: boolean }

export interface ChangeResult {
  reactions?: ReactionSummary
  /** Why the branch couldn't be deleted after the merge. */
  headBranchDeleteError?: string
}

export interface WantedLists {
  repoFullName: string
  filters: readonly PullRequestFilter[]
}
export type Lists = Partial<Record<PullRequestFilter, PullRequestSummary[]>>

/** Adapter for a forge and account. Everything above it works the same for all forges. */
export interface Forge {
  readonly capabilities: ForgeCapabilities
  /** The ref under which git can fetch a pull request's head; null when the forge has none. */
  pullRef(number: number): string | null
  /** The ref of the merge result, for forges that have no ref for the head. It outlives the branch. */
  mergeRef?(number: number): string
  whoAmI(): Promise<ForgeViewer>
  findRepositories(query: string | null, limit: number): Promise<ForgeRepository[]>
  /**
   * Reads lists of several repositories in as few requests as possible, in the order of `wanted`. A list that can't be read is
   * missing.
   */
  readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]>
  readFacts(repoFullName: string, number: number): Promise<PullRequestFacts>
  readTimeline(repoFullName: string, number: number): Promise<ToldTimeline>
  /** Null when the forge doesn't know the commit. */
  readChecks(repoFullName: string, sha: string, number: number | null): Promise<CheckRun[] | null>
  readThreads(repoFullName: string, number: number): Promise<ToldThreads>
  readViewedFiles(repoFullName: string, number: number): Promise<string[]>
  readOptions(repoFullName: string): Promise<PullRequestMetadataOptions>
  /** The pull request of a branch: an open one, or else the newest. */
  findForBranch(
    repoFullName: string,
    headRepoFullName: string,
    branch: string,
  ): Promise<PullRequestSummary | null>
  defaultBranch(repoFullName: string): Promise<string>
  ownerPicture(repoFullName: string): Promise<string | null>
  open(repoFullName: string, wanted: NewPullRequest): Promise<number>
  change(repoFullName: string, number: number, change: PullRequestChange): Promise<ChangeResult>
  /** Returns the Markdown that shows the uploaded file. */
  upload?(repoFullName: string, file: { name: string; contentType: string; data: Buffer }): Promise<string>
}

/** A decimal id as a number, unless it is too large to be exact. The page reads ids back from attributes and compares them. */
export function toItemId(id: string | number): ForgeItemId {
  const number = Number(id)
  return /^[1-9]\d*$/.test(String(id)) && Number.isSafeInteger(number) ? number : id
}

/** Times in UTC without fractions, because they are compared as text. */
export const toTime = (time: string | number | Date): string =>
  new Date(time).toISOString().replace(/\.\d+Z$/, 'Z')
export const toTimeOrNull = (time: string | null | undefined): string | null => (time ? toTime(time) : null)
