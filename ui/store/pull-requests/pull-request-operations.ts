import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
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
  WantedLines,
} from '@shared/pull-requests/reviews.ts'
import type { BranchStatusOperations } from './branch-status.ts'
import type { CommitChecksOperations } from './commit-checks.ts'
import type { PullRequestCreateOperations } from './creation.ts'

type Getter<T> = (projectId: string, pullId: PullRequestId) => T | null
/**
 * Sends a request and resolves to the value that is then stored. Never rejects: errors are logged, and the previous value stays.
 */
type Loader<T> = (projectId: string, pullId: PullRequestId, options?: LoadOptions) => Promise<T | null>
/** Changes a pull request at its forge. Rejects with a readable message, also if the project isn't on this device. */
type Write<Extra extends unknown[] = [], Result = PullRequestDetail> = (
  projectId: string,
  pullId: PullRequestId,
  ...extra: Extra
) => Promise<Result>

export interface LoadOptions {
  forceRefresh?: boolean
}

export interface ForgeRepoOperations {
  /** Returns the project's repository on a forge. Undefined until that is known, null if there is none. */
  getForgeRepo: (projectId: string) => ForgeRepo | null | undefined
  getForgeRepoError: (projectId: string) => string | null
  resolveForgeRepo: (projectId: string) => Promise<ForgeRepo | null>
}

export interface PullRequestReadOperations {
  getPullRequests: (projectId: string, filter: PullRequestFilter) => PullRequestList | null
  loadPullRequests: (
    projectId: string,
    filter: PullRequestFilter,
    options?: LoadOptions,
  ) => Promise<PullRequestList | null>
  getPullRequest: Getter<PullRequestDetail>
  loadPullRequest: Loader<PullRequestDetail>
  /** Loads a pull request that will probably be opened next, unless it is loaded already. */
  bringPullRequest: (projectId: string, pullId: PullRequestId) => void
  getPullRequestTimeline: Getter<PullRequestTimelineData>
  loadPullRequestTimeline: Loader<PullRequestTimelineData>
  getPullRequestCommits: Getter<PullRequestCommit[]>
  loadPullRequestCommits: Loader<PullRequestCommit[]>
  getPullRequestChecks: Getter<PullRequestChecks>
  loadPullRequestChecks: Loader<PullRequestChecks>
  rerunPullRequestCheck: Write<[target: CheckRerunTarget], PullRequestChecks>

  /** Whether the forge can be reached for this pull request. Without a number, or if that is unknown, for the project. */
  getPullRequestAvailability: (projectId: string, pullId?: PullRequestId | null) => ForgeAvailability | null
  getPullRequestListAvailability: (projectId: string, filter: PullRequestFilter) => ForgeAvailability | null
  loadPullRequestAvailability: () => Promise<void>
  loadPullRequestPollStatus: () => Promise<void>
  /**
   * Asks the backend to reload lists. The results arrive as events. Without `filters`, all loaded lists of the project are
   * reloaded.
   */
  refreshPullRequests: (projectId: string, options?: { filters?: PullRequestFilter[] }) => Promise<void>
  reloadLoadedPullRequests: () => Promise<void>

  markPullRequestViewed: (projectId: string, pullId: PullRequestId) => void
  markPullRequestsViewed: (items: { projectId: string; pullId: PullRequestId; updatedAt: string }[]) => void
  forgetPullRequestProject: (projectId: string) => void
}

export interface PullRequestReviewReadOperations {
  getPullRequestDiff: Getter<PullRequestDiff>
  getPullRequestDiffError: Getter<string>
  loadPullRequestDiff: Loader<PullRequestDiff>
  /** Loads the complete texts of a changed file. They aren't cached. Resolves with null on failure. */
  loadPullRequestFileDiff: (
    projectId: string,
    pullId: PullRequestId,
    path: string,
    previousPath?: string | null,
  ) => Promise<GitFileTexts | null>
  /** Finds lines of an earlier commit in a later one, and returns their numbers there. Null if they can't be found. */
  findPullRequestLines: (
    projectId: string,
    pullId: PullRequestId,
    wanted: WantedLines,
  ) => Promise<FoundLine[] | null>
  getPullRequestReviewThreads: Getter<ReviewThreadsResult>
  loadPullRequestReviewThreads: Loader<ReviewThreadsResult>
  getPullRequestViewedFiles: Getter<PullRequestViewedFiles>
  loadPullRequestViewedFiles: Loader<PullRequestViewedFiles>
}

export interface PullRequestActionReadOperations {
  getPullRequestActions: Getter<PullRequestActions>
  loadPullRequestActions: (projectId: string, pullId: PullRequestId) => Promise<PullRequestActions | null>
  isPullRequestActionPending: (projectId: string, pullId: PullRequestId) => boolean
  getPullRequestMetadataOptions: (projectId: string) => PullRequestMetadataOptions | null
  /** With a text, adds the people and labels that the forge finds by it. */
  loadPullRequestMetadataOptions: (
    projectId: string,
    text?: string,
  ) => Promise<PullRequestMetadataOptions | null>
}

export interface PullRequestWriteOperations {
  mergePullRequest: Write<[request: PullRequestMergeRequest], CommandResult<'merge_pull_request'>>
  enablePullRequestAutoMerge: Write<[request: PullRequestMergeRequest]>
  disablePullRequestAutoMerge: Write
  markPullRequestReady: Write
  convertPullRequestToDraft: Write
  closePullRequest: Write
  reopenPullRequest: Write
  updatePullRequest: Write<[edit: PullRequestEdit]>
  /** Changes of labels, assignees and reviewers are shown immediately. If the forge refuses one, it is reverted. */
  setPullRequestLabels: Write<[labels: string[]]>
  setPullRequestAssignees: Write<[assignees: string[]]>
  setPullRequestReviewers: Write<[reviewers: string[]]>
  commentOnPullRequest: Write<[body: string]>
  updatePullRequestComment: Write<[target: CommentTarget, body: string]>
  deletePullRequestComment: Write<[target: CommentTarget]>
  /** Adds the user's reaction, or removes it with `added: false`. The change is shown immediately. */
  togglePullRequestReaction: Write<
    [target: ReactionTarget, content: ReactionContent, options?: { added?: boolean }],
    CommandResult<'toggle_pull_request_reaction'>
  >

  submitPullRequestReview: Write<[submission: ReviewSubmission], void>
  createPullRequestReviewComment: Write<[commitId: string, comment: ReviewLineComment], void>
  /** Replies to a thread of comments. `inReplyTo` is the id of the thread or of one of its comments. */
  replyToPullRequestReviewThread: Write<[inReplyTo: ForgeItemId, body: string], void>
  setPullRequestReviewThreadResolved: Write<[threadNodeId: string, resolved: boolean], void>
  /** Marks a file as viewed. The mark is shown immediately, and kept even if the forge refuses it. */
  setPullRequestFileViewed: Write<[path: string, viewed: boolean, commitId: string], void>
}

/** Tells the backend which pull requests are visible, so that it keeps their data up to date. */
export interface PullRequestDemandOperations {
  registerPullRequestPane: (
    projectId: string,
    pullId: PullRequestId,
    families?: readonly PullRequestDataFamily[],
  ) => void
  unregisterPullRequestPane: (
    projectId: string,
    pullId: PullRequestId,
    families?: readonly PullRequestDataFamily[],
  ) => void
  reregisterPullRequestPanes: () => Promise<void>
}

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
