import type { DropdownMenuItem } from '@nuxt/ui'
import type { ClosedWorkspace, SavedDashboard } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { mergeOrder } from '@/model/app/lists.ts'
import { dashboardIcon } from '@/model/workspace/dashboard-icons.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** The saved dashboards that no tab shows, in the order of the explorer. */
export function useClosedSavedDashboards(): ComputedRef<SavedDashboard[]> {
  const { state } = useVelmora()
  return computed(() => {
    const open = new Set(state.tabs.map(({ dashboardId }) => dashboardId))
    const closed = new Map(
      state.data.dashboards.filter(({ id }) => !open.has(id)).map(saved => [saved.id, saved]),
    )
    return mergeOrder(state.explorer.dashboardOrder, [...closed.keys()]).map(id => closed.get(id)!)
  })
}
/** The closed tabs that can come back, the last one first. */
export function useRecentlyClosedList(): ComputedRef<ClosedWorkspace[]> {
  const { state } = useVelmora()
  const closedDashboards = useClosedSavedDashboards()
  return computed(() =>
    state.recentlyClosedWorkspaces.filter(({ id, dashboardId }) =>
      dashboardId
        ? closedDashboards.value.some(saved => saved.id === dashboardId)
        : state.tabs.every(tab => tab.id !== id),
    ),
  )
}

export interface WorkspaceListItems {
  dashboards: ComputedRef<DropdownMenuItem[]>
  closed: ComputedRef<DropdownMenuItem[]>
  /** Both as submenus, without the empty ones. */
  submenus: ComputedRef<DropdownMenuItem[]>
}
/** The menu entries that open saved dashboards and bring closed tabs back. */
export function useWorkspaceListItems(): WorkspaceListItems {
  const store = useVelmora()
  const kbds = useShortcutKbds()
  const savedDashboards = useClosedSavedDashboards()
  const recentlyClosed = useRecentlyClosedList()
  const dashboards = computed(() =>
    savedDashboards.value.map(({ id, name, icon }) => ({
      label: name,
      icon: dashboardIcon(icon),
      onSelect: () => void store.openDashboard(id),
    })),
  )
  const closed = computed(() =>
    recentlyClosed.value.map(({ id, name, icon }, index) => ({
      label: name,
      icon: icon ? dashboardIcon(icon) : 'i-lucide-panels-top-left',
      kbds: index === 0 ? kbds('reopenClosedWorkspace') : [],
      onSelect: () => store.reopenClosedWorkspace(id),
    })),
  )
  const submenus = computed(() =>
    [
      { label: 'Saved dashboards', icon: 'i-lucide-layout-dashboard', children: dashboards.value },
      { label: 'Recently closed workspaces', icon: 'i-lucide-history', children: closed.value },
    ].filter(({ children }) => children.length),
  )
  return { dashboards, closed, submenus }
}
