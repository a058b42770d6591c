import { watch } from 'vue'
import { normalizeProjectSpacesState, projectSpaceKey } from '@/model/workspace/projects/project-spaces.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'

export interface ProjectSpaces {
  /** Opens the space of a project, or with null that of all, with the tab that was last shown there. */
  setActiveSpace: (projectId: string | null) => void
  /** Keeps a tab in the space of one project; with null it belongs to the projects that it shows. */
  setTabSpace: (tabId: string, projectId: string | null) => void
  /** Forgets the spaces of projects that are gone. */
  pruneProjectSpaces: () => void
}

export function createProjectSpaces(context: WorkspaceContext): ProjectSpaces {
  const { state, openSpaceKey, visibleTabs, isTabVisible } = context
  const isPending = (key: string) => state.pendingProjects.some(pending => pending.key === key)

  function setActiveSpace(projectId: string | null): void {
    if (projectId !== null && !context.getProjectById(projectId) && !isPending(projectId)) return
    context.lastAutoSwitchFrom.value = null
    context.enterSpace(projectId)
    context.ensureSpaceTab()
    const last = state.projectSpaces.lastTabBySpace[projectSpaceKey(projectId)]
    context.activateTab(last && isTabVisible(last) ? last : visibleTabs.value[0]!.id)
  }

  // What someone works in stays on screen, whatever else changes.
  watch(
    [() => isTabVisible(state.activeTabId), () => state.activeTabId, () => state.settings.spacesFilterTabs],
    ([isVisible, tabId, filter], [, tabBefore, filterBefore]) => {
      if (!filter) context.lastAutoSwitchFrom.value = null
      if (filter !== filterBefore) state.recentTabCycle = null
      if (isVisible) return
      if (filter !== filterBefore) return setActiveSpace(openSpaceKey())
      if (tabId !== tabBefore) return context.switchForTab(tabId)
      const tab = findWorkspaceTab(state, tabId)
      if (tab) tab.spaceProjectId = openSpaceKey()
    },
  )

  return {
    setActiveSpace,
    setTabSpace(tabId, projectId) {
      const index = state.tabs.findIndex(({ id }) => id === tabId)
      if (index < 0 || (projectId !== null && !context.getProjectById(projectId))) return
      context.commitHistoryMutation(() => {
        state.tabs[index]!.spaceProjectId = projectId
        if (state.activeTabId === tabId && !isTabVisible(tabId))
          context.syncActiveTabAfterRemoval(tabId, index)
      })
    },
    pruneProjectSpaces() {
      const pending = state.pendingProjects.map(({ key }) => key)
      const projects = new Set([...state.data.projects.map(({ id }) => id), ...pending])
      const tabs = new Set(state.tabs.map(({ id }) => id))
      for (const tab of state.tabs)
        if (tab.spaceProjectId && !projects.has(tab.spaceProjectId)) tab.spaceProjectId = null
      state.projectSpaces = normalizeProjectSpacesState(state.projectSpaces, projects, tabs)
    },
  }
}
