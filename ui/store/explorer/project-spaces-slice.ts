import type { Project } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { mergeOrder, toggleListMember } from '@/model/app/lists.ts'
import type { WorkspaceSlice } from '../workspace/workspace-slice.ts'

export interface ProjectSpacesSlice {
  /** The projects on the rail, in the order of the explorer. */
  spaceProjects: ComputedRef<Project[]>
  hiddenSpaceProjects: ComputedRef<Project[]>
  /** Shows a project's space, or with null that of all, in the explorer and in the workspace. */
  openSpace: (projectId: string | null) => void
  setSpaceHidden: (projectId: string, hidden: boolean) => void
}

export function createProjectSpacesSlice(
  state: AppState,
  { setActiveSpace }: Pick<WorkspaceSlice, 'setActiveSpace'>,
): ProjectSpacesSlice {
  const ordered = computed(() => {
    const projects = new Map(state.data.projects.map(project => [project.id, project]))
    return mergeOrder(state.explorer.projectOrder, [...projects.keys()]).map(id => projects.get(id)!)
  })
  const isHidden = ({ id }: Project) => state.projectSpaces.hidden.includes(id)
  return {
    spaceProjects: computed(() => ordered.value.filter(project => !isHidden(project))),
    hiddenSpaceProjects: computed(() => ordered.value.filter(isHidden)),
    openSpace(projectId) {
      state.explorer.sidebarView = 'explorer'
      setActiveSpace(projectId)
    },
    setSpaceHidden(projectId, hidden) {
      state.projectSpaces.hidden = toggleListMember(state.projectSpaces.hidden, projectId, hidden)
    },
  }
}
