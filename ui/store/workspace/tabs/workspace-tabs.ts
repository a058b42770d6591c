/*
 * Combines the operations on dashboards, tabs, project spaces and pending projects into one
 * object, all built on the same context.
 */
import type { WorkspaceContext } from '../base/workspace-context.ts'
import { createDashboards, type Dashboards } from './dashboards.ts'
import { createPendingProjects, type PendingProjects } from './pending-projects.ts'
import { createProjectSpaces, type ProjectSpaces } from './project-spaces.ts'
import { createTabOperations, type TabOperations } from './tab-operations.ts'

export interface WorkspaceTabs
  extends Omit<Dashboards, 'saveWorkspaceAsDashboard'>, TabOperations, ProjectSpaces, PendingProjects {}

export function createWorkspaceTabs(context: WorkspaceContext): WorkspaceTabs {
  const dashboards = createDashboards(context)
  // `saveWorkspaceAsDashboard` is kept out of the public result. Tab operations receive the full
  // `dashboards` object, because renaming a tab calls it.
  const { saveWorkspaceAsDashboard: _, ...dashboardOperations } = dashboards
  const spaces = createProjectSpaces(context)
  return {
    ...dashboardOperations,
    ...createTabOperations(context, dashboards),
    ...spaces,
    ...createPendingProjects(context, spaces),
  }
}
