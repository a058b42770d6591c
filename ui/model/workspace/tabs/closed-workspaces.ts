import type { ClosedWorkspace, SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { mergeOrder } from '../../app/lists.ts'

const MAX_CLOSED = 20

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

/** What brings a tab back; a saved dashboard has its own record of what it shows. */
export function toClosedWorkspace(
  { id, icon, root, dashboardId, activeEnvByProject, spaceProjectId }: WorkspaceTab,
  name: string,
): ClosedWorkspace {
  return {
    id,
    name,
    ...(icon && { icon }),
    root: dashboardId ? null : root,
    activeEnvByProject: activeEnvByProject ?? null,
    spaceProjectId: spaceProjectId ?? null,
    ...(dashboardId && { dashboardId }),
    closedAt: Date.now(),
  }
}
/** The list with what was closed just now, each tab and dashboard once. */
export function pushClosedWorkspaces(
  list: readonly ClosedWorkspace[],
  closed: readonly ClosedWorkspace[],
): ClosedWorkspace[] {
  const isNew = (old: ClosedWorkspace) =>
    closed.every(({ id, dashboardId }) => id !== old.id && (!dashboardId || dashboardId !== old.dashboardId))
  return [...closed.toReversed(), ...list.filter(isNew)].slice(0, MAX_CLOSED)
}
export function removeClosedWorkspace(list: readonly ClosedWorkspace[], id: string): ClosedWorkspace[] {
  return list.filter(entry => entry.id !== id)
}
