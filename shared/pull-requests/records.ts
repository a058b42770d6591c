import type { ForgeRef } from '../forge-refs.ts'
import type { PullRequestFilter } from './filters.ts'
import type { ForgeItemId } from './item-id.ts'
import type { ReactionSummary } from './reactions.ts'

export type PullRequestState = 'open' | 'closed'
export type ReviewDecision = 'approved' | 'changesRequested' | 'reviewRequired'
export type ChecksStatus = 'passing' | 'failing' | 'pending' | 'none'
export type MergeMethod = 'merge' | 'squash' | 'rebase'

export interface PullRequestLabel {
  name: string
  /** Six hex digits without "#"; empty if unknown. */
  color: string
}
export interface ForgeUser {
  login: string
  avatarUrl?: string | null
}

/** A pull request in a list. Times are in UTC without fractions, and end in "Z". */
export interface PullRequestSummary {
  number: number
  title: string
  state: PullRequestState
  draft: boolean
  merged: boolean
  authorLogin: string | null
  authorAvatarUrl: string | null
  labels: PullRequestLabel[]
  updatedAt: string
  /** The URL identifies the pull request across projects. */
  htmlUrl: string
  repoFullName: string
  /** The following fields are missing if the forge's list doesn't have them. */
  headRef?: string | null
  /** The head is a branch of a fork. */
  isCrossRepository?: boolean
  baseRef?: string | null
  checks?: ChecksStatus | null
  reviewDecision?: ReviewDecision | null
  additions?: number | null
  deletions?: number | null
  changedFiles?: number | null
  commentsCount?: number | null
  unresolvedThreads?: number | null
  mergeable?: boolean | null
}

/** `fetchedAtMs` only increases, so an older list can be ignored. */
export interface PullRequestList extends ForgeRef {
  repoFullName: string
  filter: PullRequestFilter
  pullRequests: PullRequestSummary[]
  /** The forge's rate limit was reached, so this is the previous result. */
  rateLimited: boolean
  fetchedAtMs: number
}

export interface LinkedIssue {
  number: number
  repoFullName: string | null
  state: string | null
  title: string | null
  htmlUrl: string | null
}

export interface PullRequestDetail extends ForgeRef {
  summary: PullRequestSummary
  headSha: string
  headRef: string
  baseRef: string
  /** The branch is in another repository. */
  isCrossRepository: boolean
  /** Null if that repository was deleted. */
  headRepoFullName: string | null
  body: string
  commits: number
  additions: number
  deletions: number
  changedFiles: number
  /** Null while the forge is still checking. */
  mergeable: boolean | null
  /** "clean", "has_hooks", "unstable", "dirty", "behind", "blocked", "draft", "unknown" or another word. */
  mergeableState: string
  /** Login names, without teams. */
  requestedReviewers: string[]
  assignees: string[]
  milestone: { title: string; htmlUrl: string | null } | null
  /** Issues that the merge closes. */
  linkedIssues: LinkedIssue[]
  autoMerge: { mergeMethod: MergeMethod | null; enabledBy: string | null } | null
  createdAt: string
  closedAt: string | null
  mergedAt: string | null
  mergedBy: string | null
  fetchedAtMs: number
}

export interface PullRequestCommit {
  sha: string
  shortSha: string
  subject: string
  messagePreview: string
  messageTooltip: string
  author: string
  committedAt: string
}

const TIMELINE_ITEM_KINDS = [
  'comment',
  'review',
  'committed',
  'labeled',
  'unlabeled',
  'assigned',
  'unassigned',
  'reviewRequested',
  'reviewRequestRemoved',
  'merged',
  'closed',
  'reopened',
  'headRefForcePushed',
  'renamed',
  'milestoned',
  'demilestoned',
  'crossReferenced',
  'readyForReview',
  'convertToDraft',
] as const
export type PullRequestTimelineItemKind = (typeof TIMELINE_ITEM_KINDS)[number]
export type ReviewState = 'approved' | 'changesRequested' | 'commented' | 'dismissed' | 'pending'

/** An entry of the conversation. Each kind has its own fields. */
export interface PullRequestTimelineItem {
  /** Unknown kinds of a forge are shown as an update. */
  kind: PullRequestTimelineItemKind | 'other'
  id: ForgeItemId
  authorLogin: string | null
  authorAvatarUrl: string | null
  createdAt: string | null
  /** Empty for events. */
  body: string
  htmlUrl: string | null
  /** Only for reviews. */
  state?: ReviewState
  /** Only for comments. */
  reactions?: ReactionSummary
  commitSubject?: string
  commitSha?: string
  commitAuthorName?: string | null
  label?: PullRequestLabel
  assignee?: string
  requestedReviewer?: string
  requestedTeam?: string
  fromTitle?: string
  toTitle?: string
  milestoneTitle?: string
  /** The issue or pull request that mentions this one. */
  source?: { repoFullName: string; number: number; htmlUrl: string }
}

/** The conversation, oldest first. */
export interface PullRequestTimelineData extends ForgeRef {
  repoFullName: string
  number: number
  entries: PullRequestTimelineItem[]
  /** Only the newest entries were read. */
  truncated: boolean
  viewerLogin: string | null
  bodyReactions: ReactionSummary | null
  fetchedAtMs: number
}

export interface PullRequestConfirmation {
  title: string
  description: string
  confirmLabel: string
  cancelLabel: string
  confirmColor: 'primary' | 'warning' | 'error'
}

export interface PullRequestActions {
  showMerge: boolean
  canMerge: boolean
  canEnableAutoMerge: boolean
  autoMerge: boolean
  mergeabilityChecking: boolean
  mergeBlockedReason: string | null
  /** Merging only adds it to the merge queue. */
  mergesLater: boolean
  /** The allowed merge methods, the default first. */
  mergeMethods: MergeMethod[]
  mergeConfirmation: PullRequestConfirmation
  deleteBranchOnMergeDefault: boolean
  canDeleteHeadBranch: boolean
  canMarkReady: boolean
  canConvertToDraft: boolean
  canEditMetadata: boolean
  canClose: boolean
  closeConfirmation: PullRequestConfirmation
  canReopen: boolean
}

export interface PullRequestMetadataOptions {
  labels: PullRequestLabel[]
  assignees: ForgeUser[]
  reviewers: ForgeUser[]
}

export interface PullRequestMergeRequest {
  method: MergeMethod
  /** Title and message are empty for a rebase. */
  commitTitle: string
  commitMessage: string
  /** The head that the person saw. With another one the merge is refused. */
  headSha: string
  deleteBranch: boolean
}
/** Contains only changed fields. */
export interface PullRequestEdit {
  title?: string
  body?: string
  base?: string
}

export interface BranchPrStatus extends ForgeRef {
  branch: string
  repoFullName: string
  pullRequest: PullRequestSummary | null
  fetchedAtMs: number
}

export interface SignalledPullRequest {
  number: number
  title: string
  htmlUrl: string
}
/** The pull requests of a project that need the person's attention. */
export interface PullRequestSignals extends ForgeRef {
  projectId: string
  repoFullName: string
  reviewRequested: SignalledPullRequest[]
  checksFailing: SignalledPullRequest[]
  recentReviewEvents: {
    id: string
    kind: 'approved' | 'changesRequested' | 'merged'
    entry: SignalledPullRequest
    atMs: number
  }[]
  fetchedAtMs: number
}
