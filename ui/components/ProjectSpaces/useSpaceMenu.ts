import type { DropdownMenuItem } from '@nuxt/ui'
import type { Project } from '@shared/contract/workspace.ts'
import { useProjectMenu } from '@/components/ProjectExplorer/useProjectMenu.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useSpaceMenu(): (project: Project) => DropdownMenuItem[][] {
  const store = useVelmora()
  const projectMenu = useProjectMenu({ isRow: false })
  return project => {
    const { id } = project
    const projects = store.spaceProjects.value
    const at = projects.findIndex(other => other.id === id)
    const tabIds = store.tabsOfSpace(id).map(tab => tab.id)
    const [previous, next] = [projects[at - 1], projects[at + 1]]
    return [
      [
        { label: 'Open space', icon: 'i-lucide-panels-top-left', onSelect: () => store.openSpace(id) },
        { label: 'Change logo…', icon: 'i-lucide-image', onSelect: () => store.openProjectAppearance(id) },
        {
          label: 'Hide from rail',
          icon: 'i-lucide-eye-off',
          onSelect: () => store.setSpaceHidden(id, true),
        },
        {
          label: 'Close all tabs in space',
          icon: 'i-lucide-x',
          disabled: !tabIds.length,
          onSelect: () => void store.closeTabsBatch(tabIds),
        },
      ],
      [
        {
          label: 'Move up',
          icon: 'i-lucide-arrow-up',
          disabled: !previous,
          onSelect: () => previous && store.reorderProjects(id, previous.id, 'before'),
        },
        {
          label: 'Move down',
          icon: 'i-lucide-arrow-down',
          disabled: !next,
          onSelect: () => next && store.reorderProjects(id, next.id, 'after'),
        },
      ],
      ...projectMenu(project),
    ]
  }
}
