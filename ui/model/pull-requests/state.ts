import type { Failure } from '@shared/errors.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import type { CommitChecks, PullRequestChecks } from '@shared/pull-requests/checks.ts'
import type { BranchMergePreview, PullRequestFormDefaults } from '@shared/pull-requests/creation.ts'
import type { ForgeCapabilities, ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestPollStatus } from '@shared/pull-requests/polling.ts'
import type {
  BranchPrStatus,
  ForgeUser,
  PullRequestActions,
  PullRequestCommit,
  PullRequestDetail,
  PullRequestList,
  PullRequestMetadataOptions,
  PullRequestSignals,
  PullRequestTimelineData,
} from '@shared/pull-requests/records.ts'
import type {
  PullRequestDiff,
  PullRequestViewedFiles,
  ReviewThreadsResult,
} from '@shared/pull-requests/reviews.ts'

export interface PullRequestCreateModalState {
  open: boolean
  projectId: string | null
  /** The project's folder or a linked worktree. */
  cwd: string | null
  defaults: PullRequestFormDefaults | null
  defaultsError: string | null
  /** Null until loaded. */
  reviewerCandidates: ForgeUser[] | null
  previewsByKey: Record<string, BranchMergePreview | null>
  loadingPreviewKeys: Set<string>
  loadingDefaults: boolean
  submitting: boolean
}
export function defaultPullRequestCreateState(): PullRequestCreateModalState {
  return {
    open: false,
    projectId: null,
    cwd: null,
    defaults: null,
    defaultsError: null,
    reviewerCandidates: null,
    previewsByKey: {},
    loadingPreviewKeys: new Set(),
    loadingDefaults: false,
    submitting: false,
  }
}

/**
 * Cached data from the backend. Pull requests have the key `pullRequestKey`, lists `projectScopedKey` with their filter. Keys
 * contain the project, because several projects may have the same repository. The `loading…` sets contain the keys of running
 * requests.
 */
export interface PullRequestsState {
  listsByKey: Record<string, PullRequestList>
  detailsByKey: Record<string, PullRequestDetail>
  /** Null if the project has no repository on a known forge, absent until read. */
  forgeRepoByProjectId: Record<string, ForgeRepo | null>
  forgeRepoErrorByProjectId: Record<string, string>
  /** Null allows everything; absent until read. */
  forgeCapabilitiesByCwd: Record<string, ForgeCapabilities | null>
  /** Keyed by a pull request's or list's key, or by project id. */
  availabilityByKey: Record<string, ForgeAvailability>
  pollStatus: PullRequestPollStatus | null
  timelinesByKey: Record<string, PullRequestTimelineData>
  commitsByKey: Record<string, PullRequestCommit[]>
  checksByKey: Record<string, PullRequestChecks>
  diffsByKey: Record<string, PullRequestDiff>
  diffErrorsByKey: Record<string, Failure>
  reviewThreadsByKey: Record<string, ReviewThreadsResult>
  viewedFilesByKey: Record<string, PullRequestViewedFiles>
  actionsByKey: Record<string, PullRequestActions>
  metadataOptionsByProjectId: Record<string, PullRequestMetadataOptions>
  signalsByProjectId: Record<string, PullRequestSignals>
  /** Keyed by project id and commit hash. */
  commitChecksByKey: Record<string, CommitChecks>
  /** Keyed by project id and branch. */
  branchStatusesByKey: Record<string, BranchPrStatus>
  loadingListKeys: Set<string>
  loadingDetailKeys: Set<string>
  loadingTimelineKeys: Set<string>
  loadingCommitsKeys: Set<string>
  loadingChecksKeys: Set<string>
  loadingDiffKeys: Set<string>
  loadingReviewThreadKeys: Set<string>
  pendingActionKeys: Set<string>
  createModal: PullRequestCreateModalState
}

export interface PullRequestsAreaState {
  pullRequests: PullRequestsState
}

export function defaultPullRequestsAreaState(): PullRequestsAreaState {
  return {
    pullRequests: {
      listsByKey: {},
      detailsByKey: {},
      forgeRepoByProjectId: {},
      forgeRepoErrorByProjectId: {},
      forgeCapabilitiesByCwd: {},
      availabilityByKey: {},
      pollStatus: null,
      timelinesByKey: {},
      commitsByKey: {},
      checksByKey: {},
      diffsByKey: {},
      diffErrorsByKey: {},
      reviewThreadsByKey: {},
      viewedFilesByKey: {},
      actionsByKey: {},
      metadataOptionsByProjectId: {},
      signalsByProjectId: {},
      commitChecksByKey: {},
      branchStatusesByKey: {},
      loadingListKeys: new Set(),
      loadingDetailKeys: new Set(),
      loadingTimelineKeys: new Set(),
      loadingCommitsKeys: new Set(),
      loadingChecksKeys: new Set(),
      loadingDiffKeys: new Set(),
      loadingReviewThreadKeys: new Set(),
      pendingActionKeys: new Set(),
      createModal: defaultPullRequestCreateState(),
    },
  }
}
