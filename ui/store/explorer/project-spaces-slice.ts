import type { Project } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { toggleListMember } from '@/model/app/lists.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useLayoutMode } from '../app/layout-mode.ts'
import { orderedProjects } from '../workspace/projects/ordered-projects.ts'
import type { WorkspaceSlice } from '../workspace/workspace-slice.ts'

export interface ProjectSpacesSlice {
  spaceProjects: ComputedRef<Project[]>
  hiddenSpaceProjects: ComputedRef<Project[]>
  openSpace: (projectId: string | null) => void
  /** Whether panes are open in the view of all projects. Switching to the view of a single project would hide them. */
  isAtWorkInAll: () => boolean
  /** Shows a toast about new projects. If there is only one, the toast has a button to open it. */
  tellNewProjects: (projectIds: readonly string[]) => void
  /** Opens a new project, unless that would hide open panes or there are several new ones. */
  showNewProjects: (projectIds: readonly string[]) => { isOpened: boolean }
  setSpaceHidden: (projectId: string, hidden: boolean) => void
}

export function createProjectSpacesSlice(
  state: AppState,
  workspace: Pick<
    WorkspaceSlice,
    'activeSpace' | 'lastAutoSwitchFrom' | 'pendingProject' | 'setActiveSpace' | 'visibleTabs'
  >,
): ProjectSpacesSlice {
  const ordered = computed(() => orderedProjects({ state }))
  const isHidden = ({ id }: Project) => state.projectSpaces.hidden.includes(id)
  const { isMobile } = useLayoutMode()
  const { activeSpace, lastAutoSwitchFrom, pendingProject, visibleTabs } = workspace
  function openSpace(projectId: string | null): void {
    state.explorer.sidebarView = 'explorer'
    workspace.setActiveSpace(projectId)
  }
  const isAtWorkInAll = () =>
    !activeSpace.value && !pendingProject.value && visibleTabs.value.some(({ root }) => root)
  function tellNewProjects(projectIds: readonly string[]): void {
    const [project, ...others] = state.data.projects.filter(({ id }) => projectIds.includes(id))
    if (!project) return
    useToastQueue().add({
      icon: 'i-lucide-folder-plus',
      ...(others.length
        ? { title: `${others.length + 1} projects were added` }
        : {
            title: `${project.name} is among your projects`,
            // On phones there is no view of a single project, so the button would show a tab of another project.
            actions: isMobile.value
              ? []
              : [
                  {
                    label: 'Open',
                    color: 'neutral',
                    variant: 'outline',
                    onClick: () => openSpace(project.id),
                  },
                ],
          }),
    })
  }
  return {
    spaceProjects: computed(() => ordered.value.filter(project => !isHidden(project))),
    hiddenSpaceProjects: computed(() => ordered.value.filter(isHidden)),
    openSpace,
    isAtWorkInAll,
    tellNewProjects,
    showNewProjects(projectIds) {
      const [projectId, ...others] = projectIds
      const isOpened = projectId !== undefined && !others.length && !isAtWorkInAll()
      if (isOpened) {
        const left = activeSpace.value
        openSpace(projectId)
        if (left !== projectId && state.settings.spacesFilterTabs) lastAutoSwitchFrom.value = left
      } else tellNewProjects(projectIds)
      return { isOpened }
    },
    setSpaceHidden(projectId, hidden) {
      state.projectSpaces.hidden = toggleListMember(state.projectSpaces.hidden, projectId, hidden)
    },
  }
}
