import type { Project, WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { nextWorkspaceName } from '@shared/workspace/tab-answers.ts'
import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { sameList } from '@/model/app/lists.ts'
import { getBindingEnvId } from '@/model/workspace/panes/pane-environments.ts'
import {
  isProjectInSpace,
  primarySpaceProjectId,
  projectSpaceKey,
  spaceProjectIds,
} from '@/model/workspace/projects/project-spaces.ts'
import type { PendingProjectSpace } from '@/model/workspace/state.ts'
import { findTab, isTransientTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { computedEach } from '../../app/computed-each.ts'
import { useLayoutMode } from '../../app/layout-mode.ts'
import { onAppStateReset } from '../../app/state-reset.ts'
import { createWorkspaceTab } from '../../app/state.ts'
import { orderedProjects } from '../projects/ordered-projects.ts'
import type { WorkspaceSelectors } from './workspace-selectors.ts'

export type SpaceBackOrigin = { kind: 'inbox' } | { kind: 'space'; projectId: string }

/**
 * Decides which tabs are listed. The user can show the tabs of all projects, or only those of one project, which are called its
 * space.
 */
export interface SpaceTabs {
  /** Id of the project whose tabs are listed. Null if the tabs of all projects are. */
  activeSpace: ComputedRef<string | null>
  /** If a project is still being cloned and only its tabs are listed, that project. `activeSpace` is null until it is cloned. */
  pendingProject: ComputedRef<PendingProjectSpace | null>
  /**
   * Returns the key of the project to which new tabs belong, because only its tabs are listed. The project may still be being
   * cloned.
   */
  openSpaceKey: () => string | null
  visibleTabs: ComputedRef<WorkspaceTab[]>
  isTabVisible: (tabId: string) => boolean
  /**
   * If the tab isn't listed now, returns the project whose tabs must be shown to see it. Otherwise null. The tab may be closed.
   */
  findSpaceElsewhere: (tab: WorkspaceTab) => string | null
  tabsOfSpace: (projectId: string | null) => WorkspaceTab[]
  /** Whether the tab only shows this project. An empty tab counts if it was opened among the project's tabs. */
  isTabOfOneProject: (tab: WorkspaceTab, projectId: string) => boolean
  /**
   * Returns the project for new panes of a tab whose active pane has none. An empty tab shows its name, and lets the person choose
   * another one. By default, it is that of the tab, or of the tab that was used before.
   */
  findTabProject: (tab: WorkspaceTab | null) => Project | null
  /** Called when the person chooses a project in an empty tab. */
  chooseTabProject: (tabId: string, projectId: string) => void
  /** Target of the back button after a tab was opened from the inbox, or from among the tabs of another project. */
  spaceBackOrigin: Ref<SpaceBackOrigin | null>
  /** The project whose tabs were listed until another project's tab had to be shown. */
  lastAutoSwitchFrom: Ref<string | null>
  /** Lists only the tabs of a project, or those of all projects for null. Remembers which tab was active before. */
  enterSpace: (projectId: string | null) => void
  switchForTab: (tabId: string) => void
  /** Makes sure that at least one tab is listed. If there is none, adds an empty one, which may be new. */
  ensureSpaceTab: () => void
  /** Decides to which project a new tab belongs. Without `projectId`, it is the project whose tabs are listed. */
  pinNewTabToActiveSpace: (tab: WorkspaceTab, projectId?: string | null) => void
}

export function createSpaceTabs(state: AppState, selectors: WorkspaceSelectors): SpaceTabs {
  const spaceBackOrigin = shallowRef<SpaceBackOrigin | null>(null)
  const lastAutoSwitchFrom = computed({
    get: () => (spaceBackOrigin.value?.kind === 'space' ? spaceBackOrigin.value.projectId : null),
    set: projectId => (spaceBackOrigin.value = projectId ? { kind: 'space', projectId } : null),
  })
  onAppStateReset(state, () => (spaceBackOrigin.value = null), { detached: true })

  const chosenProject = shallowRef<{ tabId: string; projectId: string } | null>(null)

  const { isMobile } = useLayoutMode()
  /** A phone has no list of projects to choose from, so it always lists the tabs of all projects. */
  const activeSpace = computed(
    () => (isMobile.value ? null : selectors.getProjectById(state.projectSpaces.active)?.id) ?? null,
  )
  const pendingProject = computed(
    () => state.pendingProjects.find(({ key }) => key === state.projectSpaces.active) ?? null,
  )
  const openSpaceKey = () => pendingProject.value?.key ?? activeSpace.value
  const spaceFiltersTabs = computed(
    () => pendingProject.value !== null || (activeSpace.value !== null && state.settings.spacesFilterTabs),
  )

  const listProjects = computedEach(({ dashboardId, root, activeEnvByProject }: WorkspaceTab): string[] => {
    // A command's project is found by its folder. For a worktree, that only works once the worktrees are loaded. Until then, the
    // worktrees that the tab uses identify the project.
    const byEnv = new Map(Object.entries(activeEnvByProject ?? {}).map(([id, envId]) => [envId, id]))
    const shown = listLayoutPanes(root).map(
      ({ binding }) => selectors.getProjectForBinding(binding)?.id ?? byEnv.get(getBindingEnvId(binding)),
    )
    const projects = [selectors.getDashboardProject(dashboardId)?.id, ...shown]
    return [...new Set(projects.filter(id => id !== undefined))]
  })
  const projectsByTab = computed(() => new Map(state.tabs.map(tab => [tab.id, listProjects(tab)])))
  const projectsOfTab = (tabId: string) => projectsByTab.value.get(tabId) ?? []

  const shownSpace = () => (spaceFiltersTabs.value ? openSpaceKey() : null)
  const tabsOfSpace = (projectId: string | null) =>
    state.tabs.filter(tab => isProjectInSpace(tab, projectsOfTab(tab.id), projectId))
  const visibleTabs = computed<WorkspaceTab[]>(before => {
    const tabs = tabsOfSpace(shownSpace())
    // Returns the same array if nothing changed. A new one would make the tab strip render and measure again.
    return before && sameList(before, tabs) ? before : tabs
  })
  const visibleIds = computed(() => new Set(visibleTabs.value.map(({ id }) => id)))
  const isTabVisible = (tabId: string) => visibleIds.value.has(tabId)

  /**
   * Remembers the tab that was active last for each project. If the tabs of all projects are listed, the tab counts for each
   * project in it.
   */
  function noteLastTab(tabId: string): void {
    if (!isTabVisible(tabId)) return
    const space = openSpaceKey()
    const tab = space === null && findTab(state, tabId)
    const keys = [projectSpaceKey(space), ...(tab ? spaceProjectIds(tab, projectsOfTab(tabId)) : [])]
    for (const key of keys) state.projectSpaces.lastTabBySpace[key] = tabId
  }
  watch(
    () => state.activeTabId,
    (_, before) => noteLastTab(before),
    { flush: 'sync' },
  )
  function enterSpace(projectId: string | null): void {
    const { projectSpaces: spaces, activeTabId } = state
    noteLastTab(activeTabId)
    const key = projectSpaceKey(projectId)
    spaces.active = projectId
    spaces.recent = [key, ...spaces.recent.filter(known => known !== key)]
    state.recentTabCycle = null
  }

  function pinNewTabToActiveSpace(tab: WorkspaceTab, projectId?: string | null): void {
    const space = openSpaceKey()
    if (space) tab.spaceProjectId ??= projectId ?? space
  }

  return {
    activeSpace,
    pendingProject,
    openSpaceKey,
    visibleTabs,
    isTabVisible,
    findSpaceElsewhere(tab) {
      const projects = listProjects(tab)
      return isProjectInSpace(tab, projects, shownSpace()) ? null : primarySpaceProjectId(tab, projects)
    },
    tabsOfSpace,
    isTabOfOneProject({ root, spaceProjectId }, projectId) {
      const shown = listLayoutPanes(root).flatMap(({ binding }) => binding ?? [])
      if (!shown.length) return spaceProjectId === projectId
      return shown.every(binding => selectors.getProjectForBinding(binding)?.id === projectId)
    },
    findTabProject(tab) {
      const isChosen = !!tab && !tab.root && chosenProject.value?.tabId === tab.id
      const chosen = isChosen ? selectors.getProjectById(chosenProject.value!.projectId) : null
      if (chosen) return chosen
      const projectOf = (known: WorkspaceTab | null | undefined) =>
        selectors.getLayoutProject(known?.root ?? null) ?? selectors.getProjectById(known?.spaceProjectId)
      const own = projectOf(tab) ?? selectors.getProjectById(activeSpace.value)
      if (own) return own
      for (const id of state.recentTabIds) {
        const before = projectOf(findTab(state, id))
        if (before) return before
      }
      return orderedProjects({ state })[0] ?? null
    },
    chooseTabProject: (tabId, projectId) => void (chosenProject.value = { tabId, projectId }),
    spaceBackOrigin,
    lastAutoSwitchFrom,
    enterSpace,
    switchForTab(tabId) {
      const tab = isTransientTabId(tabId) ? undefined : findTab(state, tabId)
      if (!tab || isTabVisible(tabId)) return
      const left = openSpaceKey()
      enterSpace(primarySpaceProjectId(tab, projectsOfTab(tabId)))
      lastAutoSwitchFrom.value = left
    },
    ensureSpaceTab() {
      if (visibleTabs.value.length) return
      const free = state.tabs.find(
        ({ kind, root, spaceProjectId }) => kind === 'workspace' && !root && !spaceProjectId,
      )
      const tab = free ?? { ...createWorkspaceTab(), name: nextWorkspaceName(state.tabs, null) }
      pinNewTabToActiveSpace(tab)
      if (!free) state.tabs.push(tab)
    },
    pinNewTabToActiveSpace,
  }
}
