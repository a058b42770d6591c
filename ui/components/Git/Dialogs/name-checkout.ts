import type { Velmora } from '@/store/useVelmora.ts'

/** What a dialog calls the place that it is about: the project, or the branch of one of its worktrees. */
export function nameCheckout(
  store: Pick<Velmora, 'getGitLinkedWorktrees' | 'getProjectById'>,
  { projectId, worktreePath }: { projectId: string | null; worktreePath: string | null },
): string | undefined {
  const name = store.getProjectById(projectId)?.name
  if (!projectId || !worktreePath) return name
  const worktree = store.getGitLinkedWorktrees(projectId).find(({ path }) => path === worktreePath)
  return worktree?.branch ?? name
}
