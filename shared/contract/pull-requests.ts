import type { ForgeItemId } from '../pull-requests/item-id.ts'
import type { ForgeAvailability } from '../pull-requests/availability.ts'
import type { CheckRerunTarget, CommitChecks, PullRequestChecks } from '../pull-requests/checks.ts'
import type {
  PullRequestCheckout,
  PullRequestCheckoutStatus,
  PullRequestCheckoutSyncResult,
  PullRequestSyncMode,
} from '../pull-requests/checkouts.ts'
import type {
  BranchMergePreview,
  CreatedPullRequest,
  PullRequestCreateDraft,
  PullRequestFormDefaults,
} from '../pull-requests/creation.ts'
import type {
  ForgeAccount,
  ForgeAccountCheck,
  ForgeCapabilities,
  ForgeInstanceProbe,
  ForgeOrigin,
  ForgeRepo,
  ForgeRepositoryListing,
  ForgeTokenHint,
  GitHubAuthStatus,
  GitHubDeviceFlow,
  NamedForgeAccount,
} from '../pull-requests/forge-accounts.ts'
import type { PullRequestFilter } from '../pull-requests/filters.ts'
import type { PullRequestName } from '../pull-requests/pull-request-id.ts'
import type {
  PullRequestNews,
  PullRequestPaneDemand,
  PullRequestPollStatus,
} from '../pull-requests/polling.ts'
import type {
  CommentTarget,
  ReactionContent,
  ReactionSummary,
  ReactionTarget,
} from '../pull-requests/reactions.ts'
import type {
  BranchPrStatus,
  ForgeUser,
  PullRequestActions,
  PullRequestCommit,
  PullRequestDetail,
  PullRequestEdit,
  PullRequestList,
  PullRequestMergeRequest,
  PullRequestMetadataOptions,
  PullRequestSignals,
  PullRequestTimelineData,
} from '../pull-requests/records.ts'
import type {
  FoundLine,
  PullRequestDiff,
  PullRequestViewedFiles,
  ReviewLineComment,
  ReviewSubmission,
  ReviewThreadsResult,
  WantedLines,
} from '../pull-requests/reviews.ts'
import type {
  SemanticGroupingRefresh,
  SemanticGroupingRun,
  SemanticSnapshot,
  StoredSemanticGrouping,
} from '../pull-requests/semantic-grouping.ts'
import type { Command } from './define.ts'
import type { GitFileTexts } from './git-records.ts'
import type { GitLinkedWorktree } from './git.ts'

/** A folder of the project. Its remotes determine the forge and the repository. */
interface InProject {
  cwd: string
}
interface OfPullRequest extends InProject, PullRequestName {}
/** Without `forceRefresh`, a recent result may be returned. */
interface MayForce {
  forceRefresh: boolean
}
type Read<Result> = Command<OfPullRequest & MayForce, Result>
/** Returns the changed pull request. Other changes follow as events. */
type Write<Extra = object> = Command<OfPullRequest & Extra, PullRequestDetail>
/** The changed threads follow as an event. */
type ReviewWrite<Extra> = Command<OfPullRequest & Extra, null>

/**
 * Commands fail with a message for the person that says what to do next, and never contains a token. Reads return null if the
 * folder has no repository on a known forge.
 */
export interface PullRequestsCommands {
  list_forge_accounts: Command<null, ForgeAccount[]>
  remove_forge_account: Command<NamedForgeAccount, null>
  /** Sets which projects use an account. They then use no other account at the same forge. */
  set_forge_account_projects: Command<ForgeOrigin & { login: string; projectIds: string[] }, null>
  /** Checks the account's token at the forge. The result is in the account's `error`. */
  validate_forge_account: Command<NamedForgeAccount, ForgeAccount>
  get_forge_token_hint: Command<ForgeOrigin, ForgeTokenHint>
  /** `input` is a host or an address that the person typed. */
  probe_forge_instance: Command<{ forge: string; input: string }, ForgeInstanceProbe>
  check_forge_account: Command<
    { input: ForgeOrigin & { token: string; username?: string } },
    ForgeAccountCheck
  >
  recheck_forge_account: Command<{ checkId: string }, ForgeAccountCheck>
  add_checked_forge_account: Command<{ checkId: string }, null>
  discard_forge_account_check: Command<{ checkId: string }, null>
  get_github_auth_status: Command<MayForce | null, GitHubAuthStatus>
  start_github_device_flow: Command<null, GitHubDeviceFlow>
  /** Returns null until the person has finished the sign-in. */
  poll_github_device_flow: Command<{ deviceCode: string }, GitHubAuthStatus | null>
  sign_out_github: Command<null, null>
  get_forge_capabilities: Command<InProject, ForgeCapabilities | null>
  resolve_forge_repo: Command<InProject, ForgeRepo | null>
  /** Searches for repositories. Without a query, those that changed last are returned. */
  list_forge_repositories: Command<{ query: string | null; limit?: number }, ForgeRepositoryListing>

  list_pull_requests: Command<InProject & MayForce & { filter: PullRequestFilter }, PullRequestList | null>
  get_pull_request: Read<PullRequestDetail | null>
  get_pull_request_timeline: Read<PullRequestTimelineData | null>
  get_pull_request_commits: Read<PullRequestCommit[] | null>
  get_pull_request_checks: Read<PullRequestChecks | null>
  get_pull_request_review_threads: Read<ReviewThreadsResult | null>
  get_pull_request_diff: Read<PullRequestDiff | null>
  get_pull_request_file_diff: Command<
    OfPullRequest & { path: string; previousPath: string | null },
    GitFileTexts
  >
  /** The positions of lines in a later version; null if they can't be determined. */
  find_pull_request_lines: Command<OfPullRequest & WantedLines, FoundLine[] | null>
  get_pull_request_viewed_files: Read<PullRequestViewedFiles | null>
  get_pull_request_actions: Command<OfPullRequest, PullRequestActions | null>
  /** With `text`, people and labels are searched for at the forge, where there may be more than fit into a list. */
  get_pull_request_metadata_options: Command<InProject & { text?: string }, PullRequestMetadataOptions | null>
  get_commit_checks: Command<InProject & MayForce & { sha: string }, CommitChecks | null>
  /** If `branch` is null, returns the status of the current branch. */
  get_git_branch_pr_status: Command<InProject & MayForce & { branch: string | null }, BranchPrStatus | null>

  /** The last known state, without a new request to the forge. If `cwd` is null, that of all projects. */
  get_pull_request_availability: Command<{ cwd: string | null }, ForgeAvailability[]>
  get_pull_request_signals: Command<{ cwd: string | null }, PullRequestSignals[]>
  get_pull_request_poll_status: Command<null, PullRequestPollStatus>
  /** Reads the project's lists again, all with one request. Those that have changed follow as events. */
  refresh_pull_requests: Command<InProject & { filters: PullRequestFilter[] | null }, null>
  /** Reports the lists and pull requests that the page currently shows. Replaces the previous call's data. */
  set_pull_request_demand: Command<{ panes: PullRequestPaneDemand[]; assignedCwds: string[] }, null>

  merge_pull_request: Command<
    OfPullRequest & { request: PullRequestMergeRequest },
    /** Still open if the merge was only queued. */
    { pullRequest: PullRequestDetail; headBranchDeleteError?: string }
  >
  enable_pull_request_auto_merge: Write<{ request: PullRequestMergeRequest }>
  disable_pull_request_auto_merge: Write
  set_pull_request_ready: Write
  convert_pull_request_to_draft: Write
  close_pull_request: Write
  reopen_pull_request: Write
  update_pull_request: Write<{ edit: PullRequestEdit }>
  comment_on_pull_request: Write<{ body: string }>
  /** Drafts of comments, by their place. */
  list_pull_request_comment_drafts: Command<null, Readonly<Record<string, string>>>
  /** Stores the text if the stored one is still `over`. Otherwise, the stored one stays and is returned. */
  update_pull_request_comment_draft: Command<{ key: string; text: string; over: string }, string | null>
  update_pull_request_comment: Write<{ target: CommentTarget; body: string }>
  delete_pull_request_comment: Write<{ target: CommentTarget }>
  /** `labels` are all that the pull request should have. Labels that others added meanwhile are kept. */
  set_pull_request_labels: Write<{ labels: string[] }>
  set_pull_request_assignees: Write<{ assignees: string[] }>
  set_pull_request_reviewers: Write<{ reviewers: string[] }>
  /** Requests these reviewers in addition to the present ones. */
  request_pull_request_reviewers: Write<{ reviewers: string[] }>
  /** Adds the person's reaction, or removes it. */
  toggle_pull_request_reaction: Command<
    OfPullRequest & { target: ReactionTarget; content: ReactionContent },
    { target: ReactionTarget; summary: ReactionSummary }
  >
  rerun_pull_request_check: Command<OfPullRequest & { target: CheckRerunTarget }, PullRequestChecks>

  submit_pull_request_review: ReviewWrite<{ submission: ReviewSubmission }>
  create_pull_request_review_comment: ReviewWrite<{ commitId: string; comment: ReviewLineComment }>
  /** `inReplyTo` is the id of the thread or of one of its comments. */
  reply_to_pull_request_review_thread: ReviewWrite<{ inReplyTo: ForgeItemId; body: string }>
  set_pull_request_review_thread_resolved: ReviewWrite<{ threadNodeId: string; resolved: boolean }>
  /** `commitId` is the newest commit that the person saw. */
  set_pull_request_file_viewed: ReviewWrite<{ path: string; viewed: boolean; commitId: string }>

  /** If `head` is empty, the current branch is used. */
  get_pull_request_form_defaults: Command<InProject & { head: string }, PullRequestFormDefaults | null>
  list_pull_request_reviewer_candidates: Command<InProject & { text?: string }, ForgeUser[]>
  get_git_branch_merge_preview: Command<InProject & { base: string; head: string }, BranchMergePreview | null>
  /** Pushes the branch first if the forge lacks its commits. */
  create_pull_request: Command<InProject & { draft: PullRequestCreateDraft }, CreatedPullRequest>
  /** Null if no agent is available. */
  prepare_pull_request_description: Command<
    { projectId: string; cwd: string; base: string; head: string },
    { agentId: string; model: string | null; cwd: string; prompt: string } | null
  >
  normalize_generated_pull_request_description: Command<
    { raw: string },
    { title: string; body: string } | null
  >

  /** Checks out the branch in the project's folder. Fails if changes would be lost. */
  checkout_pull_request: Command<OfPullRequest, { branch: string; headSha: string }>
  create_pull_request_worktree: Command<
    OfPullRequest & { parentDir: string | null; allowLowDisk?: true },
    GitLinkedWorktree
  >
  get_git_pull_request_sync_status: Command<OfPullRequest, PullRequestCheckoutStatus>
  sync_git_pull_request_checkout: Command<
    OfPullRequest & {
      checkoutPath: string
      kind: PullRequestCheckout['kind']
      mode: PullRequestSyncMode
      /** The number of commits that a reset would discard, as the person has agreed. */
      localAhead?: number
    },
    PullRequestCheckoutSyncResult<GitLinkedWorktree>
  >
  force_push_git_pull_request_checkout: Command<
    OfPullRequest & {
      checkoutPath: string
      expectedHeadSha: string
      /** The number of local commits that would be published, as the person has agreed. */
      localAhead?: number
    },
    PullRequestCheckoutSyncResult<GitLinkedWorktree>
  >

  /**
   * Returns Markdown that shows the file. Requires the capability "attachments.upload". Local files are given by their path,
   * because the window would freeze if it had to send a large file as text.
   */
  upload_forge_attachment: Command<
    InProject &
      Omit<PullRequestName, 'number'> & {
        name: string
        contentType: string
        path: string | null
        dataBase64: string | null
      },
    { markdown: string }
  >
  /** Loads an image or another file from the project's forge, up to 25 MB. */
  fetch_forge_attachment: Command<InProject & { url: string }, { contentType: string; dataBase64: string }>

  get_pull_request_chat: Command<OfPullRequest, { chatThreadId: string | null }>
  /** Links the thread in which the person discusses the pull request. If another one is linked already, that stays. */
  link_ai_thread_to_pull_request_chat: Command<
    OfPullRequest & { threadId: string },
    { chatThreadId: string | null }
  >

  get_pull_request_semantic_groups: Command<OfPullRequest, StoredSemanticGrouping | null>
  get_pull_request_semantic_snapshot: Command<OfPullRequest & { snapshotId: string }, SemanticSnapshot>
  /** Null if no agent is available. */
  start_pull_request_semantic_grouping: Command<OfPullRequest, SemanticGroupingRun | null>
  /** Without `startRun`, no agent is started. */
  refresh_pull_request_semantic_grouping: Command<
    OfPullRequest & { startRun: boolean },
    SemanticGroupingRefresh
  >
  cancel_pull_request_semantic_grouping: Command<{ threadId: string }, null>
  find_pull_request_semantic_grouping_run: Command<
    OfPullRequest,
    { threadId: string; sessionKey: string; viewEpoch: number; revision: number } | null
  >
}

/** A pull request is reported before its checks and comments, so those of an older head can be ignored. */
export interface PullRequestsEvents {
  'forge-accounts:changed': ForgeAccount[]
  /** Null means that the status has to be requested again. */
  'github-auth:changed': GitHubAuthStatus | null
  'git:pr-status': BranchPrStatus
  'git:pull-requests': PullRequestList
  'git:pull-request': PullRequestDetail
  'git:pull-request-checks': PullRequestChecks
  'git:pull-request-timeline': PullRequestTimelineData
  'git:pull-request-review-threads': ReviewThreadsResult
  'git:pull-request-signals': PullRequestSignals
  'git:pull-request-availability': ForgeAvailability
  'git:pull-request-poll-status': PullRequestPollStatus
  'git:pull-request-news': PullRequestNews
  'git:pull-request-comment-draft': { key: string; text: string }
}
