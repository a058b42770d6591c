import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import type { Velmora } from '../useVelmora.ts'
import { openProjectCommitPane } from './open-project-commit-pane.ts'

export interface ThreadCheckout {
  project: Project
  /** The worktree in which the thread works. Null if it works in the project's own folder. */
  worktree: GitLinkedWorktree | null
}

export function findThreadCheckout(
  store: Pick<Velmora, 'getGitLinkedWorktreeForPath' | 'getProjectById' | 'getProjectForCwd'>,
  {
    cwd,
    projectRootPath,
    target,
  }: Pick<PageAiSession, 'cwd' | 'projectRootPath'> & Partial<Pick<PageAiSession, 'target'>>,
): ThreadCheckout | null {
  // The thread's new worktree hasn't been created yet.
  if (!cwd || (target === 'newWorktree' && cwd === projectRootPath)) return null
  const linked = store.getGitLinkedWorktreeForPath(cwd)
  const project = linked
    ? store.getProjectById(linked.projectId)
    : store.getProjectForCwd(projectRootPath ?? cwd)
  // The thread's folder is a worktree that isn't known yet or was deleted. The changes in the project's own folder aren't the
  // thread's.
  if (!project || (!linked && !isPathInside(cwd, project.path))) return null
  return { project, worktree: linked?.worktree ?? null }
}

export const openCheckoutChanges = (store: Velmora, { project, worktree }: ThreadCheckout): Promise<void> =>
  openProjectCommitPane(store, project, worktree ? worktreeEnvId(worktree.path) : undefined)
