import type { Project, SavedDashboard } from '@shared/contract/workspace.ts'
import type { DisplayStatus } from '@shared/contract/terminals.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { isShellLocationKey, stripEnvSuffix } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import {
  type DropPosition,
  mergeOrder,
  moveListItem,
  sameList,
  toggleListMember,
  toggleListItem,
} from '@/model/app/lists.ts'
import {
  buildPackageNodes,
  buildScriptsNodes,
  listDashboardLeaves,
  listShellLeaves,
  type ScriptsLeaf,
  type ExplorerItem,
} from '@/model/explorer/scripts-tree.ts'
import { aggregateScriptStatus } from '@/model/terminals/script-status.ts'
import { computedEach } from '../app/computed-each.ts'
import { canManageScripts } from '../mobile/remote-permissions.ts'
import type { OwnedScript } from '../workspace/base/project-resolvers.ts'
import type { SpaceTabs } from '../workspace/base/space-tabs.ts'
import type { WorkspaceSelectors } from '../workspace/base/workspace-selectors.ts'

type PinList = 'pinnedGroupIds' | 'pinnedScriptIds' | 'pinnedShellIds'

export interface ScriptsTreeSlice {
  /** Rows of the scripts panel. They don't contain statuses, so they don't change when something starts or ends. */
  explorerItems: ComputedRef<readonly ExplorerItem[]>
  getRowStatus: (statusKeys?: readonly string[]) => DisplayStatus
  runningScriptKeys: ComputedRef<readonly string[]>
  failedScriptLeaves: ComputedRef<readonly ScriptsLeaf[]>
  setExplorerRowsExpanded: (ids: readonly string[], expanded: boolean) => void
  /** Shows all items of a long list, or only its first ones. Without `isWhole`, switches between both. */
  toggleExplorerList: (listId: string, isWhole?: boolean) => void
  togglePinnedGroup: (groupId: string) => void
  togglePinnedScript: (scriptId: string) => void
  togglePinnedShell: (shellId: string) => void
  /** Removes a folder's terminals from the tree. Their processes continue. */
  forgetShell: (shellId: string) => void
  reorderProjects: (projectId: string, targetId: string, position: DropPosition) => void
  reorderDashboards: (dashboardId: string, targetId: string, position: DropPosition) => void
}

export function createScriptsTreeSlice(
  state: AppState,
  {
    getDashboardProject,
    getProjectForBinding,
    getScriptById,
    getScriptDisplayStatus,
    getShellStatus,
    listKeysWithStatus,
  }: Pick<
    WorkspaceSelectors,
    | 'getDashboardProject'
    | 'getProjectForBinding'
    | 'getScriptById'
    | 'getScriptDisplayStatus'
    | 'getShellStatus'
    | 'listKeysWithStatus'
  >,
  { activeSpace }: Pick<SpaceTabs, 'activeSpace'>,
): ScriptsTreeSlice {
  const { explorer } = state

  const togglePin = (list: PinList) => (id: string) => {
    explorer[list] = toggleListItem(explorer[list], id)
  }
  const reorder =
    (list: 'projectOrder' | 'dashboardOrder') => (id: string, target: string, position: DropPosition) => {
      const { projects, dashboards } = state.data
      const items = list === 'projectOrder' ? projects : dashboards
      // Items that the user has never moved are missing in the stored order. They are added here.
      const order = mergeOrder(
        explorer[list],
        items.map(item => item.id),
      )
      explorer[list] = moveListItem(order, item => item, id, target, position)
    }
  function projectsOfDashboard({ id, root }: SavedDashboard): string[] {
    const tabs = state.tabs.filter(tab => tab.dashboardId === id)
    return (tabs.length ? tabs : [{ root, spaceProjectId: null }]).flatMap(tab =>
      tab.spaceProjectId
        ? [tab.spaceProjectId]
        : listLayoutPanes(tab.root).flatMap(({ binding }) => getProjectForBinding(binding)?.id ?? []),
    )
  }
  const limit = computed(() => Math.max(1, Math.round(state.settings.explorerDefaultVisibleItems)))
  const packagesOf = computedEach((project: Project) =>
    buildPackageNodes(project, { explorer, limit: limit.value }),
  )
  const explorerItems = computed(() =>
    buildScriptsNodes(
      {
        projects: state.data.projects,
        spaceProjectId: activeSpace.value,
        dashboards: state.data.dashboards,
        explorer,
        missingProjectIds: state.missingProjectIds,
        canManageScripts: canManageScripts(state.settings),
        limit: limit.value,
        projectOfDashboard: ({ id }) => getDashboardProject(id)?.id ?? null,
        projectsOfDashboard,
      },
      packagesOf,
    ),
  )
  const getRowStatus = (keys: readonly string[] = []) =>
    aggregateScriptStatus(
      keys.map(key => (isShellLocationKey(key) ? getShellStatus(key) : getScriptDisplayStatus(key))),
    )
  const shells = computed(() => listShellLeaves(state.data.projects, explorer))
  const dashboards = computed(() =>
    listDashboardLeaves({ dashboards: state.data.dashboards, projectsOfDashboard }),
  )
  const leafOfScript = computedEach(({ id, projectId }: OwnedScript): ScriptsLeaf => ({
    id,
    projectIds: [projectId],
    statusKeys: [id],
  }))
  /** Terminals and dashboards that failed. Scripts are found by status instead, as there may be thousands. */
  const failedOthers = [shells, dashboards].map(leaves =>
    computed(() => leaves.value.filter(({ statusKeys }) => getRowStatus(statusKeys) === 'failed')),
  )
  const failedScriptLeaves = computed<readonly ScriptsLeaf[]>(before => {
    const ids = new Set(listKeysWithStatus('failed').map(stripEnvSuffix))
    const scripts = [...ids].flatMap(id => getScriptById(id) ?? [])
    const now = [...scripts.map(leafOfScript), ...failedOthers.flatMap(leaves => leaves.value)]
    return before && sameList(before, now) ? before : now
  })
  const runningScriptKeys = computed<readonly string[]>(before => {
    const now = listKeysWithStatus('running').filter(key => key.startsWith('script:'))
    return before && sameList(before, now) ? before : now
  })
  return {
    explorerItems,
    getRowStatus,
    runningScriptKeys,
    failedScriptLeaves,
    setExplorerRowsExpanded(ids, expanded) {
      const [to, from] = expanded
        ? (['expandedItemIds', 'collapsedItemIds'] as const)
        : (['collapsedItemIds', 'expandedItemIds'] as const)
      explorer[from] = explorer[from].filter(id => !ids.includes(id))
      explorer[to] = [...new Set([...explorer[to], ...ids])]
    },
    toggleExplorerList(id, isWhole = !explorer.expandedListIds.includes(id)) {
      explorer.expandedListIds = toggleListMember(explorer.expandedListIds, id, isWhole)
    },
    togglePinnedGroup: togglePin('pinnedGroupIds'),
    togglePinnedScript: togglePin('pinnedScriptIds'),
    togglePinnedShell: togglePin('pinnedShellIds'),
    forgetShell(id) {
      explorer.savedShellIds = explorer.savedShellIds.filter(saved => saved !== id)
    },
    reorderProjects: reorder('projectOrder'),
    reorderDashboards: reorder('dashboardOrder'),
  }
}
