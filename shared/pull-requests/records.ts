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
  /** Six hex digits without "#"; empty when unknown. */
  color: string
}
export interface ForgeUser {
  login: string
  avatarUrl?: string | null
}

/** A pull request as a list shows it. Times are in UTC, to the second, and end in "Z". */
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
  /** Names a pull request across projects. */
  htmlUrl: string
  repoFullName: string
  /** What follows is absent where a forge's list doesn't tell it. */
  headRef?: string | null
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

/** `fetchedAtMs` never goes back: what is older than what one has can be dropped. */
export interface PullRequestList extends ForgeRef {
  repoFullName: string
  filter: PullRequestFilter
  pullRequests: PullRequestSummary[]
  /** The forge had enough of us: this is the last result. */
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
  /** It comes from another repository. */
  isCrossRepository: boolean
  /** Null when that repository is gone. */
  headRepoFullName: string | null
  body: string
  /** How many there are. */
  commits: number
  additions: number
  deletions: number
  changedFiles: number
  /** Null while the forge still works it out. */
  mergeable: boolean | null
  /** "clean", "has_hooks", "unstable", "dirty", "behind", "blocked", "draft", "unknown" or another word. */
  mergeableState: string
  /** Logins; teams are kept by the backend. */
  requestedReviewers: string[]
  assignees: string[]
  milestone: { title: string; htmlUrl: string | null } | null
  /** The issues that it closes. */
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

export const TIMELINE_ITEM_KINDS = [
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

/** One entry of a conversation; each kind fills its own fields. */
export interface PullRequestTimelineItem {
  /** A forge may report kinds that we don't know; they are shown as an update. */
  kind: PullRequestTimelineItemKind | 'other'
  id: ForgeItemId
  authorLogin: string | null
  authorAvatarUrl: string | null
  createdAt: string | null
  /** Empty for events. */
  body: string
  htmlUrl: string | null
  /** Of a review. */
  state?: ReviewState
  /** Of a comment. */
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
  /** What referred to the pull request. */
  source?: { repoFullName: string; number: number; htmlUrl: string }
}

/** The conversation, oldest first. */
export interface PullRequestTimelineData extends ForgeRef {
  repoFullName: string
  number: number
  entries: PullRequestTimelineItem[]
  /** Only the newest part was read. */
  truncated: boolean
  viewerLogin: string | null
  /** Of the description. */
  bodyReactions: ReactionSummary | null
  fetchedAtMs: number
}

/** A question that is put to the person before something is done. */
export interface PullRequestConfirmation {
  title: string
  description: string
  confirmLabel: string
  cancelLabel: string
  confirmColor: 'primary' | 'warning' | 'error'
}

/** What the signed-in person may do with a pull request now. */
export interface PullRequestActions {
  showMerge: boolean
  canMerge: boolean
  canEnableAutoMerge: boolean
  /** Auto-merge is on. */
  autoMerge: boolean
  mergeabilityChecking: boolean
  mergeBlockedReason: string | null
  /** Merged when its turn comes. */
  mergesLater: boolean
  /** Those that the repository allows, the usual one first. */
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
  /** Both are empty for a rebase. */
  commitTitle: string
  commitMessage: string
  /** What the person saw: another head is refused. */
  headSha: string
  deleteBranch: boolean
}
/** Only what changed. */
export interface PullRequestEdit {
  title?: string
  body?: string
  base?: string
}

/** The pull request of a branch. */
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
/** What of a project's pull requests wants the person's attention. */
export interface PullRequestSignals extends ForgeRef {
  projectId: string
  repoFullName: string
  reviewRequested: SignalledPullRequest[]
  /** Of the person's own pull requests. */
  checksFailing: SignalledPullRequest[]
  recentReviewEvents: {
    id: string
    kind: 'approved' | 'changesRequested' | 'merged'
    entry: SignalledPullRequest
    atMs: number
  }[]
  fetchedAtMs: number
}
