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
import type { WorkspaceSelectors } from './workspace-selectors.ts'

export type SpaceBackOrigin = { kind: 'inbox' } | { kind: 'space'; projectId: string }

/** Which tabs belong to which project's space, and the space that is open. */
export interface SpaceTabs {
  /** The project whose space is open; null for the space of all projects. */
  activeSpace: ComputedRef<string | null>
  /** The project that is still being cloned and whose space is open; to all else the space of all projects is open then. */
  pendingProject: ComputedRef<PendingProjectSpace | null>
  /** The project, or pending project, to whose space new tabs belong. */
  openSpaceKey: () => string | null
  /** The tabs that the open space shows. */
  visibleTabs: ComputedRef<WorkspaceTab[]>
  isTabVisible: (tabId: string) => boolean
  /** The project to whose space one must go for a tab that the open one wouldn't show, also for one that is closed. */
  findSpaceElsewhere: (tab: WorkspaceTab) => string | null
  /** The tabs that belong to a project's space, or with null all. */
  tabsOfSpace: (projectId: string | null) => WorkspaceTab[]
  /** Whether a tab shows nothing but a project, or waits in its space for a first pane. */
  isTabOfOneProject: (tab: WorkspaceTab, projectId: string) => boolean
  /** The first is where a tab without panes works: the project of its space. */
  listProjectsFor: (tab: WorkspaceTab | null) => Project[]
  /** Where a way back is offered to: the inbox, from which something was opened, or the space that was left for it. */
  spaceBackOrigin: Ref<SpaceBackOrigin | null>
  /** The space that was left because a tab of another was opened. */
  lastAutoSwitchFrom: Ref<string | null>
  /** Opens a space, remembering the tab that was shown in the one before. */
  enterSpace: (projectId: string | null) => void
  /** Opens the space of a tab that the open one doesn't show. */
  switchForTab: (tabId: string) => void
  /** Gives the open space an empty tab when it has none to show: one that stands in no space yet, or a new one. */
  ensureSpaceTab: () => void
  /** Keeps a new tab in the space of its project, or else in the open one. */
  pinNewTabToActiveSpace: (tab: WorkspaceTab, projectId?: string | null) => void
}

export function createSpaceTabs(state: AppState, selectors: WorkspaceSelectors): SpaceTabs {
  const spaceBackOrigin = shallowRef<SpaceBackOrigin | null>(null)
  const lastAutoSwitchFrom = computed({
    get: () => (spaceBackOrigin.value?.kind === 'space' ? spaceBackOrigin.value.projectId : null),
    set: projectId => (spaceBackOrigin.value = projectId ? { kind: 'space', projectId } : null),
  })
  onAppStateReset(state, () => (spaceBackOrigin.value = null), { detached: true })

  const { isMobile } = useLayoutMode()
  /** A phone lists all projects: there is no rail to choose one on. */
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
    // A command in a worktree tells its project by its folder, but only once the worktrees have been read.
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
    // The whole strip is drawn and measured anew when the list is another one.
    return before && sameList(before, tabs) ? before : tabs
  })
  const visibleIds = computed(() => new Set(visibleTabs.value.map(({ id }) => id)))
  const isTabVisible = (tabId: string) => visibleIds.value.has(tabId)

  /** In the space of all one is at work in the projects of the tab, and comes back to it from there. */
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
    listProjectsFor(tab) {
      const { projects } = state.data
      const own = selectors.getProjectById(tab?.spaceProjectId)
      return own ? [own, ...projects.filter(({ id }) => id !== own.id)] : projects
    },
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
