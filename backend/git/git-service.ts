import type { Backend, Service } from '../service.ts'
import { gitClient } from './git-client.ts'
import { LinkedWorktrees } from './linked-worktrees.ts'

/** The repositories of projects. */
export function createGitService(backend: Backend): Service {
  const worktrees = new LinkedWorktrees(backend)
  return {
    handlers: {
      get_git_status: ({ cwd }) => gitClient.run('readStatus', { cwd }),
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
