import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { AppState } from '@/model/app/app-state.ts'

/** Git lists them by path: at the end a new one would change places as soon as they are read anew. */
export const addWorktree = (
  known: readonly GitLinkedWorktree[],
  worktree: GitLinkedWorktree,
): GitLinkedWorktree[] => {
  const next = known.findIndex(({ path }) => path > worktree.path)
  return known.toSpliced(next < 0 ? known.length : next, 0, worktree)
}

/** One that the backend has just made stands in the list at once: until that is read anew, it would look as if it were gone. */
export function listNewWorktree(
  { git }: Pick<AppState, 'git'>,
  projectId: string,
  path: string,
  /** It is called after the thread for which it was made, or else after its folder, whose name its branch has too. */
  threadId: string | null = null,
): void {
  const known = git.linkedWorktrees[projectId]
  if (!known || known.some(worktree => worktree.path === path || worktree.folder === path)) return
  git.linkedWorktrees[projectId] = addWorktree(known, {
    path,
    folder: path,
    branch: null,
    headSha: '',
    dirty: false,
    appManaged: true,
    prunable: false,
    targetBranch: null,
    displayName: null,
    awaitingName: threadId !== null,
    threadId,
    pullRequest: null,
    pullRequestRepo: null,
    pullRequestPush: null,
    pullRequestBehind: false,
  })
}
