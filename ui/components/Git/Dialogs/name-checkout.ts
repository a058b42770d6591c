/*
 * Names a checkout by the branch of its linked worktree, or by its project if there is no worktree
 * path, match or branch.
 */
import type { Velmora } from '@/store/useVelmora.ts'

export function nameCheckout(
  store: Pick<Velmora, 'getGitLinkedWorktrees' | 'getProjectById'>,
  { projectId, worktreePath }: { projectId: string | null; worktreePath: string | null },
): string | undefined {
  const name = store.getProjectById(projectId)?.name
  if (!projectId || !worktreePath) return name
  const worktree = store.getGitLinkedWorktrees(projectId).find(({ path }) => path === worktreePath)
  return worktree?.branch ?? name
}
