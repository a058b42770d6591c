/*
 * Builds a table of handlers that pass commands of the page straight on to the git process,
 * without work of their own in between. A constant pairs each such command with a task, and the
 * types check each pair while compiling. At run time only the two names are used: a handler gives
 * its task's name and the untouched request to `gitClient` and returns what comes back.
 */
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { Handlers } from '../service.ts'
import { gitClient } from './git-client.ts'
import type { GitTasks } from './git-tasks.ts'

/** Names the tasks of the git process that take what a command of the page sends, and return its answer. */
type TaskFor<N extends CommandName> = {
  /**
   * A task that fits keeps its own name as value, and another one becomes `never`. Indexing with
   * all keys then leaves a union of the fitting names, so a pair whose request or awaited answer
   * doesn't match is a type error in `TASKS`.
   */
  [T in keyof GitTasks]: GitTasks[T] extends (request: CommandPayload<N>) => infer Answer
    ? Awaited<Answer> extends CommandResult<N>
      ? T
      : never
    : never
}[keyof GitTasks]

/** The page's commands that the git process answers by itself, and its task for each. */
const TASKS = {
  get_git_status: 'readStatus',
  get_git_repo_snapshot: 'readRepoSnapshot',
  get_git_worktree: 'readWorktree',
  list_git_branches: 'listBranches',
  list_git_tags: 'listTags',
  list_git_stashes: 'listStashes',
  get_git_main_remote: 'readMainRemote',
  set_git_push_remote: 'setPushRemote',
  get_git_commit_graph: 'readCommitGraph',
  get_git_file_history: 'readFileHistory',
  get_git_blame: 'readBlame',
  list_git_tracked_files: 'listTrackedFiles',
  get_git_ref_diff: 'readRefDiff',
  get_git_commit_diff: 'readCommitDiff',
  get_git_commit_stats: 'readCommitStats',
  get_git_ref_file_diff: 'readRefFile',
  get_git_commit_file_diff: 'readCommitFile',
  get_git_worktree_file_diff: 'readWorktreeFile',
  stage_git_path: 'stagePath',
  unstage_git_path: 'unstagePath',
  toggle_git_hunk_staged: 'toggleHunk',
  revert_git_path: 'discardPath',
  stage_all_git_changes: 'stageAll',
  unstage_all_git_changes: 'unstageAll',
  revert_all_git_changes: 'discardAll',
  amend_last_git_commit: 'amendCommit',
  amend_last_git_commit_message: 'amendCommitMessage',
  undo_last_git_commit: 'undoCommit',
  describe_detached_git_commits: 'describeDetachedCommits',
  foresee_git_change: 'foreseeChange',
  delete_git_branch: 'deleteBranch',
  merge_git_branch: 'mergeBranch',
  rebase_git_branch: 'rebaseBranch',
  cherry_pick_git_commit: 'cherryPickCommit',
  revert_git_commit: 'revertCommit',
  continue_git_operation: 'continueOperation',
  skip_git_operation: 'skipOperation',
  abort_git_operation: 'abortOperation',
  reset_git_branch: 'resetBranch',
  undo_git_reset: 'undoReset',
  create_git_stash: 'createStash',
  apply_git_stash: 'applyStash',
  pop_git_stash: 'popStash',
  drop_git_stash: 'dropStash',
  create_git_tag: 'createTag',
  delete_git_tag: 'deleteTag',
  get_git_conflict_file: 'readConflictFile',
  resolve_git_conflict_file: 'resolveConflictFile',
  get_git_worktree_merge_preview: 'previewWorktreeMerge',
  has_unmerged_git_work: 'hasWorkLeft',
} as const satisfies { [N in CommandName]?: TaskFor<N> }

/**
 * For example, `stage_git_path` gets a handler that calls `gitClient.run('stagePath', request)`.
 * `Object.entries` loses which command belongs to which task, so the request is typed `never`,
 * which suits the parameter of any task. The check of the pairs is thus left to `TASKS`.
 */
export const answeredByGit = (): Handlers =>
  Object.fromEntries(
    Object.entries(TASKS).map(([command, task]) => [
      command,
      (request: never) => gitClient.run(task, request),
    ]),
  )
