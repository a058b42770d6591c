import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { findFocusedExplorerTree } from './registries.ts'
import type { ShortcutTarget } from './shortcut-target.ts'

/**
 * The project on which commands act that are for a workspace: that of the explorer's row which has the keyboard, that of
 * the active pane, that of the space, or else the only one that fits.
 */
export function resolveProjectFromCandidates(
  { activeSpace, state: { data } }: Velmora,
  target: Pick<ShortcutTarget, 'getActivePaneProjectId'>,
  fits: (project: Project) => boolean = () => true,
): Project | null {
  const known = data.projects.filter(fits)
  const wanted = [
    findFocusedExplorerTree()?.focusedRowProjectId(),
    target.getActivePaneProjectId(),
    activeSpace.value,
  ]
  const found = wanted.flatMap(projectId => known.find(({ id }) => id === projectId) ?? [])
  return found[0] ?? (known.length === 1 ? known[0]! : null)
}
