import type { DropdownMenuItem } from '@nuxt/ui'
import type { Project } from '@shared/contract/workspace.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { type ProjectMenuOptions, useProjectActions } from '@/store/workspace/projects/useProjectActions.ts'

export function useProjectMenu(options?: ProjectMenuOptions): (project: Project) => DropdownMenuItem[][] {
  const { menuOf, runAction } = useProjectActions()
  const toMenuItems = useMenuItems()
  return project => toMenuItems(menuOf(project, options), type => runAction(type, project.id))
}
