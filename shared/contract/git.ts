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

/** Another checkout of a repository, in a folder of its own. */
export interface GitLinkedWorktree {
  path: string
  /** Where the project lies in it: a project may be a folder of its repository. */
  folder: string
  /** Null when no branch is checked out there. */
  branch: string | null
  headSha: string
  dirty: boolean
  /** It was made by this program, with a branch of its own. */
  appManaged: boolean
  /** Its folder is gone. */
  prunable: boolean
  targetBranch: string | null
  displayName: string | null
  /** It waits for a name that fits its work. */
  awaitingName: boolean
  threadId: string | null
  pullRequest: number | null
  pullRequestRepo: string | null
  pullRequestPush: PullRequestPush | null
  pullRequestBehind: boolean
}

/** Where a checkout stands. */
export interface GitStatus {
  /** The start of the commit's id when no branch is checked out. */
  branch: string
  dirty: boolean
  ahead: number
  behind: number
  rootPath: string
}

/** Asked before work is deleted that is nowhere else. */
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
/** What would come of it. */
export interface Foreseen {
  conflicts: string[]
}
/** What somebody is about to do with a checkout. */
export interface ForeseenChange extends InFolder {
  by: 'switch' | 'merge' | 'rebase' | 'cherryPick' | 'stash'
  name: string
  /** Of what is switched to: "local", "remote", "tag" or "commit". */
  kind?: string
}
/** Of a branch only as long as it is checked out (null: none): another may be there since the person was asked. */
interface InCheckout extends InFolder {
  branch?: string | null
}
interface LastCommit extends InFolder {
  /** The one that is meant: an agent may have committed since. */
  sha?: string
}
interface CommitMessageTarget {
  agentId: string
  model: string | null
  cwd: string
}
/** With `only`, only these files: what was written since the person was asked stays as it is. */
type Change = InFolder & { only?: readonly string[] }
type ChangePath = Command<Change & { path: string }, GitWorktreeSnapshot>
type ChangeAll = Command<Change, GitWorktreeSnapshot>
/** How what a remote has is taken in. */
export interface GitExchange {
  /** Without it, it is refused where it would bring back what was taken back, here or at the remote. */
  bringsBack?: boolean
  /**
   * New commits of the remote wait until the person was asked; then only those are taken in that they were asked about. Where
   * nobody is there to be asked, only what merges without conflicts.
   */
  news?: 'waits' | 'known' | 'merged'
  /** Of how many they were asked already: only more than these wait. */
  asked?: number
}
type WithRemote = Command<InCheckout & GitExchange & { limit: number }, GitRepoSnapshot | null>
/** With `asked` only as long as that waits there: an agent may have settled it since, and come to the next. */
type ControlOperation = Command<
  InFolder & { asked?: Pick<GitOperation, 'kind' | 'step'> },
  GitOperationResult
>
type ChangeStash = Command<InFolder & { stashId: string }, GitStash[]>
type ChangeTag = Command<InFolder & { name: string }, GitTag[]>

/** Commands and events of this area. Paths inside a repository begin at its root. */
export interface GitCommands {
  get_git_status: Command<{ cwd: string }, GitStatus | null>
  /** Null outside of a repository. */
  get_git_repo_snapshot: Command<
    { cwd: string; limit: number; includeCommits?: false; includeBranches?: false },
    GitRepoSnapshot | null
  >
  get_git_worktree: Command<{ cwd: string }, GitWorktreeSnapshot | null>
  list_git_branches: Command<{ cwd: string }, GitBranch[]>
  list_git_tags: Command<{ cwd: string }, GitTag[]>
  list_git_stashes: Command<{ cwd: string }, GitStash[]>
  /** First the one to which new branches and tags go. */
  list_git_remotes: Command<{ cwd: string }, string[]>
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
  /** Null when one of the refs doesn't exist. */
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
  /** With `staged` the index against the commit, else the files against the index. */
  get_git_worktree_file_diff: Command<{ cwd: string; path: string; staged: boolean }, GitFileTexts>
  /** A file, or a folder with all that is in it. */
  stage_git_path: ChangePath
  unstage_git_path: ChangePath
  /** Stages a part of a file, or takes it back when it is staged. */
  toggle_git_hunk_staged: Command<
    InFolder & { path: string; staged: boolean; hunk: GitHunk },
    GitWorktreeSnapshot
  >
  /** Back to what is staged or committed. */
  revert_git_path: ChangePath
  stage_all_git_changes: ChangeAll
  unstage_all_git_changes: ChangeAll
  revert_all_git_changes: ChangeAll
  /** With `autoStageAll` everything is committed, unless something is staged. */
  commit_git_changes: Command<
    Change & InCheckout & { message: string; noVerify: boolean; autoStageAll: boolean },
    null
  >
  amend_last_git_commit: Command<LastCommit & { noVerify: boolean }, null>
  amend_last_git_commit_message: Command<LastCommit & { message: string; noVerify: boolean }, null>
  /** What is written for next commits, by the project, or the project and its worktree. */
  list_git_commit_message_drafts: Command<null, Readonly<Record<string, string>>>
  /** Answers what stands there, and stays, where that isn't the text `over` which the page has changed. */
  update_git_commit_message_draft: Command<{ key: string; text: string; over: string }, string | null>
  /** Who would write the message, so that they can be made ready; null when nobody can. */
  get_git_commit_message_generation_target: Command<
    { projectId: string; cwd: string | null },
    CommitMessageTarget | null
  >
  /** Null when nothing has changed. */
  prepare_git_commit_message_generation: Command<
    { projectId: string; cwd: string | null },
    (CommitMessageTarget & { prompt: string; trailer: string | null; snapshot: GitWorktreeSnapshot }) | null
  >
  normalize_generated_git_commit_message: Command<{ raw: string; trailer: string | null }, string>
  /** What the commit held is staged again. */
  undo_last_git_commit: Command<LastCommit, GitWorktreeSnapshot>
  /** One that nobody has asked for ends when somebody asks for more. */
  fetch_git_repository: Command<InFolder & { limit: number; unasked?: boolean }, GitRepoSnapshot | null>
  pull_git_repository: WithRemote
  pull_git_repository_rebase: WithRemote
  push_git_repository: WithRemote
  sync_git_repository: WithRemote
  push_git_worktree: Command<InFolder & { bringsBack?: boolean }, null>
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
  /** The commits that only a checkout without a branch holds, in words. */
  describe_detached_git_commits: Command<{ cwd: string }, string | null>
  /** Null where git would refuse it, or has nothing to do. */
  foresee_git_change: Command<ForeseenChange, Foreseen | null>
  /** With `sha` it is forced only as long as the branch ends there: what came since was never asked about. */
  delete_git_branch: Command<
    InFolder & { name: string; force: boolean; sha?: string },
    { status: 'deleted' | 'notMerged'; message: string; sha?: string }
  >
  /** With `sha` only as long as nobody has pushed since. */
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
      mode: 'soft' | 'mixed' | 'hard'
      stashFirst: boolean
      /** The last commit that the person knows of. */
      head?: string | null
    },
    null
  >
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
  /**
   * Ends what waits for a remote: in a folder whatever a person sent there, for a pull request what fetches or pushes its
   * commits, and the clone of an address.
   */
  stop_git_remote: Command<{ place: string }, null>
  /** Tells the path of the new folder. */
  clone_git_repository: Command<{ url: string; parentDir: string }, string>
  /** The settings by which Git would start programs. They may hold passwords, so no summary has them. */
  list_untrusted_git_programs: Command<{ cwd: string }, string[]>
  /** Lets Git start what the settings name that the person has read, as long as they stay the same. */
  trust_git_programs: Command<{ cwd: string; programs: string[] }, null>
  /** Reports changes there until the lease is given back or wasn't renewed for 90 seconds. */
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
  /** Where the person wasn't asked, it goes only as long as nothing is lost. */
  delete_git_worktree: Command<
    { projectCwd: string; worktreePath: string; unasked?: boolean },
    { repoSnapshot: null; worktrees: GitLinkedWorktree[] }
  >
  get_git_worktree_merge_preview: Command<
    { projectCwd: string; worktreePath: string; targetBranch: string },
    GitWorktreeMergePreview
  >
  /** Whether a worktree has work that neither its target branch nor the project's folder has. */
  has_unmerged_git_work: Command<
    { cwd: string; headSha: string; targetBranch: string | null; worktreePath: string },
    boolean
  >
  /** Whether files would change where the branch is checked out. */
  would_merge_git_worktree: Command<
    {
      projectCwd: string
      worktreePath: string
      targetBranch: string
      message: string
      only?: readonly string[]
    },
    boolean
  >
  /** The worktree goes when all that it held is merged, unless it is to be kept. */
  merge_git_worktree: Command<
    {
      projectCwd: string
      worktreePath: string
      targetBranch: string
      message: string
      autoStageAll: boolean
      /** What else isn't committed refuses the merge. */
      only?: readonly string[]
      keepWorktree: boolean
    },
    {
      repoSnapshot: GitRepoSnapshot | null
      worktrees: GitLinkedWorktree[]
      /** Why the worktree is still there, though it was to go. */
      kept: string | null
    }
  >
}

export interface GitEvents {
  /** Without `refsChanged` only files changed. */
  'git:worktree-changed': { cwd: string; refsChanged?: boolean }
  'git:commit-message-draft': { key: string; text: string }
}
