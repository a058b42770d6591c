/*
 * Turns saved dashboards that aren't open and recently closed workspaces into dropdown items, each
 * list passing from the store through a filter to a computed of entries. The entries are then
 * wrapped in submenus for other menus to include. Since all steps are computed, opening or closing
 * a tab updates the lists.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { ClosedWorkspace, SavedDashboard } from '@shared/contract/workspace.ts'
import { computed, type ComputedRef } from 'vue'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import {
  filterRecentlyClosedWorkspaces,
  listUnopenedDashboards,
} from '@/model/workspace/tabs/closed-workspaces.ts'
import { dashboardIcon } from '@/model/workspace/tabs/dashboard-icons.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Saved dashboards that aren't open, in the order in which the explorer lists them. */
function useClosedSavedDashboards(): ComputedRef<SavedDashboard[]> {
  const { state } = useVelmora()
  return computed(() =>
    listUnopenedDashboards(state.data.dashboards, state.tabs, state.explorer.dashboardOrder),
  )
}
/** Closed tabs that can be restored, the last one first. */
function useRecentlyClosedList(): ComputedRef<ClosedWorkspace[]> {
  const { state } = useVelmora()
  return computed(() =>
    filterRecentlyClosedWorkspaces(state.recentlyClosedWorkspaces, state.tabs, state.data.dashboards),
  )
}

export interface WorkspaceListItems {
  dashboards: ComputedRef<DropdownMenuItem[]>
  /** Menu entry that lists the closed tabs. Disabled if there are none. */
  recentlyClosedWorkspacesMenu: ComputedRef<DropdownMenuItem>
  /**
   * Holds just the submenus that have entries, so it may be empty.
   */
  submenus: ComputedRef<DropdownMenuItem[]>
}
export function useWorkspaceListItems(): WorkspaceListItems {
  const store = useVelmora()
  const kbds = useShortcutKbds()
  const savedDashboards = useClosedSavedDashboards()
  const recentlyClosed = useRecentlyClosedList()
  const dashboards = computed(() =>
    savedDashboards.value.map(({ id, name, icon }) => ({
      label: name,
      description: store.getDashboardProject(id)?.name,
      icon: dashboardIcon(icon),
      onSelect: () => void store.openDashboard(id),
    })),
  )
  // Only the first entry shows the shortcut, since reopening by key concerns the workspace closed
  // last.
  const closed = computed(() =>
    recentlyClosed.value.map(({ id, name, icon }, index) => ({
      label: name,
      icon: icon ? dashboardIcon(icon) : 'i-lucide-panels-top-left',
      kbds: index === 0 ? kbds('reopenClosedWorkspace') : [],
      onSelect: () => store.reopenClosedWorkspace(id),
    })),
  )
  // With no closed workspaces the length is 0, and spreading 0 adds no property: the entry is then
  // disabled and has no children key at all.
  const recentlyClosedWorkspacesMenu = computed(() => ({
    label: 'Recently closed workspaces',
    icon: 'i-lucide-history',
    disabled: !closed.value.length,
    ...(closed.value.length && { children: closed.value }),
  }))
  const savedDashboardsMenu = computed(() => ({
    label: 'Saved dashboards',
    icon: 'i-lucide-layout-dashboard',
    children: dashboards.value,
  }))
  // An empty list is left out here, whereas recentlyClosedWorkspacesMenu used by itself stays as a
  // disabled entry. With two dashboards and nothing closed, the result is the dashboards submenu
  // alone.
  const submenus = computed(() => [
    ...(dashboards.value.length ? [savedDashboardsMenu.value] : []),
    ...(closed.value.length ? [recentlyClosedWorkspacesMenu.value] : []),
  ])
  return { dashboards, recentlyClosedWorkspacesMenu, submenus }
}
