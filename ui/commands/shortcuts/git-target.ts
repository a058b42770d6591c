import type { Velmora } from '@/store/useVelmora.ts'
import type { ShortcutTarget } from './shortcut-target.ts'

/** Returns the repository that the active git pane shows. `worktreePath` is null for the project's own folder. */
export function resolveGitPaneRepository(
  { getProjectById }: Pick<Velmora, 'getProjectById'>,
  target: Pick<ShortcutTarget, 'getActiveBinding'>,
): { projectId: string; cwd: string; worktreePath: string | null } | null {
  const binding = target.getActiveBinding()
  if (binding?.kind === 'gitWorktree') {
    const { projectId, worktreePath } = binding
    return { projectId, cwd: worktreePath, worktreePath }
  }
  if (binding?.kind !== 'gitCommit' && binding?.kind !== 'gitCommitGraph') return null
  const { projectId, cwd, kind } = binding
  const isElsewhere = kind === 'gitCommit' && cwd !== getProjectById(projectId)?.path
  return { projectId, cwd, worktreePath: isElsewhere ? cwd : null }
}
/** Returns the project of the active git pane, for commands that only work in the project's own folder. */
export function resolveGitPaneProjectId(
  store: Pick<Velmora, 'getProjectById'>,
  target: Pick<ShortcutTarget, 'getActiveBinding'>,
): string | null {
  const repository = resolveGitPaneRepository(store, target)
  return repository && !repository.worktreePath ? repository.projectId : null
}
