import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { palette } from './palette/palette-store.ts'
import { findFocusedExplorerTree } from './shortcuts/registries.ts'
import { createShortcutTarget } from './shortcuts/shortcut-target.ts'

/**
 * Returns the active project, on which keyboard commands, the palette and the assistant act if none is named: that of the focused
 * explorer row, of the active pane, the one whose tabs are shown, or the only one for which `fits` is true. In the inbox, it is the
 * project of the selected item, because rows and panes are hidden there.
 */
export function resolveProjectFromCandidates(
  store: Velmora,
  fits: (project: Project) => boolean = () => true,
): Project | null {
  const { data, inboxPaneId, inboxPreview } = store.state
  const known = data.projects.filter(fits)
  const wanted = store.inboxOpen.value
    ? [store.getProjectForBinding(store.getPaneBinding(inboxPaneId ?? inboxPreview?.tab.root?.id ?? ''))?.id]
    : [
        // The open palette has the focus itself, and remembers the row that had it.
        palette.open ? palette.rowProjectId : findFocusedExplorerTree()?.focusedRowProjectId(),
        createShortcutTarget(store).getActivePaneProjectId(),
        store.activeSpace.value,
      ]
  const found = wanted.flatMap(projectId => known.find(({ id }) => id === projectId) ?? [])
  return found[0] ?? (known.length === 1 ? known[0]! : null)
}
export const getPaletteProjectId = (store: Velmora): string | null =>
  resolveProjectFromCandidates(store)?.id ?? null
