import type { PaletteSource } from '../palette-groups.ts'
import type { PaletteGroup, PaletteItem } from '../palette-item.ts'

const iconOf = (name: string | undefined) =>
  name ? `i-${name.replace(':', '-')}` : 'i-lucide-panels-top-left'

/** Open tabs, those closed last, and saved dashboards. */
export function buildWorkspaceGroups({ store, kbds }: PaletteSource): PaletteGroup[] {
  const { state } = store
  const isOpenDashboard = (id?: string) => !!id && state.tabs.some(({ dashboardId }) => dashboardId === id)

  const tabs = state.tabs.map((tab): PaletteItem => {
    const focused = store.getPaneBinding(state.focusedPaneByTab[tab.id] ?? '')
    const project = store.getProjectForBinding(focused)
    return {
      id: `workspace:${tab.id}`,
      label: store.getTabLabel(tab.id) ?? tab.name,
      suffix: tab.kind === 'dashboard' ? 'Dashboard tab' : 'Workspace tab',
      description: project?.name,
      icon: tab.kind === 'dashboard' ? iconOf(tab.icon) : 'i-lucide-panels-top-left',
      projectId: project?.id,
      onSelect: () => store.activateTab(tab.id),
    }
  })
  const closed = state.recentlyClosedWorkspaces.filter(({ id, dashboardId }) =>
    dashboardId
      ? !isOpenDashboard(dashboardId) && state.data.dashboards.some(saved => saved.id === dashboardId)
      : !state.tabs.some(tab => tab.id === id),
  )
  const reopen = closed.map(({ id, name, dashboardId }, index): PaletteItem => ({
    id: `workspace:reopen:${id}`,
    label: `Reopen: ${name}`,
    description: dashboardId ? 'Reopen this saved dashboard' : 'Restore this closed workspace with its panes',
    suffix: 'Recently closed',
    icon: 'i-lucide-history',
    kbds: index === 0 ? kbds('reopenClosedWorkspace') : undefined,
    fields: { context: `reopen closed workspace restore ${name}` },
    onSelect: () => store.reopenClosedWorkspace(id),
  }))
  const dashboards = state.data.dashboards
    .filter(({ id }) => !isOpenDashboard(id) && !closed.some(({ dashboardId }) => dashboardId === id))
    .map(({ id, name, icon, attachedProjectId }): PaletteItem => ({
      id: `workspace:dashboard:${id}`,
      label: name,
      description: 'Open this saved dashboard',
      suffix: 'Saved dashboard',
      icon: iconOf(icon),
      projectId: attachedProjectId,
      fields: { context: `open saved dashboard ${name}` },
      onSelect: () => store.openDashboard(id),
    }))
  return [{ id: 'workspaces', label: 'Workspaces', items: [...tabs, ...reopen, ...dashboards] }]
}
