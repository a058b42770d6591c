import type { ClosedWorkspace, SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { mergeOrder } from '../../app/lists.ts'

const MAX_CLOSED = 20

type Tabs = readonly Pick<WorkspaceTab, 'id' | 'dashboardId'>[]

/** The saved dashboards without an open tab, in the explorer's order. */
export function listUnopenedDashboards(
  dashboards: readonly SavedDashboard[],
  tabs: Tabs,
  order: readonly string[],
): SavedDashboard[] {
  const open = new Set(tabs.map(({ dashboardId }) => dashboardId))
  const closed = new Map(dashboards.filter(({ id }) => !open.has(id)).map(saved => [saved.id, saved]))
  return mergeOrder(order, [...closed.keys()]).map(id => closed.get(id)!)
}
/**
 * The closed tabs that can be reopened, the latest first. The last tab stays open without its panes, and can be filled with them
 * again.
 */
export function filterRecentlyClosedWorkspaces(
  closed: readonly ClosedWorkspace[],
  tabs: readonly Pick<WorkspaceTab, 'id' | 'dashboardId' | 'root'>[],
  dashboards: readonly SavedDashboard[],
): ClosedWorkspace[] {
  const unopened = new Set(listUnopenedDashboards(dashboards, tabs, []).map(({ id }) => id))
  return closed.filter(
    ({ id, dashboardId }) =>
      tabs.every(tab => tab.id !== id || !tab.root) && (!dashboardId || unopened.has(dashboardId)),
  )
}

/** The record with which a closed tab can be reopened. It has no layout for a saved dashboard, which stores its own. */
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
/** Adds closed tabs to the list. Each tab and dashboard appears once. */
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
