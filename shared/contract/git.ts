import type { Command } from './define.ts'
import type {
  GitBlame,
  GitBranch,
  GitCommitDiff,
  GitCommitGraph,
  GitCommitStats,
  GitFileHistory,
  GitFileTexts,
  GitGraphBranchMode,
  GitRefDiff,
  GitRepoSnapshot,
  GitStash,
  GitTag,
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
  pullRequestPush: unknown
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

/** The pane that shows the command as running meanwhile. */
interface ForPane {
  paneStatusKey?: string
}

/** Commands and events of this area. Paths inside a repository begin at its root. */
export interface GitCommands {
  get_git_status: Command<{ cwd: string }, GitStatus | null>
  /** Null outside of a repository. */
  get_git_repo_snapshot: Command<
    { cwd: string; limit: number; includeCommits?: false; includeBranches?: false },
    GitRepoSnapshot | null
  >
  get_git_worktree: Command<{ cwd: string } & ForPane, GitWorktreeSnapshot | null>
  list_git_branches: Command<{ cwd: string }, GitBranch[]>
  list_git_tags: Command<{ cwd: string }, GitTag[]>
  list_git_stashes: Command<{ cwd: string }, GitStash[]>
  get_git_commit_graph: Command<
    { cwd: string; mode: GitGraphBranchMode; branchRefs: string[]; limit: number } & ForPane,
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
    { cwd: string; base: string; head: string; mergeBase: boolean } & ForPane,
    GitRefDiff | null
  >
  get_git_commit_diff: Command<{ cwd: string; sha: string } & ForPane, GitCommitDiff>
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
  delete_git_worktree: Command<
    { projectCwd: string; worktreePath: string },
    { repoSnapshot: null; worktrees: GitLinkedWorktree[] }
  >
}

export interface GitEvents {
  /** Without `refsChanged` only files changed. */
  'git:worktree-changed': { cwd: string; refsChanged?: boolean }
}
