import type { Command } from './define.ts'

/** Another checkout of a repository, in a folder of its own. */
export interface GitLinkedWorktree {
  path: string
  /** Where the project lies in it: a project may be a folder of its repository. */
  folder: string
  /** Null when no branch is checked out there. */
  branch: string | null
  dirty: boolean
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

/** Commands and events of this area. */
export interface GitCommands {
  get_git_status: Command<{ cwd: string }, GitStatus | null>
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

export interface GitEvents {}
