import type { ClosedWorkspace, SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { mergeOrder } from '../app/lists.ts'

type Tabs = readonly Pick<WorkspaceTab, 'id' | 'dashboardId'>[]

/** The saved dashboards that no tab shows, in the order of the explorer. */
export function listUnopenedDashboards(
  dashboards: readonly SavedDashboard[],
  tabs: Tabs,
  order: readonly string[],
): SavedDashboard[] {
  const open = new Set(tabs.map(({ dashboardId }) => dashboardId))
  const closed = new Map(dashboards.filter(({ id }) => !open.has(id)).map(saved => [saved.id, saved]))
  return mergeOrder(order, [...closed.keys()]).map(id => closed.get(id)!)
}
/** The closed tabs that can come back, the last one first. */
export function filterRecentlyClosedWorkspaces(
  closed: readonly ClosedWorkspace[],
  tabs: Tabs,
  dashboards: readonly SavedDashboard[],
): ClosedWorkspace[] {
  const unopened = new Set(listUnopenedDashboards(dashboards, tabs, []).map(({ id }) => id))
  return closed.filter(
    ({ id, dashboardId }) => tabs.every(tab => tab.id !== id) && (!dashboardId || unopened.has(dashboardId)),
  )
}
