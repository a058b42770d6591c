import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { findFocusedExplorerTree } from './registries.ts'
import type { ShortcutTarget } from './shortcut-target.ts'

/**
 * The repository on which commands act that are for a workspace: that of the explorer's row which has the keyboard, that of
 * the active pane, or else the only one.
 */
export function findWorkspaceRepository(
  { activeSpace, state: { data, git } }: Velmora,
  target: Pick<ShortcutTarget, 'getActivePaneProjectId'>,
): Project | null {
  const known = data.projects.filter(({ id }) => git.repoSnapshots[id])
  const wanted = [
    findFocusedExplorerTree()?.focusedRowProjectId(),
    target.getActivePaneProjectId(),
    activeSpace.value,
  ]
  const found = wanted.flatMap(projectId => known.find(({ id }) => id === projectId) ?? [])
  return found[0] ?? (known.length === 1 ? known[0]! : null)
}
/** The checkout whose commits or changes the active pane shows; a worktree is another folder than the project's own. */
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
/** For commands that only work in the project's own folder. */
export function resolveGitPaneProjectId(
  store: Pick<Velmora, 'getProjectById'>,
  target: Pick<ShortcutTarget, 'getActiveBinding'>,
): string | null {
  const repository = resolveGitPaneRepository(store, target)
  return repository && !repository.worktreePath ? repository.projectId : null
}
