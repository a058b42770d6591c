import type { DropdownMenuItem } from '@nuxt/ui'
import type { Project } from '@shared/contract/workspace.ts'
import { useMenuItems } from '@/components/Common/useMenuItems.ts'
import { useProjectActions } from '@/store/workspace/useProjectActions.ts'

/** The menu of what can be done with a project. */
export function useProjectMenu(): (project: Project) => DropdownMenuItem[][] {
  const { menuOf, runAction } = useProjectActions()
  const toMenuItems = useMenuItems()
  return project => toMenuItems(menuOf(project), type => runAction(type, project.id))
}
