import type { Project, SavedDashboard, ScriptGroup } from '@shared/contract/workspace.ts'
import type { PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import {
  createPackageShellBinding,
  createProjectShellBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import { applyShellLabel } from '@shared/workspace/pane-bindings.ts'
import { getShellLocationKey } from '@shared/workspace/runtime-keys.ts'
import type { ExplorerState } from './state.ts'

export type ScriptsRow = {
  id: string
  /** The project's own row is 0; where one project is shown alone, what lies in it is. */
  depth: number
  projectId: string | null
} & (
  | { kind: 'project'; project: Project; expanded: boolean; missing: boolean }
  | { kind: 'section'; label: string; expanded: boolean }
  | { kind: 'group'; group: ScriptGroup; expanded: boolean; pinned: boolean }
  | { kind: 'script'; scriptId: string; label: string; command: string; custom: boolean; pinned: boolean }
  | { kind: 'terminal'; binding: ShellBinding; pinned: boolean }
  | { kind: 'dashboard'; dashboard: SavedDashboard }
  | { kind: 'toggle'; listId: string; hidden: number }
  | { kind: 'folder-missing' | 'add-script' }
)

/** The row that stands for what a pane shows. */
export function scriptsRowIdOf(binding: PaneBinding | null): string | null {
  if (binding?.kind === 'script') return binding.scriptId
  return binding?.kind === 'shell' ? getShellLocationKey(binding) : null
}

/** The terminal that belongs to the place of a row. */
export function scriptsRowShell(row: ScriptsRow): ShellBinding | null {
  if (row.kind === 'terminal') return row.binding
  if (row.kind === 'project') return row.missing ? null : createProjectShellBinding(row.project)
  return row.kind === 'group' ? createPackageShellBinding({ id: row.projectId! }, row.group) : null
}

interface Source {
  projects: readonly Project[]
  /** Shows this project alone. */
  spaceProjectId: string | null
  dashboards: readonly SavedDashboard[]
  explorer: ExplorerState
  missingProjectIds: readonly string[]
  /** How many of a long list are shown until someone asks for all. */
  limit: number
  projectOfDashboard: (dashboard: SavedDashboard) => string | null
}

// Everything is open until someone closes it, so what is closed is remembered.
export const closedKey = (id: string) => `closed:${id}`

const byOrder =
  (order: readonly string[]) =>
  <T extends { id: string }>(items: readonly T[]): T[] => {
    const place = (id: string) => (order.includes(id) ? order.indexOf(id) : order.length)
    return items.toSorted((a, b) => place(a.id) - place(b.id))
  }
export function pinnedFirst<T extends { id: string }>(items: readonly T[], pinned: readonly string[]): T[] {
  return [...items.filter(({ id }) => pinned.includes(id)), ...items.filter(({ id }) => !pinned.includes(id))]
}

/** The rows of the scripts panel from top to bottom, without those inside closed ones. */
export function buildScriptsRows(source: Source): ScriptsRow[] {
  const { explorer, limit } = source
  const isOpen = (id: string) => !explorer.expandedItemIds.includes(closedKey(id))
  const dashboards = byOrder(explorer.dashboardOrder)(source.dashboards)

  function limited(items: ScriptsRow[], listId: string, depth: number, projectId: string): ScriptsRow[] {
    const isFull = explorer.expandedListIds.includes(listId)
    if (items.length <= limit) return items
    const toggle: ScriptsRow = {
      id: `list-toggle:${listId}`,
      kind: 'toggle',
      depth,
      projectId,
      listId,
      hidden: isFull ? 0 : items.length - limit,
    }
    return [...(isFull ? items : items.slice(0, limit)), toggle]
  }
  function shellRow(binding: ShellBinding, depth: number): ScriptsRow[] {
    const id = getShellLocationKey(binding)
    if (!explorer.savedShellIds.includes(id)) return []
    const labelled = applyShellLabel(binding, explorer.shellLabels)
    const pinned = explorer.pinnedShellIds.includes(id)
    return [{ id, kind: 'terminal', depth, projectId: binding.projectId, binding: labelled, pinned }]
  }
  function groupRows(project: Project, group: ScriptGroup): ScriptsRow[] {
    const projectId = project.id
    const expanded = isOpen(group.id)
    const pinned = explorer.pinnedGroupIds.includes(group.id)
    const row: ScriptsRow = { id: group.id, kind: 'group', depth: 1, projectId, group, expanded, pinned }
    if (!expanded) return [row]
    const scripts = pinnedFirst(group.scripts, explorer.pinnedScriptIds).map(
      ({ id, label, command, scriptContent, sourceType }): ScriptsRow => ({
        id,
        kind: 'script',
        depth: 2,
        projectId,
        scriptId: id,
        label,
        command: scriptContent ?? command,
        custom: sourceType === 'custom',
        pinned: explorer.pinnedScriptIds.includes(id),
      }),
    )
    return [
      row,
      ...shellRow(createPackageShellBinding(project, group), 2),
      ...limited(scripts, group.id, 2, projectId),
    ]
  }
  const dashboardRow = (dashboard: SavedDashboard, projectId: string | null): ScriptsRow => ({
    id: dashboard.id,
    kind: 'dashboard',
    depth: 1,
    projectId,
    dashboard,
  })
  function projectRows(project: Project): ScriptsRow[] {
    const { id: projectId, scriptGroups } = project
    const missing = source.missingProjectIds.includes(projectId)
    const expanded = projectId === source.spaceProjectId || isOpen(projectId)
    const row: ScriptsRow = {
      id: projectId,
      kind: 'project',
      depth: 0,
      projectId,
      project,
      expanded,
      missing,
    }
    if (!expanded) return [row]
    if (missing)
      return [row, { id: `${projectId}__folder-missing`, kind: 'folder-missing', depth: 1, projectId }]
    const own = dashboards.filter(dashboard => source.projectOfDashboard(dashboard) === projectId)
    const rows = [
      ...own.map(dashboard => dashboardRow(dashboard, projectId)),
      ...shellRow(createProjectShellBinding(project), 1),
      ...pinnedFirst(scriptGroups, explorer.pinnedGroupIds).flatMap(group => groupRows(project, group)),
    ]
    return rows.length
      ? [row, ...rows]
      : [row, { id: `add-script:${projectId}`, kind: 'add-script', depth: 1, projectId }]
  }

  const { spaceProjectId: space } = source
  const shown = source.projects.filter(({ id }) => !space || id === space)
  const shared = space ? [] : dashboards.filter(dashboard => source.projectOfDashboard(dashboard) === null)
  const sectionId = 'shared-dashboards'
  const section: ScriptsRow[] = shared.length
    ? [
        {
          id: sectionId,
          kind: 'section',
          depth: 0,
          projectId: null,
          label: 'Shared dashboards',
          expanded: isOpen(sectionId),
        },
        ...(isOpen(sectionId) ? shared.map(dashboard => dashboardRow(dashboard, null)) : []),
      ]
    : []
  const rows = byOrder(explorer.projectOrder)(shown).flatMap(projectRows)
  // The header names the project that is shown alone.
  if (space) return rows.slice(1).map(row => ({ ...row, depth: row.depth - 1 }))
  return [...rows, ...section]
}
