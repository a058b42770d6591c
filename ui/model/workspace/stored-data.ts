import type { AppData, ProjectTemplateDefault, SavedDashboard } from '@shared/contract/workspace.ts'
import { isPlainRecord, mapRecord, trimmedOrAbsent, trimmedOrNull } from '@shared/value-coercers.ts'
import { knownIdOrNull } from '../app/lists.ts'
import { DEFAULT_DASHBOARD_ICON } from './state.ts'

export function isProjectTemplateDefault(value: unknown): value is ProjectTemplateDefault {
  if (!isPlainRecord(value)) return false
  if (value.kind === 'none') return true
  return value.kind === 'template' && typeof value.templateId === 'string' && value.templateId !== ''
}

function normalizeSavedDashboard(dashboard: SavedDashboard, projectIds: ReadonlySet<string>): SavedDashboard {
  return {
    ...dashboard,
    icon: trimmedOrAbsent(dashboard.icon) ?? DEFAULT_DASHBOARD_ICON,
    attachedProjectId: knownIdOrNull(trimmedOrNull(dashboard.attachedProjectId), projectIds),
  }
}

/** A complete record in which nothing points at a project that is gone. */
export function normalizeAppData(raw: Partial<AppData>): AppData {
  const list = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : [])
  const projects = list(raw.projects)
  const projectIds = new Set(projects.map(({ id }) => id))
  return {
    ...raw,
    projects,
    dashboards: list(raw.dashboards).map(dashboard => normalizeSavedDashboard(dashboard, projectIds)),
    automations: list(raw.automations),
    libraryItems: list(raw.libraryItems),
    templates: list(raw.templates),
    defaultTemplateId: typeof raw.defaultTemplateId === 'string' ? raw.defaultTemplateId : null,
    projectTemplateDefaults: mapRecord(raw.projectTemplateDefaults, (value, id) =>
      projectIds.has(id) && isProjectTemplateDefault(value) ? value : undefined,
    ),
  }
}

/** The template from which a new workspace of the project starts. */
export function getDefaultTemplateId(
  { data }: { data: Pick<AppData, 'defaultTemplateId' | 'projectTemplateDefaults'> },
  projectId: string,
): string | null {
  const own = data.projectTemplateDefaults[projectId]
  if (own) return own.kind === 'template' ? own.templateId : null
  return data.defaultTemplateId || null
}
