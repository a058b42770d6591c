import type { Project } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { mergeOrder, toggleListMember } from '@/model/app/lists.ts'

export interface ProjectSpacesSlice {
  /** The project that the explorer shows alone; null while it shows all. */
  activeSpace: ComputedRef<string | null>
  /** The projects on the rail, in the order of the explorer. */
  spaceProjects: ComputedRef<Project[]>
  hiddenSpaceProjects: ComputedRef<Project[]>
  openSpace: (projectId: string | null) => void
  setSpaceHidden: (projectId: string, hidden: boolean) => void
}

export function createProjectSpacesSlice(state: AppState): ProjectSpacesSlice {
  const ordered = computed(() => {
    const projects = new Map(state.data.projects.map(project => [project.id, project]))
    return mergeOrder(state.explorer.projectOrder, [...projects.keys()]).map(id => projects.get(id)!)
  })
  const isHidden = ({ id }: Project) => state.projectSpaces.hidden.includes(id)
  const activeSpace = computed(() => {
    const { active } = state.projectSpaces
    return ordered.value.some(({ id }) => id === active) ? active : null
  })
  return {
    activeSpace,
    spaceProjects: computed(() => ordered.value.filter(project => !isHidden(project))),
    hiddenSpaceProjects: computed(() => ordered.value.filter(isHidden)),
    openSpace(projectId) {
      state.explorer.sidebarView = 'explorer'
      state.projectSpaces.active = projectId
    },
    setSpaceHidden(projectId, hidden) {
      state.projectSpaces.hidden = toggleListMember(state.projectSpaces.hidden, projectId, hidden)
    },
  }
}
