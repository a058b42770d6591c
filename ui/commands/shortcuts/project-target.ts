import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { findFocusedExplorerTree } from './registries.ts'
import type { ShortcutTarget } from './shortcut-target.ts'

/**
 * Returns the active project for a keyboard command; `getPaletteProjectId` does so for the palette. It is that of the focused
 * explorer row, of the active pane, the one whose tabs are shown, or the only one for which `fits` is true.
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
