/*
 * Rebuilds open and recently closed tabs from stored values of unknown shape. Entries that aren't
 * records or lack an id are dropped, and unusable names, flags and times fall back to defaults, so
 * one damaged entry doesn't cost the others.
 */
import type { ClosedWorkspace, WorkspaceTab } from '@shared/contract/workspace.ts'
import { normalizeActiveEnvMap } from '@shared/project-envs.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { normalizeLayoutTree } from '@shared/workspace/layout-normalize.ts'
import { knownIdOrNull } from '../app/lists.ts'
import { layoutValue } from './tabs/tabs.ts'
import { parseTemplateEdit } from './template-edit.ts'

const MAX_CLOSED = 20

/**
 * Doesn't trim: a string of spaces is kept.
 */
const textOrNull = (value: unknown) => (typeof value === 'string' && value ? value : null)

export function restoreTabs(raw: unknown, projectIds: ReadonlySet<string>): WorkspaceTab[] {
  return (Array.isArray(raw) ? raw : []).filter(isPlainRecord).flatMap(tab => {
    const id = textOrNull(tab.id)
    if (!id) return []
    // Fields not listed below pass through unchecked from the stored tab. The listed ones must
    // follow the spread to replace its values.
    return {
      ...(tab as unknown as WorkspaceTab),
      id,
      kind: tab.kind === 'dashboard' ? 'dashboard' : 'workspace',
      name: typeof tab.name === 'string' ? tab.name : 'Workspace',
      root: layoutValue(normalizeLayoutTree(tab.root)),
      dirty: tab.dirty === true,
      readOnly: tab.readOnly === true,
      activeEnvByProject: normalizeActiveEnvMap(tab.activeEnvByProject),
      templateEdit: parseTemplateEdit(tab.templateEdit),
      spaceProjectId: knownIdOrNull(tab.spaceProjectId, projectIds),
    }
  })
}

export function normalizeClosedWorkspaces(raw: unknown): ClosedWorkspace[] {
  const closed = (Array.isArray(raw) ? raw : []).filter(isPlainRecord).flatMap((item): ClosedWorkspace[] => {
    const id = textOrNull(item.id)
    if (!id) return []
    const dashboardId = textOrNull(item.dashboardId)
    // Unlike an open tab, this record is built field by field, so other stored fields are lost.
    // Its project id isn't compared with the existing projects.
    return [
      {
        id,
        name: typeof item.name === 'string' ? item.name : 'Workspace',
        ...(typeof item.icon === 'string' && { icon: item.icon }),
        root: layoutValue(normalizeLayoutTree(item.root)),
        activeEnvByProject: isPlainRecord(item.activeEnvByProject)
          ? (item.activeEnvByProject as Record<string, string>)
          : null,
        spaceProjectId: textOrNull(item.spaceProjectId),
        ...(dashboardId && { dashboardId }),
        closedAt: Number.isFinite(item.closedAt) ? (item.closedAt as number) : 0,
      },
    ]
  })
  // Cut after filtering, so that dropped entries don't use up places. The front of the list is
  // kept.
  return closed.slice(0, MAX_CLOSED)
}
