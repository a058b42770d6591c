/*
 * Works out which items of a disk report are preselected for cleanup, and how many bytes that
 * would free. One pass over the report sorts the ids into sets, for the whole list and for each
 * group; sizes are computed from those sets.
 */
import type { DiskItem, DiskKeepList, DiskReport, DiskWorktree } from '@shared/contract/disk-space.ts'
import { canGoUnasked, type DiskInUse, summarizeDiskSelection } from '@shared/disk-space/items.ts'

export interface IdleSelection {
  ids: string[]
  bytes: number
}
/**
 * Falls back to the name for worktrees without a project id. The rows of the list use the same
 * key, so a header can look up its selection.
 */
export const projectGroupKey = ({
  projectId,
  projectName,
}: Pick<DiskWorktree, 'projectId' | 'projectName'>): string => `project:${projectId ?? projectName}`

/** Whether the item is preselected for cleanup. */
export function isIdleDiskItem(
  item: DiskItem,
  worktree: DiskWorktree,
  inUse: DiskInUse,
  keep: DiskKeepList,
): boolean {
  // These kinds are never preselected, whatever canGoUnasked would answer.
  if (item.kind === 'externalTarget' || item.kind === 'taskTarget') return false
  // An unfinished worktree is only removed if the person selects it.
  if (item.kind === 'wholeWorktree' && worktree.lifecycle.kind !== 'finished') return false
  return canGoUnasked(item, worktree, inUse, keep)
}

/** The preselected items of all worktrees and of each group, computed in one pass for all headers of a list. */
export function idleSelections(
  report: DiskReport | null,
  inUse: DiskInUse,
  keep: DiskKeepList,
): { all: IdleSelection; of: (groupKey: string) => IdleSelection } {
  const all = new Set<string>()
  const groups = new Map<string, Set<string>>()
  const add = (key: string, id: string) => {
    const ids = groups.get(key) ?? new Set()
    groups.set(key, ids.add(id))
  }
  for (const worktree of report?.worktrees ?? [])
    for (const item of worktree.items) {
      const { ecosystem, id } = item
      if (!isIdleDiskItem(item, worktree, inUse, keep)) continue
      all.add(id)
      // Each item is in two groups, its project and its ecosystem, so the bytes of all groups must
      // not be added up.
      add(projectGroupKey(worktree), id)
      add(`ecosystem:${ecosystem}`, id)
    }
  const select = (ids: ReadonlySet<string>): IdleSelection => ({
    ids: [...ids],
    bytes: summarizeDiskSelection(ids, report, inUse).uniqueBytes,
  })
  // Group sizes are computed when first asked for, then reused.
  const known = new Map<string, IdleSelection>()
  return {
    all: select(all),
    of(groupKey) {
      const selection = known.get(groupKey) ?? select(groups.get(groupKey) ?? new Set())
      known.set(groupKey, selection)
      return selection
    },
  }
}
