/*
 * Turns a disk report into the flat list of rows that a list can show: a header for each group,
 * then its worktrees, each followed by its items. buildByProject does the filtering, sorting and
 * shortening. Grouping by ecosystem runs it once for each ecosystem and rewrites the result under
 * a header of its own. The report isn't changed, and the state of the list (collapsed and expanded
 * groups, search) comes from the caller.
 */
import type {
  DiskEcosystem,
  DiskHolder,
  DiskItem,
  DiskKeepList,
  DiskReport,
  DiskWorktree,
} from '@shared/contract/disk-space.ts'
import {
  canSelectDiskItem,
  type DiskInUse,
  isDiskItemAvailable,
  worktreeReclaimableBytes,
} from '@shared/disk-space/items.ts'
import { projectGroupKey } from './idle-selection.ts'
import { diskEcosystemKeys, diskSpaceKindStyles } from './kinds.ts'

export type DiskListMode = 'all' | 'reclaimable' | 'inUse'
export interface DiskListOptions {
  mode: DiskListMode
  sort: 'size' | 'idle'
  group: 'project' | 'ecosystem'
  ecosystem: DiskEcosystem | 'all'
  expandedProjects: ReadonlySet<string>
}
interface RowBase {
  key: string
  projectKey: string
}
export type DiskListRow = RowBase &
  (
    | { kind: 'project'; projectId?: string; projectName: string; worktreeCount: number }
    | { kind: 'worktree'; worktree: DiskWorktree; uniqueBytes: number; kept: boolean }
    | {
        kind: 'item'
        worktree: DiskWorktree
        item: DiskItem
        uniqueBytes: number
        inUse?: DiskHolder
        selectable: boolean
      }
    | { kind: 'more'; remaining: number }
  )
export type DiskListRowOf<K extends DiskListRow['kind']> = Extract<DiskListRow, { kind: K }>

/** Worktrees shown per project before "more". */
const SHOWN = 20
/**
 * Used for both the search text and the texts searched, so case and the kind of slash make no
 * difference.
 */
const comparable = (text: string) => text.replaceAll('\\', '/').toLowerCase()

function matchesDiskSearch(
  { branch, owner, path }: DiskWorktree,
  item: DiskItem | null,
  needle: string,
): boolean {
  const number = owner.kind === 'task' || owner.kind === 'pullRequest' ? `#${owner.number}` : null
  const title = owner.kind === 'task' || owner.kind === 'thread' ? owner.title : null
  // The folder and the item's path are joined, so a search may span both. Without an item, the
  // text ends in a slash.
  const place = `${path.replace(/[/\\]$/, '')}/${item?.relativePath ?? ''}`
  return [number, title, branch, place].some(text => !!text && comparable(text).includes(needle))
}

interface Listed {
  worktree: DiskWorktree
  items: DiskItem[]
  bytes: number
  newest: number
}

export function buildDiskListRows(
  report: DiskReport | null,
  inUse: DiskInUse,
  keep: DiskKeepList,
  options: DiskListOptions,
  collapsed: ReadonlySet<string>,
  search: string,
): DiskListRow[] {
  if (!report) return []
  return options.group === 'ecosystem'
    ? buildByEcosystem(report, inUse, keep, options, collapsed, search)
    : buildByProject(report, inUse, keep, options, collapsed, search)
}

function buildByProject(
  report: DiskReport,
  inUse: DiskInUse,
  keep: DiskKeepList,
  { ecosystem, expandedProjects, mode, sort }: DiskListOptions,
  collapsed: ReadonlySet<string>,
  search: string,
): DiskListRow[] {
  const needle = comparable(search.trim())
  const bySize = sort === 'size'
  const groups = new Map<string, Listed[]>()
  for (const worktree of report.worktrees) {
    // An item must pass all filters. Sorting by size puts the largest first, and sorting by idle
    // time the one that has gone unchanged longest; equal items are ordered by id, so that the
    // order is stable between reports.
    const items = worktree.items
      .filter(
        item =>
          (ecosystem === 'all' || item.ecosystem === ecosystem) &&
          (mode !== 'reclaimable' || canSelectDiskItem(item, worktree, inUse, keep)) &&
          (mode !== 'inUse' || inUse.has(item.id)) &&
          (!needle || matchesDiskSearch(worktree, item, needle)),
      )
      .toSorted(
        (one, other) =>
          (bySize ? other.uniqueBytes - one.uniqueBytes : one.newestMtimeMs - other.newestMtimeMs) ||
          one.id.localeCompare(other.id),
      )
    // A worktree that has no items at all is listed only while neither mode nor ecosystem narrows
    // the list. One whose items were all filtered out is left out.
    const isEmptyShown =
      !worktree.items.length &&
      mode === 'all' &&
      ecosystem === 'all' &&
      (!needle || matchesDiskSearch(worktree, null, needle))
    if (!items.length && !isEmptyShown) continue
    const key = projectGroupKey(worktree)
    const group = groups.get(key) ?? []
    groups.set(key, group)
    // The size and the time cover only the items that passed the filters. Without items the time
    // is 0, which puts the worktree first when sorting by idle time.
    group.push({
      worktree,
      items,
      bytes: worktreeReclaimableBytes(items),
      newest: items.reduce((most, { newestMtimeMs }) => Math.max(most, newestMtimeMs), 0),
    })
  }
  // Groups are ordered by their key, which holds the project's id if there is one, and not by the
  // name that is shown.
  return [...groups]
    .toSorted(([one], [other]) => one.localeCompare(other))
    .flatMap(([projectKey, group]): DiskListRow[] => {
      // A group is created just before its first worktree is added, so it is never empty.
      const [{ worktree: first }] = group as [Listed]
      const header: DiskListRow = {
        kind: 'project',
        key: projectKey,
        projectKey,
        ...(first.projectId !== undefined && { projectId: first.projectId }),
        projectName: first.projectName,
        worktreeCount: group.length,
      }
      // The header of a collapsed group still counts all its matching worktrees.
      if (collapsed.has(projectKey)) return [header]
      const sorted = group.toSorted(
        (one, other) =>
          (bySize ? other.bytes - one.bytes : one.newest - other.newest) ||
          one.worktree.path.localeCompare(other.worktree.path),
      )
      // Of 23 worktrees the first 20 in sorted order are shown, and the row "more" says 3 remain.
      // In an expanded project nothing remains and that row is left out. The limit counts
      // worktrees, not items.
      const shown = expandedProjects.has(projectKey) ? sorted : sorted.slice(0, SHOWN)
      const rows = shown.flatMap(({ bytes, items, worktree }): DiskListRow[] => [
        {
          kind: 'worktree',
          key: `worktree:${worktree.path}`,
          projectKey,
          worktree,
          uniqueBytes: bytes,
          kept: Object.hasOwn(keep.paths, worktree.path),
        },
        ...items.map((item): DiskListRow => {
          const holder = inUse.get(item.id)
          return {
            kind: 'item',
            key: `item:${worktree.path}:${item.id}`,
            projectKey,
            worktree,
            item,
            uniqueBytes: item.uniqueBytes,
            ...(holder && { inUse: holder }),
            selectable: isDiskItemAvailable(item, worktree, inUse),
          }
        }),
      ])
      const remaining = sorted.length - shown.length
      return remaining
        ? [header, ...rows, { kind: 'more', key: `more:${projectKey}`, projectKey, remaining }]
        : [header, ...rows]
    })
}

function buildByEcosystem(
  report: DiskReport,
  inUse: DiskInUse,
  keep: DiskKeepList,
  options: DiskListOptions,
  collapsed: ReadonlySet<string>,
  search: string,
): DiskListRow[] {
  // Marks every project as expanded for the inner runs. Otherwise they would cut off long projects
  // and add "more" rows in the middle of an ecosystem.
  const all = new Set(report.worktrees.map(projectGroupKey))
  return diskEcosystemKeys.flatMap((ecosystem): DiskListRow[] => {
    if (options.ecosystem !== 'all' && options.ecosystem !== ecosystem) return []
    const own = { ...options, ecosystem, expandedProjects: all }
    // The person's collapsed keys belong to ecosystem headers here, so the inner run gets an empty
    // set and they are applied below. As the ecosystem is always a specific one, worktrees without
    // items don't appear in this grouping.
    const rows = buildByProject(report, inUse, keep, own, new Set(), search)
    if (!rows.length) return []
    const projectKey = `ecosystem:${ecosystem}`
    const header: DiskListRow = {
      kind: 'project',
      key: projectKey,
      projectKey,
      projectName: diskSpaceKindStyles[ecosystem].label,
      worktreeCount: rows.reduce((sum, row) => sum + (row.kind === 'project' ? row.worktreeCount : 0), 0),
    }
    if (collapsed.has(projectKey)) return [header]
    // The headers of projects were needed only for their counts. Without them, the worktrees of
    // all projects follow each other under the ecosystem.
    const inner = rows.filter(({ kind }) => kind !== 'project')
    // A worktree with items of several ecosystems appears under each of them, so its key needs the
    // prefix to stay unique: `worktree:/w/a` becomes `ecosystem:cargo:worktree:/w/a` and
    // `ecosystem:node:worktree:/w/a`.
    return [header, ...inner.map(row => ({ ...row, key: `${projectKey}:${row.key}`, projectKey }))]
  })
}
