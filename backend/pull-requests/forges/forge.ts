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

/** What an adapter knows of a record; where it is from and when it was read is added for all forges alike. */
type Told<T> = Omit<T, keyof ForgeRef | 'repoFullName' | 'number' | 'fetchedAtMs'>
export type ToldTimeline = Told<PullRequestTimelineData>
export interface ToldThread extends ReviewThread {
  /** The commit whose lines it names, where the forge doesn't move comments along. */
  writtenAt?: string
}
export type ToldThreads = Omit<Told<ReviewThreadsResult>, 'threads'> & { threads: ToldThread[] }

/** What the signed-in person may do, as far as the forge tells. */
export interface PullRequestRights {
  /** May write to the repository. */
  push: boolean
  /** May write to the repository that it comes from. */
  pushHead: boolean
  /** May change title, description and state. */
  update: boolean
  /** False where what was closed stays so. */
  reopen?: boolean
  label: boolean
  mergeMethods: MergeMethod[]
  deleteBranchOnMerge: boolean
  deleteHeadBranch: boolean
  enableAutoMerge: boolean
  disableAutoMerge: boolean
  /** Merging only puts it into a queue. */
  mergeQueue: boolean
  queued: boolean
  /** The forge knows drafts. */
  draft: boolean
}
export interface PullRequestFacts {
  detail: Omit<PullRequestDetail, keyof ForgeRef | 'fetchedAtMs'>
  rights: PullRequestRights
  /** The last commit of the branch that it goes to, before it was merged. */
  baseSha: string | null
  /** Where git finds the head when the forge keeps no ref for it. */
  headCloneUrl: string | null
}

export interface ForgeViewer {
  login: string
  name: string | null
  avatarUrl: string | null
  /** Null when the forge doesn't tell what the token allows. */
  scopes: string[] | null
}

export interface NewPullRequest {
  title: string
  body: string
  base: string
  head: string
  /** Another repository than the one it goes to. */
  headRepoFullName: string | null
  draft: boolean
}

export interface Difference {
  add: string[]
  remove: string[]
}
/** A line of a diff, as both files count it: what only one of them has stands before the other's next line. */
export interface PlacedLine {
  mark: '+' | '-' | ' '
  oldLine: number
  newLine: number
}
/** A comment with its place in the diff, which some forges want to know exactly. */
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
  /** After a reaction. */
  reactions?: ReactionSummary
  /** A branch that should have gone with the merge. */
  headBranchDeleteError?: string
}

export interface WantedLists {
  repoFullName: string
  filters: readonly PullRequestFilter[]
}
export type Lists = Partial<Record<PullRequestFilter, PullRequestSummary[]>>

/** One code forge, with the account that speaks to it. All else is the same for every forge. */
export interface Forge {
  readonly capabilities: ForgeCapabilities
  /** The ref under which git can fetch a pull request's head; null when the forge has none. */
  pullRef(number: number): string | null
  /** The ref of what its merge gives, where the forge has only that. It outlives the branch. */
  mergeRef?(number: number): string
  whoAmI(): Promise<ForgeViewer>
  findRepositories(query: string | null, limit: number): Promise<ForgeRepository[]>
  /** Asks as few questions as the forge allows, in the order of `wanted`. A list that can't be read is absent. */
  readLists(wanted: readonly WantedLists[], most: number): Promise<Lists[]>
  readFacts(repoFullName: string, number: number): Promise<PullRequestFacts>
  readTimeline(repoFullName: string, number: number): Promise<ToldTimeline>
  /** Null when the forge doesn't know the commit. */
  readChecks(repoFullName: string, sha: string, number: number | null): Promise<CheckRun[] | null>
  readThreads(repoFullName: string, number: number): Promise<ToldThreads>
  readViewedFiles(repoFullName: string, number: number): Promise<string[]>
  readOptions(repoFullName: string): Promise<PullRequestMetadataOptions>
  /** The newest of a branch, open ones first. */
  findForBranch(
    repoFullName: string,
    headRepoFullName: string,
    branch: string,
  ): Promise<PullRequestSummary | null>
  defaultBranch(repoFullName: string): Promise<string>
  /** The address of the picture of who owns a repository. */
  ownerPicture(repoFullName: string): Promise<string | null>
  /** Answers the number. */
  open(repoFullName: string, wanted: NewPullRequest): Promise<number>
  change(repoFullName: string, number: number, change: PullRequestChange): Promise<ChangeResult>
  /** Answers the Markdown that shows the file. */
  upload?(repoFullName: string, file: { name: string; contentType: string; data: Buffer }): Promise<string>
}

/** A decimal id as a number while that holds it: what the page reads back from an attribute must be the same. */
export function toItemId(id: string | number): ForgeItemId {
  const number = Number(id)
  return /^[1-9]\d*$/.test(String(id)) && Number.isSafeInteger(number) ? number : id
}

/** Times in UTC, to the second: they are compared as text. */
export const toTime = (time: string | number | Date): string =>
  new Date(time).toISOString().replace(/\.\d+Z$/, 'Z')
export const toTimeOrNull = (time: string | null | undefined): string | null => (time ? toTime(time) : null)
