import type { Project, ProjectScript, SavedDashboard, ScriptGroup } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import {
  createPackageShellBinding,
  createProjectShellBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import { applyShellLabel } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey, getShellLocationKey } from '@shared/workspace/runtime-keys.ts'
import { sortScriptGroups } from './script-group-order.ts'
import type { ExplorerState } from './state.ts'
import {
  collapsedListToggle,
  type ExplorerTreeNode,
  folderMissingNode,
  INNER_CAPTION,
  type ListToggleNode,
  PROJECT_CAPTION,
  unwrapSingleTreeRoot,
} from './tree-nodes.ts'

interface ScriptsNodeBase extends ExplorerTreeNode {
  children?: readonly ExplorerItem[]
}
export interface ScriptNode extends ScriptsNodeBase {
  kind: 'script'
  projectId: string
  hint: string
  custom: boolean
  pinned: boolean
}
export interface TerminalNode extends ScriptsNodeBase {
  kind: 'terminal'
  binding: ShellBinding
  pinned: boolean
}
export type ExplorerItem =
  | ScriptNode
  | TerminalNode
  | (ScriptsNodeBase & { kind: 'project'; project: Project; missing: boolean })
  | (ScriptsNodeBase & { kind: 'group'; projectId: string; group: ScriptGroup; pinned: boolean })
  | (ScriptsNodeBase & { kind: 'dashboard'; dashboard: SavedDashboard })
  | (ScriptsNodeBase & { kind: 'section' })
  | (ScriptsNodeBase & { kind: 'folder-missing' | 'add-script'; projectId: string })
  | ListToggleNode<ExplorerItem>

export function scriptTreeShellBinding(node: ExplorerItem): ShellBinding | null {
  if (node.kind === 'terminal') return node.binding
  if (node.kind === 'project') return node.missing ? null : createProjectShellBinding(node.project)
  return node.kind === 'group' ? createPackageShellBinding({ id: node.projectId }, node.group) : null
}

const SHARED_DASHBOARDS = 'shared-dashboards'

/** The rows that can be collapsed, with their project. */
export function listScriptsContainers(projects: readonly Project[]): Map<string, string | null> {
  return new Map<string, string | null>([
    [SHARED_DASHBOARDS, null],
    ...projects.flatMap(({ id, scriptGroups }) =>
      [id, ...scriptGroups.map(group => group.id)].map(row => [row, id] as const),
    ),
  ])
}

export function scriptNode(
  { id, label, command, scriptContent, sourceType }: ProjectScript,
  projectId: string,
  pinnedIds: readonly string[],
): ScriptNode {
  return {
    id,
    kind: 'script',
    label,
    projectId,
    hint: scriptContent ?? command,
    custom: sourceType === 'custom',
    pinned: pinnedIds.includes(id),
    statusKeys: [id],
  }
}
export function terminalNode(
  binding: ShellBinding,
  { shellLabels, pinnedShellIds }: Pick<ExplorerState, 'shellLabels' | 'pinnedShellIds'>,
): TerminalNode {
  const id = getShellLocationKey(binding)
  const labelled = applyShellLabel(binding, shellLabels)
  return {
    id,
    kind: 'terminal',
    label: labelled.label,
    projectId: binding.projectId,
    binding: labelled,
    pinned: pinnedShellIds.includes(id),
    statusKeys: [id],
  }
}

const byOrder =
  (order: readonly string[]) =>
  <T extends { id: string }>(items: readonly T[]): T[] => {
    const place = (id: string) => (order.includes(id) ? order.indexOf(id) : order.length)
    return items.toSorted((a, b) => place(a.id) - place(b.id))
  }
export function pinnedFirst<T extends { id: string }>(items: readonly T[], pinned: readonly string[]): T[] {
  return [...items.filter(({ id }) => pinned.includes(id)), ...items.filter(({ id }) => !pinned.includes(id))]
}
const keysOf = (nodes: readonly ExplorerTreeNode[]) => nodes.flatMap(({ statusKeys = [] }) => statusKeys)

const dashboardStatusKeys = ({ root }: SavedDashboard) =>
  listLayoutPanes(root).flatMap(({ id, binding }) => getBindingRuntimeKey(binding, id) ?? [])

export interface ScriptsTreeSource {
  projects: readonly Project[]
  /** The only project that is shown; null if all are. */
  spaceProjectId: string | null
  dashboards: readonly SavedDashboard[]
  explorer: Pick<
    ExplorerState,
    | 'projectOrder'
    | 'dashboardOrder'
    | 'pinnedGroupIds'
    | 'pinnedScriptIds'
    | 'pinnedShellIds'
    | 'savedShellIds'
    | 'shellLabels'
    | 'expandedListIds'
  >
  missingProjectIds: readonly string[]
  canManageScripts: boolean
  limit: number
  /** The project to which a dashboard belongs; null if its panes are of several projects. */
  projectOfDashboard: (dashboard: SavedDashboard) => string | null
  /** All projects that the dashboard's panes belong to. */
  projectsOfDashboard: (dashboard: SavedDashboard) => readonly string[]
}

function savedShell(binding: ShellBinding, explorer: ScriptsTreeSource['explorer']): TerminalNode[] {
  return explorer.savedShellIds.includes(getShellLocationKey(binding))
    ? [terminalNode(binding, explorer)]
    : []
}
/** The packages of a project with their scripts, which are most of the panel's rows. */
export function buildPackageNodes(
  project: Project,
  { explorer, limit }: Pick<ScriptsTreeSource, 'explorer' | 'limit'>,
): readonly ExplorerItem[] {
  const { expandedListIds, pinnedGroupIds, pinnedScriptIds } = explorer
  const projectId = project.id
  return sortScriptGroups(project.path, project.scriptGroups, pinnedGroupIds).map((group): ExplorerItem => {
    const { id, label } = group
    const shell = savedShell(createPackageShellBinding(project, group), explorer)
    const scripts = pinnedFirst(group.scripts, pinnedScriptIds).map(script =>
      scriptNode(script, projectId, pinnedScriptIds),
    )
    const cut = { listId: id, scope: 'script', limit, expandedListIds, projectId }
    return {
      id,
      kind: 'group',
      label,
      projectId,
      group,
      pinned: pinnedGroupIds.includes(id),
      defaultExpanded: true,
      ui: INNER_CAPTION,
      statusKeys: keysOf([...shell, ...scripts]),
      children: [...shell, ...collapsedListToggle<ExplorerItem>(scripts, cut)] as ExplorerItem[],
    }
  })
}

/** The nodes of the scripts panel. Callers that build them often pass a cached `packagesOf`. */
export function buildScriptsNodes(
  source: ScriptsTreeSource,
  packagesOf = (project: Project) => buildPackageNodes(project, source),
): readonly ExplorerItem[] {
  const { explorer, limit, spaceProjectId: space } = source
  const { expandedListIds } = explorer
  const dashboards = byOrder(explorer.dashboardOrder)(source.dashboards)

  const dashboardNode = (dashboard: SavedDashboard): ExplorerItem => ({
    id: dashboard.id,
    kind: 'dashboard',
    label: dashboard.name,
    projectId: source.projectOfDashboard(dashboard),
    dashboard,
    statusKeys: dashboardStatusKeys(dashboard),
  })
  function projectNode(project: Project): ExplorerItem {
    const { id, name: label } = project
    const base = { id, kind: 'project', label, projectId: id, project } as const
    const look = { defaultExpanded: true, ui: PROJECT_CAPTION }
    if (!space && source.missingProjectIds.includes(id)) {
      return { ...base, ...look, missing: true, children: [folderMissingNode(id)] }
    }
    const own = dashboards.filter(dashboard => source.projectOfDashboard(dashboard) === id).map(dashboardNode)
    const shell = savedShell(createProjectShellBinding(project), explorer)
    const groups = packagesOf(project)
    const cut = { listId: id, scope: 'package', limit, expandedListIds, projectId: id }
    const children = [...own, ...shell, ...collapsedListToggle(groups, cut)] as ExplorerItem[]
    if (!children.length && !space && source.canManageScripts)
      children.push({ id: `add-script:${id}`, kind: 'add-script', label: 'Add script', projectId: id })
    const statusKeys = keysOf([...own, ...shell, ...groups])
    return { ...base, ...look, missing: false, statusKeys, children }
  }

  const shown = source.projects.filter(({ id }) => !space || id === space)
  const projects = byOrder(explorer.projectOrder)(shown).map(projectNode)
  const roots = space ? unwrapSingleTreeRoot(projects, ({ kind }) => kind === 'project') : projects
  const shared = dashboards
    .filter(dashboard => source.projectOfDashboard(dashboard) === null)
    .filter(dashboard => !space || source.projectsOfDashboard(dashboard).includes(space))
    .map(dashboardNode)
  if (!shared.length) return roots
  const section: ExplorerItem = {
    id: SHARED_DASHBOARDS,
    kind: 'section',
    label: 'Shared dashboards',
    defaultExpanded: true,
    ui: PROJECT_CAPTION,
    statusKeys: keysOf(shared),
    children: shared,
  }
  return [...roots, section]
}

/** A row of the scripts panel that has a status, even if the row is hidden. */
export interface ScriptsLeaf {
  id: string
  projectIds: readonly string[]
  statusKeys: readonly string[]
}
export function listShellLeaves(
  projects: readonly Project[],
  { savedShellIds }: Pick<ExplorerState, 'savedShellIds'>,
): ScriptsLeaf[] {
  const saved = new Set(savedShellIds)
  return projects
    .flatMap(project => [
      createProjectShellBinding(project),
      ...project.scriptGroups.map(group => createPackageShellBinding(project, group)),
    ])
    .map(binding => ({ id: getShellLocationKey(binding), projectId: binding.projectId }))
    .filter(({ id }) => saved.has(id))
    .map(({ id, projectId }) => ({ id, projectIds: [projectId], statusKeys: [id] }))
}
export function listDashboardLeaves({
  dashboards,
  projectsOfDashboard,
}: Pick<ScriptsTreeSource, 'dashboards' | 'projectsOfDashboard'>): ScriptsLeaf[] {
  return dashboards.map(dashboard => ({
    id: dashboard.id,
    projectIds: projectsOfDashboard(dashboard),
    statusKeys: dashboardStatusKeys(dashboard),
  }))
}
