import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { isPlainRecord, mapRecord } from '@shared/value-coercers.ts'
import { filterKnownIds, knownIdOrNull } from '../../app/lists.ts'
import { defaultProjectSpacesState, type ProjectSpacesState } from '../state.ts'

/** Key of the space that shows all projects. */
const ALL = 'all'

export function projectSpaceKey(projectId: string | null): string {
  return projectId ?? ALL
}
/** The projects in whose spaces a tab appears. `projectIds` are those of its panes. */
export function spaceProjectIds(
  tab: Pick<WorkspaceTab, 'spaceProjectId'>,
  projectIds: readonly string[],
): string[] {
  return tab.spaceProjectId ? [tab.spaceProjectId] : [...new Set(projectIds)]
}
/** Whether a tab appears in a project's space. With `null`, the space of all projects, every tab does. */
export function isProjectInSpace(
  tab: Pick<WorkspaceTab, 'spaceProjectId'>,
  projectIds: readonly string[],
  projectId: string | null,
): boolean {
  return projectId === null || spaceProjectIds(tab, projectIds).includes(projectId)
}
export function primarySpaceProjectId(
  tab: Pick<WorkspaceTab, 'spaceProjectId'>,
  projectIds: readonly string[],
): string | null {
  return spaceProjectIds(tab, projectIds)[0] ?? null
}

export function normalizeProjectSpacesState(
  raw: unknown,
  projectIds: ReadonlySet<string>,
  tabIds: ReadonlySet<string>,
): ProjectSpacesState {
  if (!isPlainRecord(raw)) return defaultProjectSpacesState()
  const isSpace = (key: string) => key === ALL || projectIds.has(key)
  return {
    active: knownIdOrNull(raw.active, projectIds),
    lastTabBySpace: mapRecord(raw.lastTabBySpace, (tabId, key) =>
      isSpace(key) ? (knownIdOrNull(tabId, tabIds) ?? undefined) : undefined,
    ),
    recent: filterKnownIds(raw.recent, isSpace),
    hidden: filterKnownIds(raw.hidden, id => projectIds.has(id)),
  }
}
