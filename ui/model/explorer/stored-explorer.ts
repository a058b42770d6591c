import type { AppData, Project } from '@shared/contract/workspace.ts'
import { isPlainRecord, textMap } from '@shared/value-coercers.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { getShellLocationKey, listProjectShellKeys } from '@shared/workspace/runtime-keys.ts'
import { filterKnownIds, mergeOrder, sameList } from '../app/lists.ts'
import { completeExplorerTreeOrder } from './explorer-trees.ts'
import { isRailView, normalizePinnedRailState } from './pinned-rail.ts'
import { listScriptsContainers } from './scripts-tree.ts'
import {
  defaultExplorerState,
  type ExplorerAreaState,
  type ExplorerState,
  type PanelChipSnooze,
} from './state.ts'
import { projectIdOfKey } from '../app/keys.ts'

const MAX_TIMESTAMPS = 500
const PULL_REQUEST_SORTS = ['updated', 'number', 'title'] as const

const texts = (raw: unknown): string[] => filterKnownIds(raw, () => true)

/** Reads the snoozed badges. Those of scripts aren't restored, so that a script's next failure shows the badge again. */
function normalizePanelChipSnooze(raw: unknown): PanelChipSnooze {
  const { aiSessionKeys, pullRequestKeys } = isPlainRecord(raw) ? raw : {}
  return { aiSessionKeys: texts(aiSessionKeys), scriptItemIds: [], pullRequestKeys: texts(pullRequestKeys) }
}

/** Reads timestamps by id, and keeps only the latest of them. */
export function normalizeTimestampMap(raw: unknown): Record<string, string> {
  const newestFirst = Object.entries(textMap(raw)).toSorted(
    ([a, at], [b, bt]) => (at < bt ? 1 : at > bt ? -1 : 0) || (a < b ? 1 : -1),
  )
  return Object.fromEntries(newestFirst.slice(0, MAX_TIMESTAMPS))
}

function normalizeExtensionPanel(raw: unknown): ExplorerState['extensionPanel'] {
  const { extensionId, railItemId } = textMap(raw)
  return extensionId && railItemId ? { extensionId, railItemId } : null
}

/** Older versions stored collapsed rows in `expandedItemIds` with this prefix. */
const CLOSED_BEFORE = 'closed:'
function restoreExpansion(
  raw: Record<string, unknown>,
): Pick<ExplorerState, 'expandedItemIds' | 'collapsedItemIds'> {
  const stored = texts(raw.expandedItemIds)
  const closed = stored.filter(id => id.startsWith(CLOSED_BEFORE))
  return {
    expandedItemIds: stored.filter(id => !closed.includes(id)),
    collapsedItemIds: [...texts(raw.collapsedItemIds), ...closed.map(id => id.slice(CLOSED_BEFORE.length))],
  }
}

/** Reads the stored state of the explorer. Missing or invalid values are replaced by the defaults. */
export function restoreExplorer(
  raw: Record<string, unknown>,
  projectIds: ReadonlySet<string>,
): ExplorerState {
  const fallback = defaultExplorerState()
  const { sidebarView, scrollTop, activePanel } = raw
  const sort = PULL_REQUEST_SORTS.find(known => known === raw.pullRequestSort)
  return {
    ...normalizePinnedRailState(raw),
    sidebarView: isRailView(sidebarView) ? sidebarView : 'explorer',
    extensionPanel: normalizeExtensionPanel(raw.extensionPanel),
    pipelinesChannel: raw.pipelinesChannel === 'cd' ? 'cd' : 'ci',
    ...restoreExpansion(raw),
    expandedListIds: texts(raw.expandedListIds),
    collapsedEnvProjectIds: filterKnownIds(raw.collapsedEnvProjectIds, id => projectIds.has(id)),
    ...(Array.isArray(raw.expandedPullRequestIds) && {
      expandedPullRequestIds: filterKnownIds(raw.expandedPullRequestIds, key =>
        projectIds.has(projectIdOfKey(key)),
      ),
    }),
    ...(sort && { pullRequestSort: sort }),
    ...(isPlainRecord(raw.pullRequestLastViewedAt) && {
      pullRequestLastViewedAt: normalizeTimestampMap(raw.pullRequestLastViewedAt),
    }),
    scrollTop: typeof scrollTop === 'number' ? scrollTop : fallback.scrollTop,
    projectOrder: texts(raw.projectOrder),
    dashboardOrder: texts(raw.dashboardOrder),
    pinnedGroupIds: texts(raw.pinnedGroupIds),
    pinnedScriptIds: texts(raw.pinnedScriptIds),
    savedShellIds: texts(raw.savedShellIds),
    pinnedShellIds: texts(raw.pinnedShellIds),
    shellLabels: textMap(raw.shellLabels),
    activePanel: typeof activePanel === 'string' ? activePanel : fallback.activePanel,
    panelOrder: completeExplorerTreeOrder(raw.panelOrder),
    panelChipSnooze: normalizePanelChipSnooze(raw.panelChipSnooze),
  }
}

/** Expands new rows and removes those of deleted projects. A package that is only missing for a while keeps its state. */
function followContainers(state: ExplorerAreaState, projects: readonly Project[]): void {
  const { explorer, knownExplorerRows: known } = state
  const rows = listScriptsContainers(projects)
  const isGone = (id: string) => {
    const projectId = known.get(id)
    return !!projectId && !rows.has(projectId)
  }
  state.knownExplorerRows = new Map([...known, ...rows].filter(([id]) => !isGone(id)))
  const { expandedItemIds: open, collapsedItemIds: closed } = explorer
  const decided = new Set([...open, ...closed])
  const opened = [...rows.keys()].filter(id => !decided.has(id))
  if (opened.length || open.some(isGone))
    explorer.expandedItemIds = [...open.filter(id => !isGone(id)), ...opened]
  if (closed.some(isGone)) explorer.collapsedItemIds = closed.filter(id => !isGone(id))
}

function keepKnown(list: readonly string[], listKnown: () => readonly string[]): string[] {
  if (!list.length) return []
  const ids = new Set(listKnown())
  return filterKnownIds(list, id => ids.has(id))
}

export function followDashboards({ explorer }: ExplorerAreaState, { dashboards }: AppData): void {
  const ids = dashboards.map(({ id }) => id)
  const order = mergeOrder(explorer.dashboardOrder, ids)
  // Replacing an unchanged list would needlessly update its watchers.
  if (!sameList(explorer.dashboardOrder, order)) explorer.dashboardOrder = order
}
/** Updates the explorer's state after projects, packages, scripts or dashboards were added or removed. */
export function followAppData(state: ExplorerAreaState, data: AppData): void {
  const { projects } = data
  followContainers(state, projects)
  followDashboards(state, data)
  const { explorer } = state
  const projectIds = projects.map(({ id }) => id)
  const groups = projects.flatMap(({ scriptGroups }) => scriptGroups)
  const groupIds = groups.map(({ id }) => id)
  const scriptIds = () => groups.flatMap(({ scripts }) => scripts.map(({ id }) => id))
  const shellKeys = () => listProjectShellKeys(projects)
  const next = {
    projectOrder: mergeOrder(explorer.projectOrder, projectIds),
    collapsedEnvProjectIds: keepKnown(explorer.collapsedEnvProjectIds, () => projectIds),
    expandedListIds: keepKnown(explorer.expandedListIds, () => [...projectIds, ...groupIds]),
    pinnedGroupIds: keepKnown(explorer.pinnedGroupIds, () => groupIds),
    pinnedScriptIds: keepKnown(explorer.pinnedScriptIds, scriptIds),
    savedShellIds: keepKnown(explorer.savedShellIds, shellKeys),
    pinnedShellIds: keepKnown(explorer.pinnedShellIds, shellKeys),
  }
  for (const list of Object.keys(next) as (keyof typeof next)[])
    if (!sameList(explorer[list], next[list])) explorer[list] = next[list]
}

/** Adds the terminals of stored layouts to the scripts tree. */
export function saveShownShells(explorer: ExplorerState, layouts: readonly (LayoutNode | null)[]): void {
  const shown = layouts
    .flatMap(listLayoutPanes)
    .flatMap(({ binding }) => (binding?.kind === 'shell' ? [getShellLocationKey(binding)] : []))
  explorer.savedShellIds = [...new Set([...explorer.savedShellIds, ...shown])]
}
