import { getGoToSpaceShortcutId } from '@/settings/shortcuts/shortcut-commands.ts'
import type { PaletteSource } from '../palette-groups.ts'
import type { PaletteGroup, PaletteItem } from '../palette-item.ts'

/** The projects that the explorer can show alone, and all of them; the one that is shown stands last. */
export function buildSpaceGroups({ store, kbds }: PaletteSource): PaletteGroup[] {
  const active = store.activeSpace.value
  const projects = store.spaceProjects.value
  const spaces = [...projects, ...store.hiddenSpaceProjects.value].map(({ id, name }) => ({ id, name }))
  const items = [...spaces, { id: null, name: 'All projects' }]
    .toSorted((a, b) => Number(a.id === active) - Number(b.id === active))
    .map(({ id, name }): PaletteItem => {
      const command = getGoToSpaceShortcutId(
        id,
        projects.map(project => project.id),
      )
      return {
        id: `space:${id ?? 'all'}`,
        label: name,
        icon: id ? 'i-lucide-folder' : 'i-lucide-layout-grid',
        kbds: command ? kbds(command) : undefined,
        fields: { context: `switch open project space ${name}` },
        onSelect: () => store.openSpace(id),
      }
    })
  return [{ id: 'spaces', label: 'Spaces', items }]
}
