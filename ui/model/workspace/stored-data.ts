/*
 * Brings stored app data into a complete shape and works out which parts a change touches. Project
 * ids are the pivot: they are collected first, and dashboards and template defaults are then
 * checked against them. A change is merged with the held projects before it is normalized, so its
 * references are judged by the resulting project list. Merging and repairing reuse the objects of
 * untouched records, so identity shows what changed.
 */
import type {
  AppData,
  AppDataChange,
  AppDataList,
  Project,
  ProjectTemplateDefault,
  SavedDashboard,
  WorkspaceTab,
} from '@shared/contract/workspace.ts'
import { isPlainRecord, mapRecord, trimmedOrAbsent, trimmedOrNull } from '@shared/value-coercers.ts'
import { normalizeLayoutTree } from '@shared/workspace/layout-normalize.ts'
import { hasBoundPane } from '@shared/workspace/layout-tree.ts'
import { knownIdOrNull } from '../app/lists.ts'
import { DEFAULT_DASHBOARD_ICON } from './state.ts'

/**
 * A template default counts only with a non-empty template id. Whether that template still exists
 * isn't checked here.
 */
function isProjectTemplateDefault(value: unknown): value is ProjectTemplateDefault {
  if (!isPlainRecord(value)) return false
  if (value.kind === 'none') return true
  return value.kind === 'template' && typeof value.templateId === 'string' && value.templateId !== ''
}

function normalizeProjectTemplateDefaults(
  value: unknown,
  projectIds: ReadonlySet<string>,
): Record<string, ProjectTemplateDefault> {
  return mapRecord(value, (own, id) =>
    projectIds.has(id) && isProjectTemplateDefault(own) ? own : undefined,
  )
}
function normalizeSavedDashboard(dashboard: SavedDashboard, projectIds: ReadonlySet<string>): SavedDashboard {
  return {
    ...dashboard,
    icon: trimmedOrAbsent(dashboard.icon) ?? DEFAULT_DASHBOARD_ICON,
    attachedProjectId: knownIdOrNull(trimmedOrNull(dashboard.attachedProjectId), projectIds),
    root: normalizeLayoutTree(dashboard.root),
  }
}

/** Completes the record and removes references to deleted projects. */
export function normalizeAppData(raw: Partial<AppData>): AppData {
  // Anything but an array becomes an empty list, so that the `map` calls below can't fail on it.
  const list = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : [])
  const projects = list(raw.projects)
  const projectIds = new Set(projects.map(({ id }) => id))
  // `raw` is spread first so that the completed fields replace its own, while other fields pass
  // through as they are.
  return {
    ...raw,
    projects,
    dashboards: list(raw.dashboards).map(dashboard => normalizeSavedDashboard(dashboard, projectIds)),
    automations: list(raw.automations),
    libraryItems: list(raw.libraryItems),
    templates: list(raw.templates),
    defaultTemplateId: typeof raw.defaultTemplateId === 'string' ? raw.defaultTemplateId : null,
    projectTemplateDefaults: normalizeProjectTemplateDefaults(raw.projectTemplateDefaults, projectIds),
  }
}

type Listed = { id: string }
const LISTS: readonly AppDataList[] = ['projects', 'dashboards', 'automations', 'libraryItems', 'templates']

/** The changed parts of the app data. Records that the change doesn't contain keep their identity. */
export function changedAppData(data: AppData, change: Partial<AppDataChange>): Partial<AppData> {
  const { order = {}, ...given } = change
  function merge(list: AppDataList, records: readonly Listed[]): Listed[] {
    const held: readonly Listed[] = data[list]
    // Later entries win, so a given record replaces the held one with its id. With a and b held, a
    // new b and c given, and the order c, b, the result is c and the new b: a is left out, because
    // the order decides which records remain.
    const known = new Map([...held, ...records].map(record => [record.id, record]))
    // Without an order the held ids apply, so a record with a new id gets in only if an order
    // names it.
    const ids = order[list] ?? held.map(({ id }) => id)
    return ids.flatMap(id => known.get(id) ?? [])
  }
  const projects = merge('projects', given.projects ?? []) as Project[]
  // The given dashboards and template defaults are checked against all projects that remain, not
  // just those in the change.
  const complete = normalizeAppData({ ...given, projects })
  const changed: Partial<AppData> = {}
  // An order alone is a change too: `merge` then rearranges or drops held records. An empty list
  // without an order is skipped.
  for (const list of LISTS)
    if (given[list]?.length || order[list])
      Object.assign(changed, { [list]: list === 'projects' ? projects : merge(list, complete[list]) })
  // `complete` has both values even if the change lacks them. Without the `in` test, an unrelated
  // change would reset the default template to null. A null that is given still counts as a
  // change.
  for (const value of ['defaultTemplateId', 'projectTemplateDefaults'] as const)
    if (value in given) Object.assign(changed, { [value]: complete[value] })
  return changed
}

export function getDefaultTemplateId(
  { data }: { data: Pick<AppData, 'defaultTemplateId' | 'projectTemplateDefaults'> },
  projectId: string,
): string | null {
  const own = data.projectTemplateDefaults[projectId]
  // A project's own `none` ends the lookup with null and keeps the general default from applying.
  if (own) return own.kind === 'template' ? own.templateId : null
  return data.defaultTemplateId || null
}

/**
 * Restores layouts and environments that are missing in saved dashboards from the tabs that show them. Null if none is missing.
 */
export function repairDashboardLayouts(
  dashboards: readonly SavedDashboard[],
  tabs: readonly WorkspaceTab[],
): SavedDashboard[] | null {
  const result = dashboards.map(dashboard => {
    // If several tabs show the dashboard, the last one in the list is the source.
    const open = tabs.findLast(
      ({ kind, dashboardId }) => kind === 'dashboard' && dashboardId === dashboard.id,
    )
    if (!open) return dashboard
    const hasLostLayout = !hasBoundPane(dashboard.root) && hasBoundPane(open.root)
    // Null is no missing value: it means that every project uses its own checkout.
    const hasLostEnvs = dashboard.activeEnvByProject === undefined && !!open.activeEnvByProject
    // Dashboards without a repair keep their object, which the identity comparison at the end
    // relies on.
    if (!hasLostLayout && !hasLostEnvs) return dashboard
    return {
      ...dashboard,
      ...(hasLostLayout && { root: normalizeLayoutTree(open.root) }),
      ...(hasLostEnvs && { activeEnvByProject: open.activeEnvByProject }),
    }
  })
  return result.some((dashboard, index) => dashboard !== dashboards[index]) ? result : null
}

export function hasAnyTemplateDefault({
  defaultTemplateId,
  projectTemplateDefaults,
}: Pick<AppData, 'defaultTemplateId' | 'projectTemplateDefaults'>): boolean {
  // Entries of kind `none` don't count, as they name no template.
  return !!defaultTemplateId || Object.values(projectTemplateDefaults).some(({ kind }) => kind === 'template')
}
export function listProjectsDefaultingToTemplate(
  { projects, projectTemplateDefaults }: Pick<AppData, 'projects' | 'projectTemplateDefaults'>,
  templateId: string,
): Project[] {
  // Covers only projects that name the template themselves. One that merely falls back on the
  // general default isn't listed.
  return projects.filter(({ id }) => {
    const own = projectTemplateDefaults[id]
    return own?.kind === 'template' && own.templateId === templateId
  })
}
