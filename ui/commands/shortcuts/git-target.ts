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
/** The project whose commits or changes the active pane shows. */
export function resolveGitPaneProjectId(
  { getProjectById }: Pick<Velmora, 'getProjectById'>,
  target: Pick<ShortcutTarget, 'getActiveBinding'>,
): string | null {
  const binding = target.getActiveBinding()
  if (binding?.kind !== 'gitCommit' && binding?.kind !== 'gitCommitGraph') return null
  // Its commands work in the project's own folder, and a pane may show the changes of another one.
  const isElsewhere = binding.kind === 'gitCommit' && binding.cwd !== getProjectById(binding.projectId)?.path
  return isElsewhere ? null : binding.projectId
}
