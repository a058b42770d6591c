/*
 * Builds the palette rows that lead to saved screenshots: one that switches the explorer to the
 * Library panel, one for each project, and one for screenshots without a project. The panel row
 * goes through the shortcut dispatcher, so it does the same as its key, while the others open a
 * library pane through the store.
 */
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import { dispatchShortcutAction } from '../../shortcuts/dispatcher.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'

export function buildLibraryItems({ kbds, store }: PaletteSource): CommandPaletteItem[] {
  // A `projectId` of null stands for screenshots without a project and gives the id
  // `library:screenshots:none`.
  const screenshots = (projectId: string | null, name: string): CommandPaletteItem => ({
    id: `library:screenshots:${projectId ?? 'none'}`,
    kind: 'library',
    label: `${name} screenshots`,
    description: 'Open saved screenshots',
    icon: 'i-lucide-library',
    paneOpen: true,
    search: {
      projectId,
      fields: {
        label: `${name} screenshots`,
        description: 'Open saved screenshots',
        context: `library screenshots ${name}`,
        project: name,
      },
    },
    onSelect: () => store.openLibraryContentPaneInDedicatedTab(projectId, `Library · ${name}`),
  })
  // Project rows are listed even if a project has no screenshots, but the “No project” row needs
  // at least one that belongs to none.
  const hasFree = store.state.data.libraryItems.some(
    ({ projectId, type }) => type === 'screenshot' && !projectId,
  )
  return [
    {
      id: 'library:open-panel',
      kind: 'library',
      label: 'Open Library panel',
      description: 'Switch the project explorer to the Library panel',
      icon: 'i-lucide-library',
      kbds: kbds('focusExplorerLibraryTree'),
      search: {
        projectId: null,
        fields: {
          label: 'Open Library panel',
          description: 'Switch the project explorer to the Library panel',
          context: 'library screenshots explorer panel',
        },
      },
      onSelect: () => dispatchShortcutAction('focusExplorerLibraryTree'),
    },
    ...orderedProjects(store).map(({ id, name }) => screenshots(id, name)),
    ...(hasFree ? [screenshots(null, 'No project')] : []),
  ]
}
