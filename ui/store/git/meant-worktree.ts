import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import { worktreeEnvId } from '@shared/project-envs.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import type { Velmora } from '../useVelmora.ts'

/**
 * The worktree on which a git command acts when it is started in a pane: the one in which the pane's agent or terminal works, or
 * whose changes it shows. Null for the project's own folder.
 */
export function findMeantWorktree(
  store: Pick<Velmora, 'getGitLinkedWorktrees' | 'getPaneEnvLocation'>,
  projectId: string,
  pane: PaneAddress | null,
): GitLinkedWorktree | null {
  const place = pane && store.getPaneEnvLocation(pane.tabId, pane.paneId)
  if (place?.projectId !== projectId) return null
  const isThere = ({ path }: GitLinkedWorktree) => worktreeEnvId(path) === place.envId
  return store.getGitLinkedWorktrees(projectId).find(isThere) ?? null
}
