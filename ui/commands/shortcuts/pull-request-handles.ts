import { createKeyedRegistry } from './registries.ts'

type Verb = () => boolean

/** Functions of a pull request's pane, and the command that calls each. */
export const pullRequestPaneShortcutActions = {
  nextTab: 'pullRequestNextTab',
  previousTab: 'pullRequestPreviousTab',
  refresh: 'pullRequestDiffRefresh',
  comment: 'pullRequestComment',
  addToAiPrompt: 'pullRequestAddToAiPrompt',
  reviewWithAi: 'pullRequestReviewWithAi',
  addressReviewComments: 'pullRequestAddressReviewComments',
  openOnForge: 'pullRequestOpenOnGitHub',
  merge: 'pullRequestMerge',
  checkOut: 'pullRequestCheckOut',
  checkOutInNewEnvironment: 'pullRequestCheckOutInNewEnvironment',
  edit: 'pullRequestEdit',
  copyLink: 'pullRequestCopyLink',
  nextGroup: 'pullRequestSemanticChangesNextGroup',
  previousGroup: 'pullRequestSemanticChangesPreviousGroup',
  openGroupList: 'pullRequestSemanticChangesOpenGroupList',
} as const
/** Functions for reviewing a pull request, and the command that calls each. */
export const pullRequestReviewShortcutActions = {
  toggleActiveThreadResolved: 'pullRequestReviewToggleThreadResolved',
  replyToActiveThread: 'pullRequestReviewReplyToThread',
  toggleResolvedThreads: 'pullRequestDiffToggleResolvedThreads',
  openCommentsList: 'pullRequestDiffOpenCommentsList',
  submitComment: 'pullRequestReviewSubmitComment',
  approve: 'pullRequestReviewApprove',
  requestChanges: 'pullRequestReviewRequestChanges',
  discardReview: 'pullRequestReviewDiscard',
  sendActiveThreadToAi: 'pullRequestReviewThreadToAi',
  openActiveFileInEditor: 'pullRequestDiffOpenFileInEditor',
} as const
/** Functions for the diff of a pull request, and the command that calls each. */
export const pullRequestDiffShortcutActions = {
  nextFile: 'pullRequestDiffNextFile',
  previousFile: 'pullRequestDiffPreviousFile',
  openFilePicker: 'pullRequestDiffJumpToFile',
  nextHunk: 'pullRequestDiffNextHunk',
  previousHunk: 'pullRequestDiffPreviousHunk',
  toggleActiveFileCollapsed: 'pullRequestDiffToggleFileCollapsed',
  expandAllFiles: 'pullRequestDiffExpandAllFiles',
  collapseAllFiles: 'pullRequestDiffCollapseAllFiles',
  nextThread: 'pullRequestDiffNextThread',
  previousThread: 'pullRequestDiffPreviousThread',
  toggleViewed: 'pullRequestDiffToggleViewed',
} as const

export type PullRequestPaneVerbs = Record<keyof typeof pullRequestPaneShortcutActions, Verb>
export type PullRequestReviewVerbs = Record<keyof typeof pullRequestReviewShortcutActions, Verb>
export type PullRequestDiffVerbs = Record<keyof typeof pullRequestDiffShortcutActions, Verb>

/** Shortcut handlers of a pull request's pane. They return false if there is nothing to do. */
export type PullRequestPaneHandle = PullRequestPaneVerbs &
  PullRequestReviewVerbs &
  PullRequestDiffVerbs & { showsDiff: () => boolean }
export const usePullRequestPaneHandles = createKeyedRegistry<PullRequestPaneHandle>()
