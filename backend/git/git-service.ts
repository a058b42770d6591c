import type { Backend, Service } from '../service.ts'
import { gitClient } from './git-client.ts'
import { LinkedWorktrees } from './linked-worktrees.ts'

/** The repositories of projects. */
export function createGitService(backend: Backend): Service {
  const worktrees = new LinkedWorktrees(backend)
  gitClient.onWorktreeChange = change => backend.emit('git:worktree-changed', change)
  return {
    handlers: {
      get_git_status: ({ cwd }) => gitClient.run('readStatus', { cwd }),
      get_git_repo_snapshot: request => gitClient.run('readRepoSnapshot', request),
      get_git_worktree: ({ cwd }) => gitClient.run('readWorktree', { cwd }),
      list_git_branches: ({ cwd }) => gitClient.run('listBranches', { cwd }),
      list_git_tags: ({ cwd }) => gitClient.run('listTags', { cwd }),
      list_git_stashes: ({ cwd }) => gitClient.run('listStashes', { cwd }),
      get_git_commit_graph: request => gitClient.run('readCommitGraph', request),
      get_git_file_history: request => gitClient.run('readFileHistory', request),
      get_git_blame: request => gitClient.run('readBlame', request),
      list_git_tracked_files: request => gitClient.run('listTrackedFiles', request),
      get_git_ref_diff: request => gitClient.run('readRefDiff', request),
      get_git_commit_diff: request => gitClient.run('readCommitDiff', request),
      get_git_commit_stats: request => gitClient.run('readCommitStats', request),
      get_git_ref_file_diff: request => gitClient.run('readRefFile', request),
      get_git_commit_file_diff: request => gitClient.run('readCommitFile', request),
      get_git_worktree_file_diff: request => gitClient.run('readWorktreeFile', request),
      watch_git_worktree: lease => gitClient.run('watchWorktree', lease),
      unwatch_git_worktree: lease => gitClient.run('unwatchWorktree', lease),
      list_git_worktrees: ({ cwd }) => worktrees.list(cwd),
      create_git_worktree: request => worktrees.create(request),
      set_git_worktree_name: ({ projectCwd, worktreePath, name, onlyIfUnnamed }) =>
        worktrees.rename(projectCwd, worktreePath, name, onlyIfUnnamed),
      get_git_worktree_delete_confirmation: ({ projectCwd, worktreePath }) =>
        worktrees.confirmRemoval(projectCwd, worktreePath),
      async delete_git_worktree({ projectCwd, worktreePath }) {
        return { repoSnapshot: null, worktrees: await worktrees.remove(projectCwd, worktreePath) }
      },
    },
    close: () => gitClient.close(),
  }
}
