import { listLayoutPanes, listVisibleLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { watch } from 'vue'
import { getDefaultTemplateId } from '@/model/workspace/stored-data.ts'
import { findWorkspaceTemplate, hasExtensionPane } from '@/model/workspace/templates.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { stampWorkspaceTemplate } from '../templates/template-calls.ts'
import { normalizeProjectSpacesState, projectSpaceKey } from '@/model/workspace/projects/project-spaces.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'

export interface ProjectSpaces {
  /** Shows only the tabs of a project, or those of all projects for null. Activates the tab that was used last among them. */
  setActiveSpace: (projectId: string | null) => void
  /** Decides to which project a tab belongs. With null, the tab belongs to the projects of its panes. */
  setTabSpace: (tabId: string, projectId: string | null) => void
  pruneProjectSpaces: () => void
}

export function createProjectSpaces(context: WorkspaceContext): ProjectSpaces {
  const { state, openSpaceKey, visibleTabs, isTabVisible } = context
  const isPending = (key: string) => state.pendingProjects.some(pending => pending.key === key)

  /** Fills an empty tab with the project's default template, unless panes were opened in the tab meanwhile. */
  async function fillFromDefaultTemplate(tabId: string, projectId: string): Promise<void> {
    const asked = findWorkspaceTab(state, tabId)
    const template = findWorkspaceTemplate(state, getDefaultTemplateId(state, projectId))
    if (!asked || asked.root || !template || !listLayoutPanes(template.root).length) return
    if (isRemoteControlClient() && hasExtensionPane(template)) return
    // `stampWorkspaceTemplate` has already shown the error.
    const made = await stampWorkspaceTemplate(state, template.id, projectId, asked).catch(() => null)
    const tab = findWorkspaceTab(state, tabId)
    if (!made || !tab || tab.root || tab.spaceProjectId !== projectId) return
    context.commitHistoryMutation(() => {
      context.changeLayout(tab, made.root)
      const [first] = listVisibleLayoutPanes(made.root)
      if (first && state.activeTabId === tabId) context.focusPane(tabId, first.id)
    })
  }

  /** Activates a tab. If it has panes of several projects, one of this project gets the focus, so that keys go there. */
  function showTab(tabId: string, projectId: string | null): void {
    const isOfProject = (binding: PaneBinding | null) =>
      context.getProjectForBinding(binding)?.id === projectId
    const panes = listVisibleLayoutPanes(findWorkspaceTab(state, tabId)?.root ?? null)
    const own = panes.filter(({ binding }) => isOfProject(binding)).map(({ id }) => id)
    if (!own.length || own.includes(state.focusedPaneByTab[tabId] ?? '')) context.activateTab(tabId)
    else context.focusPane(tabId, own[0]!)
  }
  function setActiveSpace(projectId: string | null): void {
    if (projectId !== null && !context.getProjectById(projectId) && !isPending(projectId)) return
    context.lastAutoSwitchFrom.value = null
    context.enterSpace(projectId)
    const wasEmpty = !visibleTabs.value.length
    context.ensureSpaceTab()
    const last = state.projectSpaces.lastTabBySpace[projectSpaceKey(projectId)]
    showTab(last && isTabVisible(last) ? last : visibleTabs.value[0]!.id, projectId)
    if (wasEmpty && projectId && context.getProjectById(projectId))
      void fillFromDefaultTemplate(state.activeTabId, projectId)
  }

  // The active tab must be listed. If a change hides it, the tabs of its project are listed instead, or the tab is assigned to
  // the project whose tabs are.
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
