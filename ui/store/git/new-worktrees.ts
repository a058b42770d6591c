import type { AppState } from '@/model/app/app-state.ts'

/** One that the backend has just made stands in the list at once: until that is read anew, it would look as if it were gone. */
export function listNewWorktree({ git }: Pick<AppState, 'git'>, projectId: string, path: string): void {
  const known = git.linkedWorktrees[projectId]
  if (!known || known.some(worktree => worktree.path === path || worktree.folder === path)) return
  git.linkedWorktrees[projectId] = [
    ...known,
    {
      path,
      folder: path,
      branch: null,
      headSha: '',
      dirty: false,
      appManaged: true,
      prunable: false,
      targetBranch: null,
      displayName: null,
      awaitingName: true,
      threadId: null,
      pullRequest: null,
      pullRequestRepo: null,
      pullRequestPush: null,
      pullRequestBehind: false,
    },
  ]
}
