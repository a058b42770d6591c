/*
 * Builds the palette items for workspaces: open tabs, terminals inside or outside them, closed
 * workspaces and saved dashboards. `buildWorkspaceItems` reads the store and joins the lists,
 * while the helpers above it turn one tab or activity node into items. An item for something open
 * activates or focuses it, and the others open or restore it. The lists are matched against each
 * other, so that a dashboard isn't offered both as recently closed and as saved.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { interruptsWork } from '@/model/explorer/activity-tree.ts'
import {
  filterRecentlyClosedWorkspaces,
  listUnopenedDashboards,
} from '@/model/workspace/tabs/closed-workspaces.ts'
import { dashboardIcon } from '@/model/workspace/tabs/dashboard-icons.ts'
import { getPreferredPaneId } from '@/model/workspace/tabs/tabs.ts'
import type { CommandPaletteItem, PaletteSource } from '../palette-item.ts'

const TAB_ICON = 'i-lucide-panels-top-left'

/**
 * Builds the item for a tab. It names the project whose tabs include it, or if that is the same for all tabs, the running script.
 */
function tabItem(
  { store }: PaletteSource,
  tab: WorkspaceTab,
  space: string | null,
  isInSpace: boolean,
): CommandPaletteItem {
  const { state } = store
  // One pane speaks for the whole tab: its binding supplies the script and the project.
  const binding = store.getPaneBinding(getPreferredPaneId(state, tab) ?? '')
  const script = binding?.kind === 'script' ? store.getScriptById(binding.scriptId) : null
  const isDashboard = tab.kind === 'dashboard'
  const label = store.getTabLabel(tab.id) ?? tab.name
  const kind = isDashboard ? 'Dashboard tab' : 'Workspace tab'
  const panes = listLayoutPanes(tab.root)
  // A tab with several panes is only called "2 panes", so the names of its panes are listed.
  const several = panes.length > 1 && !isDashboard ? panes.map(({ id }) => store.getPaneTitle(id)) : null
  // Pane names come first, then the script if its label differs from the tab's, then the kind. A
  // tab "dev" that runs the script "dev" gets "Workspace tab"; if the tab is called "Server", it
  // gets "dev".
  const suffix = several?.join(', ') ?? (script && script.label !== label ? script.label : kind)
  // Without a script this is the kind. It then equals the suffix of a tab with one pane, and the
  // description is left out instead of repeating it.
  const command = script?.scriptContent ?? script?.command ?? kind

  // A tab in the filtered space is named after that space, even if it belongs to another project.
  // Other tabs use their own project, or else that of their layout.
  const spaceProject =
    store.getProjectById(isInSpace ? space : tab.spaceProjectId) ?? store.getLayoutProject(tab.root)
  const place = spaceProject?.name ?? 'All'
  // With several panes, the label "2 panes" is searched as a detail, and the pattern cuts the
  // number off, so that "panes" is part of the context.
  return {
    id: `workspace:${tab.id}`,
    kind: 'workspace',
    label,
    description: space ? place : command === suffix ? undefined : command,
    suffix,
    icon: isDashboard ? dashboardIcon(tab.icon) : TAB_ICON,
    search: {
      projectId: store.getProjectForBinding(binding)?.id,
      fields: {
        // "2 panes" isn't a real name. It therefore counts less than a label.
        ...(several && { label: '', detail: label }),
        context: [
          [several ? '' : label, script?.sourceName, suffix, ...(space ? [command, place] : [])]
            .filter(Boolean)
            .join(' '),
          several ? label.replace(/^\d+ /, '') : undefined,
        ],
        group: script?.sourceName,
        path: script?.sourcePath,
        command: script?.command,
        cwd: script?.cwd,
      },
    },
    onSelect: () => store.activateTab(tab.id),
  }
}

/**
 * Lists the terminals in tabs with several panes, because the item for the tab leads to whichever pane is active. Scripts and
 * threads have items of their own.
 */
function buildTerminalPaneItems({ store }: PaletteSource, { id: tabId, root }: WorkspaceTab) {
  const panes = listLayoutPanes(root)
  // With a single pane, the tab's item already leads to the terminal.
  if (panes.length < 2) return []
  return panes.flatMap(({ id }): CommandPaletteItem[] => {
    const binding = store.getPaneBinding(id)
    if (binding?.kind !== 'shell' && binding?.kind !== 'customScript') return []
    // There may be no state for the pane yet. The description takes the live directory first, then
    // the stored one, then that of the binding.
    const { cwd, liveCwd } = store.state.terminalPanes[id] ?? {}
    return [
      {
        id: `workspace:pane:${id}`,
        kind: 'workspace',
        label: store.getPaneTitle(id),
        description: liveCwd || cwd || binding.cwd,
        suffix: 'Open terminal',
        icon: 'i-lucide-square-terminal',
        search: { fields: { context: 'terminal pane' } },
        // Needs the tab as well as the pane, since the pane may be in a tab that isn't active.
        onSelect: () => store.focusPane(tabId, id),
      },
    ]
  })
}

/** Lists terminals without a pane in which a program runs or has failed. Scripts have items of their own. */
function buildClosedTerminalItems({ store }: PaletteSource): CommandPaletteItem[] {
  // The nodes at the top are only groups here; the terminals are among their children.
  const nodes = store.activityNodes.value.flatMap(({ children }) => children)
  return nodes.flatMap((node): CommandPaletteItem[] => {
    const { id, isShown, item, label, projectName, status } = node
    const { binding, command, cwd } = item
    // A terminal that is shown has a pane, and can be reached through its tab.
    if (isShown || (binding?.kind !== 'shell' && binding?.kind !== 'customScript')) return []
    // Also decides the suffix: a terminal that passes the next check without being at work must
    // have failed.
    const isAtWork = interruptsWork(node)
    if (!isAtWork && status !== 'failed') return []
    return [
      {
        id: `workspace:terminal:${id}`,
        kind: 'workspace',
        label,
        description: command ?? cwd,
        suffix: isAtWork ? 'Runs in a closed pane' : 'Ended in a closed pane',
        icon: 'i-lucide-square-terminal',
        paneOpen: true,
        search: { fields: { context: `terminal closed pane ${projectName ?? ''}`, command, cwd } },
        // Passes on the existing binding, so that the pane belongs to this terminal and not to a
        // new one.
        onSelect: () =>
          store.openPane({ binding, placement: { mode: 'dedicated' }, reuse: { anyOpenPane: true } }),
      },
    ]
  })
}

/** Lists open tabs, recently closed ones, terminals that run without a pane, and saved dashboards. */
export function buildWorkspaceItems(source: PaletteSource): CommandPaletteItem[] {
  const { store, kbds } = source
  const { data, explorer, recentlyClosedWorkspaces, tabs } = store.state

  // Needed twice: for the items that reopen, and to keep their dashboards out of the list of saved
  // ones.
  const closed = filterRecentlyClosedWorkspaces(recentlyClosedWorkspaces, tabs, data.dashboards)
  // Only the first entry shows the shortcut, because the keys reopen a single workspace. The order
  // of `closed` must therefore be kept.
  const reopen = closed.map(({ id, name, dashboardId }, index): CommandPaletteItem => ({
    id: `workspace:reopen:${id}`,
    kind: 'workspace',
    label: `Reopen: ${name}`,
    description: dashboardId ? 'Reopen this saved dashboard' : 'Restore this closed workspace with its panes',
    suffix: 'Recently closed',
    icon: 'i-lucide-history',
    kbds: index === 0 ? kbds('reopenClosedWorkspace') : undefined,
    search: {
      fields: {
        label: name,
        description: 'Reopen closed workspace',
        context: `reopen closed workspace restore ${name}`,
      },
    },
    onSelect: () => store.reopenClosedWorkspace(id),
  }))
  // A dashboard that was closed recently is already offered with "Reopen:", so it is skipped here.
  const dashboards = listUnopenedDashboards(data.dashboards, tabs, explorer.dashboardOrder)
    .filter(({ id }) => !closed.some(({ dashboardId }) => dashboardId === id))
    .map(({ id, name, icon, attachedProjectId }): CommandPaletteItem => ({
      id: `workspace:dashboard:${id}`,
      kind: 'workspace',
      label: name,
      description: 'Open this saved dashboard',
      suffix: 'Saved dashboard',
      icon: dashboardIcon(icon),
      search: {
        projectId: attachedProjectId,
        fields: { description: '', context: `open saved dashboard ${name}` },
      },
      onSelect: () => store.openDashboard(id),
    }))
  // If tabs aren't filtered by space, this is null even when a space is active, and the items then
  // don't name a project as their place.
  const space = store.state.settings.spacesFilterTabs ? store.activeSpace.value : null
  // Tabs outside the space are listed, too. The set only tells `tabItem` which project to name.
  const inSpace = new Set(store.tabsOfSpace(space).map(({ id }) => id))
  const open = tabs.map(tab => tabItem(source, tab, space, inSpace.has(tab.id)))
  const terminals = tabs.flatMap(tab => buildTerminalPaneItems(source, tab))
  // Open things come first, and those that must be opened again last.
  return [...open, ...terminals, ...buildClosedTerminalItems(source), ...reopen, ...dashboards]
}
