import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { AppState } from '@/model/app/app-state.ts'

/** Inserts a worktree into the list, sorted by path as in git. Otherwise it would move at the next refresh. */
export const addWorktree = (
  known: readonly GitLinkedWorktree[],
  worktree: GitLinkedWorktree,
): GitLinkedWorktree[] => {
  const next = known.findIndex(({ path }) => path > worktree.path)
  return known.toSpliced(next < 0 ? known.length : next, 0, worktree)
}

/** Adds a worktree that the backend has just created to the list. Until the next refresh, it would otherwise count as deleted. */
export function listNewWorktree(
  { git }: Pick<AppState, 'git'>,
  projectId: string,
  path: string,
  /** The thread that gives the worktree its name. Without one, the worktree and its branch are named after the folder. */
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
