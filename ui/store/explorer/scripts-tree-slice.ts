import { computed, type ComputedRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { type DropPosition, mergeOrder, moveListItem, toggleListMember } from '@/model/app/lists.ts'
import { buildScriptsRows, closedKey, type ScriptsRow } from '@/model/explorer/scripts-tree.ts'
import type { SpaceTabs } from '../workspace/space-tabs.ts'
import type { WorkspaceSelectors } from '../workspace/workspace-selectors.ts'

type PinList = 'pinnedGroupIds' | 'pinnedScriptIds' | 'pinnedShellIds'

export interface ScriptsTreeSlice {
  scriptsRows: ComputedRef<ScriptsRow[]>
  setExplorerRowExpanded: (id: string, expanded: boolean) => void
  /** Opens the project and the group in which a script stands. */
  openExplorerRowsAround: (scriptId: string) => void
  toggleExplorerList: (listId: string) => void
  togglePinnedGroup: (groupId: string) => void
  togglePinnedScript: (scriptId: string) => void
  togglePinnedShell: (shellId: string) => void
  /** Takes a saved terminal out of the tree; what runs in it runs on. */
  forgetShell: (shellId: string) => void
  reorderProjects: (projectId: string, targetId: string, position: DropPosition) => void
  reorderDashboards: (dashboardId: string, targetId: string, position: DropPosition) => void
}

export function createScriptsTreeSlice(
  state: AppState,
  { getDashboardProject }: Pick<WorkspaceSelectors, 'getDashboardProject'>,
  { activeSpace }: Pick<SpaceTabs, 'activeSpace'>,
): ScriptsTreeSlice {
  const { explorer } = state

  const togglePin = (list: PinList) => (id: string) => {
    explorer[list] = toggleListMember(explorer[list], id, !explorer[list].includes(id))
  }
  const reorder =
    (list: 'projectOrder' | 'dashboardOrder') => (id: string, target: string, position: DropPosition) => {
      const { projects, dashboards } = state.data
      const items = list === 'projectOrder' ? projects : dashboards
      // What was never moved isn't in the list yet.
      const order = mergeOrder(
        explorer[list],
        items.map(item => item.id),
      )
      explorer[list] = moveListItem(order, item => item, id, target, position)
    }
  const scriptsRows = computed(() =>
    buildScriptsRows({
      projects: state.data.projects,
      spaceProjectId: activeSpace.value,
      dashboards: state.data.dashboards,
      explorer,
      missingProjectIds: state.missingProjectIds,
      limit: Math.max(1, Math.round(Number(state.settings.explorerDefaultVisibleItems)) || 10),
      projectOfDashboard: ({ id }) => getDashboardProject(id)?.id ?? null,
    }),
  )
  return {
    scriptsRows,
    setExplorerRowExpanded(id, expanded) {
      explorer.expandedItemIds = toggleListMember(explorer.expandedItemIds, closedKey(id), !expanded)
    },
    openExplorerRowsAround(scriptId) {
      for (const { id, scriptGroups } of state.data.projects) {
        const group = scriptGroups.find(({ scripts }) => scripts.some(script => script.id === scriptId))
        if (!group) continue
        const closed = [id, group.id].map(closedKey)
        explorer.expandedItemIds = explorer.expandedItemIds.filter(key => !closed.includes(key))
        // It may stand below the "Show more" of a long list.
        if (!scriptsRows.value.some(row => row.id === scriptId))
          explorer.expandedListIds = toggleListMember(explorer.expandedListIds, group.id, true)
      }
    },
    toggleExplorerList(id) {
      explorer.expandedListIds = toggleListMember(
        explorer.expandedListIds,
        id,
        !explorer.expandedListIds.includes(id),
      )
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
