import type { CommandResult } from '@shared/contract/index.ts'
import type { GitFileTexts } from '@shared/contract/git-records.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import type { CheckRerunTarget, PullRequestChecks } from '@shared/pull-requests/checks.ts'
import type { PullRequestFilter } from '@shared/pull-requests/filters.ts'
import type { ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { PullRequestDataFamily } from '@shared/pull-requests/polling.ts'
import type { CommentTarget, ReactionContent, ReactionTarget } from '@shared/pull-requests/reactions.ts'
import type {
  PullRequestActions,
  PullRequestCommit,
  PullRequestDetail,
  PullRequestEdit,
  PullRequestList,
  PullRequestMergeRequest,
  PullRequestMetadataOptions,
  PullRequestTimelineData,
} from '@shared/pull-requests/records.ts'
import type {
  FoundLine,
  PullRequestDiff,
  PullRequestViewedFiles,
  ReviewLineComment,
  ReviewSubmission,
  ReviewThreadsResult,
} from '@shared/pull-requests/reviews.ts'
import type { BranchStatusOperations } from './branch-status.ts'
import type { CommitChecksOperations } from './commit-checks.ts'
import type { PullRequestCreateOperations } from './creation.ts'

type Getter<T> = (projectId: string, number: number) => T | null
/** Answers what is kept after the read. Never rejects: a failure is in the console, and what was kept stays. */
type Loader<T> = (projectId: string, number: number, options?: LoadOptions) => Promise<T | null>
/** Rejects with what the person should know; says so too when the project isn't on this device. */
type Write<Extra extends unknown[] = [], Result = PullRequestDetail> = (
  projectId: string,
  number: number,
  ...extra: Extra
) => Promise<Result>

export interface LoadOptions {
  /** Asks the forge instead of what the backend kept. */
  forceRefresh?: boolean
}

/** Which repository on its forge a project is. */
export interface ForgeRepoOperations {
  /** Undefined until somebody has looked; null when there is none. */
  getForgeRepo: (projectId: string) => ForgeRepo | null | undefined
  getForgeRepoError: (projectId: string) => string | null
  resolveForgeRepo: (projectId: string) => Promise<ForgeRepo | null>
}

/** Lists, pull requests and what belongs to them. */
export interface PullRequestReadOperations {
  getPullRequests: (projectId: string, filter: PullRequestFilter) => PullRequestList | null
  loadPullRequests: (
    projectId: string,
    filter: PullRequestFilter,
    options?: LoadOptions,
  ) => Promise<PullRequestList | null>
  getPullRequest: Getter<PullRequestDetail>
  loadPullRequest: Loader<PullRequestDetail>
  /** Begins to read what will be opened in a moment, unless it was read before. */
  bringPullRequest: (projectId: string, number: number) => void
  getPullRequestTimeline: Getter<PullRequestTimelineData>
  loadPullRequestTimeline: Loader<PullRequestTimelineData>
  getPullRequestCommits: Getter<PullRequestCommit[]>
  loadPullRequestCommits: Loader<PullRequestCommit[]>
  getPullRequestChecks: Getter<PullRequestChecks>
  loadPullRequestChecks: Loader<PullRequestChecks>
  rerunPullRequestCheck: Write<[target: CheckRerunTarget], PullRequestChecks>

  /** Of the pull request if that is known, else of the project. */
  getPullRequestAvailability: (projectId: string, number?: number | null) => ForgeAvailability | null
  getPullRequestListAvailability: (projectId: string, filter: PullRequestFilter) => ForgeAvailability | null
  loadPullRequestAvailability: () => Promise<void>
  loadPullRequestPollStatus: () => Promise<void>
  /** What is read comes as events. Without filters the project's known lists are read. */
  refreshPullRequests: (projectId: string, options?: { filters?: PullRequestFilter[] }) => Promise<void>
  /** Everything that panes and lists show. */
  reloadLoadedPullRequests: () => Promise<void>

  markPullRequestViewed: (projectId: string, number: number) => void
  markPullRequestsViewed: (items: { projectId: string; number: number; updatedAt: string }[]) => void
  forgetPullRequestProject: (projectId: string) => void
}

/** The changes of a pull request and what is said of them. */
export interface PullRequestReviewReadOperations {
  getPullRequestDiff: Getter<PullRequestDiff>
  getPullRequestDiffError: Getter<string>
  loadPullRequestDiff: Loader<PullRequestDiff>
  /** Not kept; null when it can't be read. */
  loadPullRequestFileDiff: (
    projectId: string,
    number: number,
    path: string,
    previousPath?: string | null,
  ) => Promise<GitFileTexts | null>
  /** Where lines of an earlier head stand in a later one; null when that can't be told. */
  findPullRequestLines: (
    projectId: string,
    wanted: { path: string; from: string; to: string; lines: number[] },
  ) => Promise<FoundLine[] | null>
  getPullRequestReviewThreads: Getter<ReviewThreadsResult>
  loadPullRequestReviewThreads: Loader<ReviewThreadsResult>
  getPullRequestViewedFiles: Getter<PullRequestViewedFiles>
  loadPullRequestViewedFiles: Loader<PullRequestViewedFiles>
}

/** What the person may do with a pull request, and what they can choose from. */
export interface PullRequestActionReadOperations {
  getPullRequestActions: Getter<PullRequestActions>
  loadPullRequestActions: (projectId: string, number: number) => Promise<PullRequestActions | null>
  /** A change or a reaction is on its way. */
  isPullRequestActionPending: (projectId: string, number: number) => boolean
  getPullRequestMetadataOptions: (projectId: string) => PullRequestMetadataOptions | null
  loadPullRequestMetadataOptions: (projectId: string) => Promise<PullRequestMetadataOptions | null>
}

/** Changes at the forge. What follows from them comes as events. */
export interface PullRequestWriteOperations {
  mergePullRequest: Write<[request: PullRequestMergeRequest], CommandResult<'merge_pull_request'>>
  enablePullRequestAutoMerge: Write<[request: PullRequestMergeRequest]>
  disablePullRequestAutoMerge: Write
  markPullRequestReady: Write
  convertPullRequestToDraft: Write
  closePullRequest: Write
  reopenPullRequest: Write
  updatePullRequest: Write<[edit: PullRequestEdit]>
  /** Asks these too. */
  requestPullRequestReviewers: Write<[reviewers: string[]]>
  /** These three show their effect at once and take it back when it is refused. */
  setPullRequestLabels: Write<[labels: string[]]>
  setPullRequestAssignees: Write<[assignees: string[]]>
  setPullRequestReviewers: Write<[reviewers: string[]]>
  commentOnPullRequest: Write<[body: string]>
  updatePullRequestComment: Write<[target: CommentTarget, body: string]>
  deletePullRequestComment: Write<[target: CommentTarget]>
  /** Shown at once; `added` false when the person takes theirs back. */
  togglePullRequestReaction: Write<
    [target: ReactionTarget, content: ReactionContent, options?: { added?: boolean }],
    CommandResult<'toggle_pull_request_reaction'>
  >

  submitPullRequestReview: Write<[submission: ReviewSubmission], void>
  createPullRequestReviewComment: Write<[commitId: string, comment: ReviewLineComment], void>
  /** The thread's id, or that of any of its comments. */
  replyToPullRequestReviewThread: Write<[inReplyTo: ForgeItemId, body: string], void>
  setPullRequestReviewThreadResolved: Write<[threadNodeId: string, resolved: boolean], void>
  /** Marked here at once, and it stays marked here when the forge refuses. */
  setPullRequestFileViewed: Write<[path: string, viewed: boolean], void>
}

/** What is shown, so that the backend keeps it fresh. */
export interface PullRequestDemandOperations {
  registerPullRequestPane: (
    projectId: string,
    number: number,
    families?: readonly PullRequestDataFamily[],
  ) => void
  unregisterPullRequestPane: (
    projectId: string,
    number: number,
    families?: readonly PullRequestDataFamily[],
  ) => void
  reregisterPullRequestPanes: () => Promise<void>
}

/** Pull requests and their reviews. */
export interface PullRequestsOperations
  extends
    ForgeRepoOperations,
    PullRequestReadOperations,
    PullRequestReviewReadOperations,
    PullRequestActionReadOperations,
    PullRequestWriteOperations,
    PullRequestDemandOperations,
    PullRequestCreateOperations,
    CommitChecksOperations,
    BranchStatusOperations {}
