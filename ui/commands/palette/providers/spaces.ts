/*
 * Turns the ordered projects, and one choice with a null id for all of them, into palette items
 * that switch the space.
 */
import { projectSpaceKey } from '@/model/workspace/projects/project-spaces.ts'
import { getGoToSpaceShortcutId } from '@/settings/shortcuts/shortcut-commands.ts'
import { buildSystemPaletteItem, type CommandPaletteItem, type PaletteSource } from '../palette-item.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'

/** Lists the projects and "All projects", to show only the tabs of one. The active choice comes last. */
export function buildSpaceItems({ store, kbds }: PaletteSource): CommandPaletteItem[] {
  const active = store.activeSpace.value
  const onRail = store.spaceProjects.value.map(({ id }) => id)
  const spaces = [...orderedProjects(store), { id: null, name: 'All projects' }]
  // The comparison uses 1 for the active choice and 0 for the others. The sort is stable, so the
  // others keep their order.
  return spaces
    .toSorted((a, b) => Number(a.id === active) - Number(b.id === active))
    .map(({ id, name }) => {
      // The shortcut depends on the order of `spaceProjects`, so moving the active choice to the
      // end doesn't change it.
      const command = getGoToSpaceShortcutId(id, onRail)
      return buildSystemPaletteItem({
        id: `space:${projectSpaceKey(id)}`,
        label: name,
        icon: id ? 'folder' : 'layout-grid',
        kbds: command ? kbds(command) : undefined,
        keywords: `switch open project space ${name}`,
        onSelect: () => store.openSpace(id),
      })
    })
}
