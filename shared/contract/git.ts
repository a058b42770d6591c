import type { PullRequestPush } from '../pull-requests/checkouts.ts'
import type { Command } from './define.ts'
import type {
  GitBlame,
  GitBranch,
  GitCommitDiff,
  GitCommitGraph,
  GitCommitStats,
  GitConflictFile,
  GitConflictResolution,
  GitFileHistory,
  GitFileTexts,
  GitGraphBranchMode,
  GitHunk,
  GitOperation,
  GitOperationResult,
  GitRefDiff,
  GitRepoSnapshot,
  GitStash,
  GitTag,
  GitWorktreeMergePreview,
  GitWorktreeSnapshot,
} from './git-records.ts'

export type * from './git-records.ts'

/** Another checkout of a repository, in its own folder. */
export interface GitLinkedWorktree {
  path: string
  /** The project's folder in it, as a project can be a subfolder of its repository. */
  folder: string
  /** Null if no branch is checked out. */
  branch: string | null
  headSha: string
  dirty: boolean
  /** Whether Orvo created it, with its own branch. */
  appManaged: boolean
  /** The worktree's folder doesn't exist any more. */
  prunable: boolean
  /** Submodules without files, although the project's own folder has them. Git fetches them into no new worktree. */
  emptySubmodules?: string[]
  targetBranch: string | null
  displayName: string | null
  /** The worktree will get a name when its purpose is known. */
  awaitingName: boolean
  threadId: string | null
  pullRequest: number | null
  pullRequestRepo: string | null
  pullRequestPush: PullRequestPush | null
  pullRequestBehind: boolean
  /** Upstream whose newer commits the work lacks, because the branch on which it began had commits of its own. */
  beganApartFrom?: string
}

export interface GitStatus {
  /** The short commit id if no branch is checked out. */
  branch: string
  dirty: boolean
  ahead: number
  behind: number
  rootPath: string
}

/** The question to the person before work is deleted that exists nowhere else. */
export interface WorktreeDeleteConfirmation {
  title: string
  description: string
  confirmLabel: string
  cancelLabel: string
  confirmColor: 'error'
}

interface InFolder {
  cwd: string
}
/** The predicted result of a change. */
export interface Foreseen {
  conflicts: string[]
}
/** A change of a checkout whose result is predicted. */
export interface ForeseenChange extends InFolder {
  by: 'switch' | 'merge' | 'rebase' | 'cherryPick' | 'stash'
  name: string
  /** The kind of what is checked out: "local", "remote", "tag" or "commit". */
  kind?: string
}
/** With `branch`, the command fails if another one is checked out by now. Null means that none was. */
interface InCheckout extends InFolder {
  branch?: string | null
}
interface LastCommit extends InFolder {
  /** If given, the command fails if an agent has committed since. */
  sha?: string
}
interface CommitMessageTarget {
  agentId: string
  model: string | null
  cwd: string
}
interface Change extends InFolder {
  /** Other files aren't touched, such as those changed since the person was asked. */
  only?: readonly string[]
  /** `fileKey` of each file as the person saw it. If one has changed since, nothing is done. */
  shown?: Readonly<Record<string, string>>
}
interface StagedChange extends Change {
  /** `contentKey` of each staged file as the person saw it. If other text is staged by now, nothing is committed. */
  staged?: Readonly<Record<string, string>>
}
type ChangePath = Command<Change & { path: string }, GitWorktreeSnapshot>
type ChangeAll = Command<Change, GitWorktreeSnapshot>
/** How to combine local commits with those of a remote. */
export interface GitExchange {
  /** Without this, a pull or push that would restore commits which were undone is refused. */
  bringsBack?: boolean
  /** Pulls by a merge, even if the person's settings ask for a rebase. */
  withMerge?: boolean
  /**
   * "waits": new commits of the remote are only merged after the person was asked. "known": merges only those that the person was
   * asked about. "merged": merges without asking, if there are no conflicts.
   */
  news?: 'waits' | 'known' | 'merged'
  /** The number of commits that the person was already asked about. */
  asked?: number
}
type WithRemote = Command<InCheckout & GitExchange & { limit: number }, GitRepoSnapshot | null>
/** With `asked`, fails if that step isn't the current one any more, for example because an agent continued it. */
type ControlOperation = Command<
  InFolder & { asked?: Pick<GitOperation, 'kind' | 'step'> },
  GitOperationResult
>
/** A reset of a branch, with what is needed to undo it. */
export interface GitReset {
  mode: 'soft' | 'mixed' | 'hard'
  /** The branch's last commit before the reset, and that after it. */
  from: string
  to: string
  /** Tree of what was staged before, if the reset has unstaged it. */
  stagedSha: string | null
  /** The stash with the uncommitted changes, if they were stashed first. */
  stashId: string | null
}
type ChangeStash = Command<InFolder & { stashId: string }, GitStash[]>
type ChangeTag = Command<InFolder & { name: string }, GitTag[]>

/** Paths in a repository are relative to its root. */
export interface GitCommands {
  get_git_status: Command<{ cwd: string }, GitStatus | null>
  /** Null outside a repository. */
  get_git_repo_snapshot: Command<
    { cwd: string; limit: number; includeCommits?: false; includeBranches?: false },
    GitRepoSnapshot | null
  >
  get_git_worktree: Command<{ cwd: string }, GitWorktreeSnapshot | null>
  list_git_branches: Command<{ cwd: string }, GitBranch[]>
  list_git_tags: Command<{ cwd: string }, GitTag[]>
  list_git_stashes: Command<{ cwd: string }, GitStash[]>
  /** Lists the names of the remotes, the main one first. */
  list_git_remotes: Command<{ cwd: string }, string[]>
  /** The remote that gets new branches and tags. Null if there is none, or if the person has to choose one. */
  get_git_main_remote: Command<{ cwd: string }, string | null>
  /** The remote to which a branch is pushed. Null if it can't be pushed. */
  get_git_push_remote: Command<{ cwd: string; branch: string }, string | null>
  /** Sets the remote to which a branch is pushed, or all branches if none is named. */
  set_git_push_remote: Command<{ cwd: string; remote: string; branch?: string }, null>
  get_git_commit_graph: Command<
    { cwd: string; mode: GitGraphBranchMode; branchRefs: string[]; limit: number },
    GitCommitGraph
  >
  get_git_file_history: Command<{ cwd: string; path: string; cursor: string | null }, GitFileHistory>
  get_git_blame: Command<
    { cwd: string; path: string; rev: string | null; ignoreWhitespace: boolean },
    GitBlame
  >
  list_git_tracked_files: Command<{ cwd: string; query: string; limit: number }, string[]>
  /** Null if one of the refs doesn't exist. */
  get_git_ref_diff: Command<
    { cwd: string; base: string; head: string; mergeBase: boolean },
    GitRefDiff | null
  >
  get_git_commit_diff: Command<{ cwd: string; sha: string }, GitCommitDiff>
  get_git_commit_stats: Command<{ cwd: string; sha: string }, GitCommitStats>
  get_git_ref_file_diff: Command<
    { cwd: string; baseSha: string; headSha: string; path: string; previousPath: string | null },
    GitFileTexts
  >
  get_git_commit_file_diff: Command<
    { cwd: string; sha: string; path: string; previousPath: string | null },
    GitFileTexts
  >
  /** With `staged`, compares the index with the last commit, otherwise the files with the index. */
  get_git_worktree_file_diff: Command<{ cwd: string; path: string; staged: boolean }, GitFileTexts>
  /** A file, or a folder with everything in it. */
  stage_git_path: ChangePath
  unstage_git_path: ChangePath
  /** Stages a part of a file, or unstages it. */
  toggle_git_hunk_staged: Command<
    InFolder & { path: string; staged: boolean; hunk: GitHunk },
    GitWorktreeSnapshot
  >
  /** Discards changes that aren't staged. */
  revert_git_path: ChangePath
  stage_all_git_changes: ChangeAll
  unstage_all_git_changes: ChangeAll
  revert_all_git_changes: ChangeAll
  /** With `autoStageAll`, everything is committed if nothing is staged. */
  commit_git_changes: Command<
    StagedChange & InCheckout & { message: string; noVerify: boolean; autoStageAll: boolean },
    null
  >
  amend_last_git_commit: Command<StagedChange & LastCommit & { noVerify: boolean }, null>
  amend_last_git_commit_message: Command<
    StagedChange & LastCommit & { message: string; noVerify: boolean },
    null
  >
  /** Drafts of commit messages, by the project's id, or project and worktree. */
  list_git_commit_message_drafts: Command<null, Readonly<Record<string, string>>>
  /** Stores the text if the stored one is still `over`. Otherwise, the stored one stays and is returned. */
  update_git_commit_message_draft: Command<{ key: string; text: string; over: string }, string | null>
  /** The agent that would write the message, so that it can be started early. Null if there is none. */
  get_git_commit_message_generation_target: Command<
    { projectId: string; cwd: string | null },
    CommitMessageTarget | null
  >
  /** Null if nothing has changed. */
  prepare_git_commit_message_generation: Command<
    { projectId: string; cwd: string | null },
    (CommitMessageTarget & { prompt: string; trailer: string | null; snapshot: GitWorktreeSnapshot }) | null
  >
  normalize_generated_git_commit_message: Command<{ raw: string; trailer: string | null }, string>
  /** The changes of the undone commit are staged again. */
  undo_last_git_commit: Command<LastCommit, GitWorktreeSnapshot>
  /** An `unasked` fetch is cancelled when the person starts another action with the remote. */
  fetch_git_repository: Command<InFolder & { limit: number; unasked?: boolean }, GitRepoSnapshot | null>
  pull_git_repository: WithRemote
  pull_git_repository_rebase: WithRemote
  push_git_repository: WithRemote
  sync_git_repository: WithRemote
  checkout_git_reference: Command<
    InFolder & { name: string; kind: string; limit: number },
    GitRepoSnapshot | null
  >
  checkout_git_commit: Command<InFolder & { sha: string }, null>
  create_git_branch: Command<
    InFolder & { name: string; startPoint: string | null; checkout: boolean; limit?: number },
    GitRepoSnapshot | null
  >
  rename_git_branch: Command<InFolder & { oldName: string; newName: string }, GitRepoSnapshot | null>
  publish_git_branch: Command<InFolder & { name: string }, GitRepoSnapshot | null>
  /** Describes the commits that would be lost by leaving a detached head. */
  describe_detached_git_commits: Command<{ cwd: string }, string | null>
  /** Null if git would refuse the change or has nothing to do. */
  foresee_git_change: Command<ForeseenChange, Foreseen | null>
  /** With `sha`, the deletion is only forced if the branch still ends at that commit. */
  delete_git_branch: Command<
    InFolder & { name: string; force: boolean; sha?: string },
    { status: 'deleted' | 'notMerged'; message: string; sha?: string }
  >
  /** With `sha`, fails if somebody has pushed since. */
  delete_git_remote_branch: Command<InFolder & { remote: string; name: string; sha?: string }, null>
  merge_git_branch: Command<InCheckout & { name: string; noFf: boolean }, GitOperationResult>
  rebase_git_branch: Command<InCheckout & { onto: string }, GitOperationResult>
  cherry_pick_git_commit: Command<InCheckout & { sha: string }, GitOperationResult>
  revert_git_commit: Command<InCheckout & { sha: string }, GitOperationResult>
  continue_git_operation: ControlOperation
  skip_git_operation: ControlOperation
  abort_git_operation: ControlOperation
  reset_git_branch: Command<
    InCheckout & {
      sha: string
      mode: GitReset['mode']
      stashFirst: boolean
      /** The last commit that the person saw. */
      head?: string | null
    },
    GitReset
  >
  undo_git_reset: Command<InCheckout & { reset: GitReset }, null>
  create_git_stash: Command<InFolder & { message: string | null; includeUntracked: boolean }, GitStash[]>
  apply_git_stash: ChangeStash
  pop_git_stash: ChangeStash
  drop_git_stash: ChangeStash
  create_git_tag: Command<InFolder & { name: string; sha: string; message: string | null }, GitTag[]>
  delete_git_tag: ChangeTag
  push_git_tag: ChangeTag
  delete_git_remote_tag: ChangeTag
  get_git_conflict_file: Command<InFolder & { path: string }, GitConflictFile | null>
  resolve_git_conflict_file: Command<
    InFolder & { path: string; resolution: GitConflictResolution },
    GitWorktreeSnapshot
  >
  init_git_repository: Command<{ projectId: string }, null>
  /** Cancels actions with a remote. `place` is a folder, a pull request or the address of a clone. */
  stop_git_remote: Command<{ place: string }, null>
  /** Returns the path of the new folder. */
  clone_git_repository: Command<{ url: string; parentDir: string }, string>
  /** Lets git, agents and scripts run in a project that others may have written. */
  trust_git_repository: Command<{ cwd: string }, null>
  list_trust_questions: Command<null, OpenTrustQuestion[]>
  /** `withOthers` also trusts the other projects that the question names. */
  answer_trust_question: Command<{ id: string; isTrusted: boolean; withOthers?: boolean }, null>
  /** Reports changes until the lease is returned, or hasn't been renewed for 90 seconds. */
  watch_git_worktree: Command<{ cwd: string; leaseId: string }, null>
  unwatch_git_worktree: Command<{ cwd: string; leaseId: string }, null>
  list_git_worktrees: Command<{ cwd: string }, GitLinkedWorktree[]>
  create_git_worktree: Command<
    {
      cwd: string
      threadId: string | null
      nameHint: string | null
      targetBranch?: string | null
      parentDir: string | null
      allowLowDisk?: true
    },
    GitLinkedWorktree
  >
  set_git_worktree_name: Command<
    { projectCwd: string; worktreePath: string; name: string; onlyIfUnnamed: boolean },
    GitLinkedWorktree | null
  >
  get_git_worktree_delete_confirmation: Command<
    { projectCwd: string; worktreePath: string },
    WorktreeDeleteConfirmation | null
  >
  /** `unasked` means that the person wasn't asked. The deletion then fails if work would be lost. */
  delete_git_worktree: Command<
    { projectCwd: string; worktreePath: string; unasked?: boolean },
    { repoSnapshot: null; worktrees: GitLinkedWorktree[] }
  >
  get_git_worktree_merge_preview: Command<
    { projectCwd: string; worktreePath: string; targetBranch: string },
    GitWorktreeMergePreview
  >
  /** Whether a worktree has work that is neither in its target branch nor in the project's folder. */
  has_unmerged_git_work: Command<
    { cwd: string; headSha: string; targetBranch: string | null; worktreePath: string },
    boolean
  >
  /** Whether the merge would change files where the target branch is checked out. */
  would_merge_git_worktree: Command<
    {
      projectCwd: string
      worktreePath: string
      targetBranch: string
      message: string
      only?: readonly string[]
      shown?: Readonly<Record<string, string>>
    },
    boolean
  >
  /** Deletes the worktree if everything in it was merged, unless `keepWorktree` is set. */
  merge_git_worktree: Command<
    {
      projectCwd: string
      worktreePath: string
      targetBranch: string
      message: string
      autoStageAll: boolean
      /** The merge fails if there are uncommitted changes in other files. */
      only?: readonly string[]
      /** The `fileKey` of each file that the person saw. The merge fails if one has changed since. */
      shown?: Readonly<Record<string, string>>
      keepWorktree: boolean
    },
    {
      repoSnapshot: GitRepoSnapshot | null
      worktrees: GitLinkedWorktree[]
      /** Why the worktree couldn't be deleted. */
      kept: string | null
    }
  >
}

/** Question if files that others may have written may run. A program waits for the answer. */
export interface OpenTrustQuestion {
  id: string
  /** Tells whose files these are, such as "pull request #12 from alice/shop". Null for a whole project. */
  fork: string | null
  /** Name of the project or folder. */
  name: string
  /** New MCP servers in the project's files, if this asks whether an agent may start them. */
  servers: readonly string[]
  /** Names of all other projects for which the person hasn't answered yet, if this is about one. */
  others: string[]
}

export interface GitEvents {
  /** Without `refsChanged`, only files changed. */
  'git:worktree-changed': { cwd: string; refsChanged?: boolean }
  /** All questions that are open now. */
  'git:trust-questions': { questions: OpenTrustQuestion[] }
  'git:commit-message-draft': { key: string; text: string }
}
