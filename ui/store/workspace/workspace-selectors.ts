/*
 * Derives from the application's state what others ask about tabs, panes, projects and scripts.
 * Computed values hold indexes, such as the panes by id and the open panes by runtime key, and Vue
 * recomputes them only after state that they read has changed. Most getters are lookups in these
 * indexes. The indexes build on each other: open panes and statuses give the status of a tab,
 * while scripts, projects and folders give the project of a binding and, through it, that of a
 * layout. Nothing here changes the state.
 */
import type { Project, ProjectScript, WorkspaceTab } from '@shared/contract/workspace.ts'
import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { isPathInside } from '@shared/paths.ts'
import { listLayoutPanes, listVisibleLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingCwd } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey, stripEnvSuffix } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { aggregateScriptStatus, paneDisplayStatus } from '@/model/terminals/script-status.ts'
import { dominantPaneBindingKey } from '@/model/workspace/dominant-key.ts'
import { distinctNames } from '@/model/workspace/distinct-names.ts'
import { listBindingDetails, paneBindingTitle, paneTitle } from '@/model/workspace/pane-titles.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { allTabs } from '@/model/workspace/tab-lookup.ts'
import { getPreferredPaneId, workspaceTabTitle } from '@/model/workspace/tabs.ts'

/**
 * The functions read computed values inside, so a component or computed value that calls them
 * follows the state just as it does with the refs.
 */
export interface WorkspaceSelectors {
  activeTab: ComputedRef<WorkspaceTab | null>
  /** The pane of the active tab that takes the keyboard. */
  activePaneId: ComputedRef<string | null>
  /** The panes on screen. */
  visiblePaneIds: ComputedRef<ReadonlySet<string>>
  /**
   * By script id, with the project that holds the script added to each.
   */
  allScripts: ComputedRef<ReadonlyMap<string, ProjectScript & { projectId: string }>>
  getScriptById: (scriptId: string) => (ProjectScript & { projectId: string }) | null
  getProjectById: (projectId: string | null | undefined) => Project | null
  /**
   * The innermost project around the path, with linked worktrees counted as part of their project.
   */
  getProjectForCwd: (path: string | null | undefined) => Project | null
  getProjectForBinding: (binding: PaneBinding | null) => Project | null
  /** The project to which most panes of a layout belong. */
  getLayoutProject: (root: LayoutNode | null) => Project | null
  /** The project that the person chose for a saved dashboard, or else that of its layout. */
  getDashboardProject: (dashboardId: string | null | undefined) => Project | null
  getPaneBinding: (paneId: string) => PaneBinding | null
  getPaneTitle: (paneId: string) => string
  /** The panes of the workspace that show what runs under the key. */
  getOpenPanesForScript: (key: string) => readonly PaneAddress[]
  getFirstOpenScriptPane: (key: string) => PaneAddress | null
  /**
   * "idle" for a key of which nothing is known.
   */
  getScriptDisplayStatus: (key: string) => string
  /** Of all terminals at one place. */
  getShellStatus: (locationKey: string) => string
  getTabLabel: (tabId: string) => string | null
  /**
   * Null when no pane of the tab has a runtime key, or when there is no such tab.
   */
  getTabDisplayStatus: (tabId: string) => string | null
}

export function createWorkspaceSelectors(state: AppState): WorkspaceSelectors {
  // An id that matches no tab falls back to the first one, so this is null only when there are no
  // tabs.
  const activeTab = computed(
    () => state.tabs.find(({ id }) => id === state.activeTabId) ?? state.tabs[0] ?? null,
  )
  const activePaneId = computed(() => activeTab.value && getPreferredPaneId(state, activeTab.value))
  const visiblePaneIds = computed(() => {
    const { fullscreenPane: full, glances, paneOverlays, inboxPreview } = state
    // Passing no tabs makes allTabs return just what lies over them. These panes are on screen
    // whether or not a pane below fills the window.
    const over = allTabs({ tabs: [], glances, paneOverlays, inboxPreview })
    // A fullscreen pane covers the rest of its tab, so it alone counts there. If it belongs to a
    // tab that isn't active, it is ignored and the panes of the active tab count as usual.
    const below = full && full.tabId === activeTab.value?.id ? [full.paneId] : null
    const panes = [...(below ? [] : [activeTab.value]), ...over].flatMap(tab =>
      listVisibleLayoutPanes(tab?.root ?? null),
    )
    return new Set([...(below ?? []), ...panes.map(({ id }) => id)])
  })
  const projects = computed(() => new Map(state.data.projects.map(project => [project.id, project])))
  const allScripts = computed(() => {
    const scripts = new Map<string, ProjectScript & { projectId: string }>()
    // Each script is copied to add its project, so setting a field on an entry of this map doesn't
    // reach the state. If an id occurs twice, the later script wins.
    for (const { id: projectId, scriptGroups } of state.data.projects)
      for (const group of scriptGroups)
        for (const script of group.scripts) scripts.set(script.id, { ...script, projectId })
    return scripts
  })
  // Includes the panes that lie over the tabs, unlike openPanes below, which goes through
  // state.tabs alone.
  const panes = computed(
    () => new Map(allTabs(state).flatMap(({ root }) => listLayoutPanes(root).map(pane => [pane.id, pane]))),
  )
  const openPanes = computed(() => {
    const byKey = new Map<string, PaneAddress[]>()
    for (const { id: tabId, root } of state.tabs)
      for (const { id: paneId, binding } of listLayoutPanes(root)) {
        const own = getBindingRuntimeKey(binding, paneId)
        // An AI pane can hold several threads in tabs of its own. It is listed under each of them,
        // so that a thread also counts for the tab while another one is in front.
        const threads = binding?.kind === 'ai' ? paneThreadTabs(binding).map(id => `ai:${id}`) : []
        // The set matters when the pane's own key is also that of one of its threads; without it,
        // the same pane would be listed twice.
        for (const key of new Set([...(own ? [own] : []), ...threads]))
          byKey.set(key, [...(byKey.get(key) ?? []), { tabId, paneId }])
      }
    return byKey
  })
  /** Of everything that runs or ran, by both spellings of its key: whole lists of scripts ask at every change. */
  const statuses = computed(() => {
    // A key may occur in just one of the two records, so both are joined.
    const keys = new Set([...Object.keys(state.paneStatuses), ...Object.keys(state.scriptRuntime)])
    return new Map(
      [...keys].flatMap(key => {
        const status = paneDisplayStatus(state, key)
        return scriptIdAliases(key).map(alias => [alias, status] as const)
      }),
    )
  })
  const getScriptDisplayStatus = (key: string) => statuses.value.get(key) ?? 'idle'
  const tabStatuses = computed(() => {
    const byTab = new Map<string, Set<string>>()
    for (const [key, panes] of openPanes.value) {
      const status = getScriptDisplayStatus(key)
      // The set drops repeated statuses: three running terminals in a tab pass a single "running"
      // to aggregateScriptStatus.
      for (const { tabId } of panes) byTab.set(tabId, (byTab.get(tabId) ?? new Set()).add(status))
    }
    return new Map([...byTab].map(([tabId, found]) => [tabId, aggregateScriptStatus([...found])]))
  })

  const getScriptById = (id: string) => allScripts.value.get(id) ?? null
  const getProjectById = (id: string | null | undefined) => (id && projects.value.get(id)) || null
  /** Where each project lies, also in its worktrees. */
  const folders = computed(() =>
    state.data.projects.flatMap(project =>
      [project.path, ...(state.git.linkedWorktrees[project.id] ?? []).map(({ folder }) => folder)].map(
        path => ({ path, project }),
      ),
    ),
  )
  function getProjectForCwd(path: string | null | undefined): Project | null {
    const around = path ? folders.value.filter(folder => isPathInside(path, folder.path)) : []
    // Folders can lie inside each other, so several may match, and the longest path is the
    // innermost. With projects at "/shop" and "/shop/api", the path "/shop/api/src" belongs to the
    // second. Without a path, or with no folder around it, the result is null.
    return around.toSorted((a, b) => b.path.length - a.path.length)[0]?.project ?? null
  }
  // Goes from the most direct link to the project to the least. A script belongs to the project
  // that holds it, and gives null once it is gone, without trying its folder. Other bindings use
  // their project id first. A shell stops there, so one without a known project belongs to none
  // even if its folder lies in a project. An AI thread asks for its project root before its
  // working folder, which is the last resort for the rest.
  function getProjectForBinding(binding: PaneBinding | null): Project | null {
    if (binding?.kind === 'script') return getProjectById(getScriptById(binding.scriptId)?.projectId)
    const byId = binding && 'projectId' in binding ? getProjectById(binding.projectId) : null
    if (byId || binding?.kind === 'shell') return byId
    if (binding?.kind === 'ai' && binding.projectRootPath) return getProjectForCwd(binding.projectRootPath)
    return getProjectForCwd(getBindingCwd(binding, getScriptById))
  }
  const getLayoutProject = (root: LayoutNode | null) =>
    getProjectById(dominantPaneBindingKey(root, binding => getProjectForBinding(binding)?.id ?? null))
  /** What runs under the same name in several panes, and what tells it apart. */
  const distinct = computed(() =>
    distinctNames(
      [...panes.value.values()].flatMap(pane => {
        const key = getBindingRuntimeKey(pane.binding, pane.id)
        // Panes without a runtime key and panes with a title of their own take no part in the
        // comparison, as their titles don't come from it.
        if (!key || pane.titleOverride?.trim()) return []
        const name = paneBindingTitle(state, pane.binding, getScriptById)
        return { key, name, details: listBindingDetails(pane.binding, getScriptById) }
      }),
    ),
  )
  function getPaneTitle(paneId: string): string {
    const pane = panes.value.get(paneId)
    // The title override has to be checked here as well as in distinct. Two panes can share a key,
    // and if just one of them has its own title, the key is still in distinct because of the
    // other; without this check, that name would replace the chosen title.
    const key = pane && !pane.titleOverride?.trim() && getBindingRuntimeKey(pane.binding, paneId)
    return (key && distinct.value.get(key)) || paneTitle(state, pane, getScriptById)
  }
  // Takes the first spelling of the key under which panes are open and doesn't combine the panes
  // of several spellings. The lists in openPanes are never empty, so a list that is found has at
  // least one pane.
  const getOpenPanesForScript = (key: string) =>
    scriptIdAliases(key)
      .map(alias => openPanes.value.get(alias))
      .find(panes => panes) ?? []

  return {
    activeTab,
    activePaneId,
    visiblePaneIds,
    allScripts,
    getScriptById,
    getProjectById,
    getProjectForCwd,
    getProjectForBinding,
    getLayoutProject,
    getDashboardProject(dashboardId) {
      const saved = state.data.dashboards.find(({ id }) => id === dashboardId)
      const chosen = getProjectById(saved?.attachedProjectId)
      // A chosen project that no longer exists counts as no choice, so the layout decides. For an
      // unknown dashboard, chosen is already null and is returned as it is.
      return saved && !chosen ? getLayoutProject(saved.root) : chosen
    },
    getPaneBinding: paneId => panes.value.get(paneId)?.binding ?? null,
    getPaneTitle,
    getOpenPanesForScript,
    getFirstOpenScriptPane: key => getOpenPanesForScript(key)[0] ?? null,
    getScriptDisplayStatus,
    getShellStatus(locationKey) {
      // Cuts the suffix of the environment and the number of the instance off each key, so that
      // all terminals at the place match: a key that ends in ":instance:2" is compared by what
      // stands before it. Only keys with a pane in one of the tabs are considered.
      const own = [...openPanes.value.keys()].filter(
        key => stripEnvSuffix(key).split(':instance:')[0] === locationKey,
      )
      return aggregateScriptStatus(own.map(getScriptDisplayStatus))
    },
    getTabLabel(tabId) {
      const tab = state.tabs.find(({ id }) => id === tabId)
      // Naming the panes through getPaneTitle gives the tab the same distinct names that the panes
      // themselves show.
      return tab ? workspaceTabTitle(state, tab, pane => getPaneTitle(pane.id)) : null
    },
    getTabDisplayStatus: tabId => tabStatuses.value.get(tabId) ?? null,
  }
}
