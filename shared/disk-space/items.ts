import type {
  DiskHolder,
  DiskItem,
  DiskKeepList,
  DiskOutsideEntry,
  DiskReport,
  DiskUnattributedEntry,
  DiskWorktree,
} from '../contract/disk-space.ts'

export type DiskInUse = ReadonlyMap<string, DiskHolder>
type Selected = ReadonlySet<string>

/** The space that can be freed. The size of a whole worktree already includes that of its parts. */
export function worktreeReclaimableBytes(items: readonly Pick<DiskItem, 'kind' | 'uniqueBytes'>[]): number {
  let [parts, whole] = [0, 0]
  for (const { kind, uniqueBytes } of items)
    if (kind === 'wholeWorktree') whole = Math.max(whole, uniqueBytes)
    else parts += uniqueBytes
  return Math.max(parts, whole)
}

export function isDiskItemAvailable(item: DiskItem, worktree: DiskWorktree, inUse: DiskInUse): boolean {
  if (inUse.has(item.id) || item.unsavedWork) return false
  return item.kind !== 'wholeWorktree' || !worktree.items.some(({ id }) => inUse.has(id))
}
const isKept = (keep: DiskKeepList, { path }: DiskWorktree) => Object.hasOwn(keep.paths, path)
export function canSelectDiskItem(
  item: DiskItem,
  worktree: DiskWorktree,
  inUse: DiskInUse,
  keep: DiskKeepList,
): boolean {
  return !isKept(keep, worktree) && isDiskItemAvailable(item, worktree, inUse)
}

/** Whether an item may be preselected, or deleted automatically. */
export function canGoUnasked(
  item: DiskItem,
  worktree: DiskWorktree,
  inUse: DiskInUse,
  keep: DiskKeepList,
): boolean {
  const lost = item.kind === 'wholeWorktree' ? worktree.items : [item]
  return canSelectDiskItem(item, worktree, inUse, keep) && !lost.some(({ sensitivity }) => sensitivity)
}

export function toggleDiskItem(
  selected: Selected,
  worktree: DiskWorktree,
  itemId: string,
  inUse: DiskInUse,
): Set<string> {
  const next = new Set(selected)
  const item = worktree.items.find(({ id }) => id === itemId)
  if (!item || !isDiskItemAvailable(item, worktree, inUse)) return next
  if (!next.delete(itemId)) next.add(itemId)
  return next
}
export function toggleWorktreeItems(
  selected: Selected,
  worktree: DiskWorktree,
  inUse: DiskInUse,
  keep: DiskKeepList,
): Set<string> {
  const ids = worktree.items
    .filter(item => canSelectDiskItem(item, worktree, inUse, keep))
    .map(({ id }) => id)
  const others = new Set([...selected].filter(id => !ids.includes(id)))
  return ids.every(id => selected.has(id)) ? others : new Set([...selected, ...ids])
}

export function summarizeDiskSelection(
  selected: Selected,
  report: DiskReport | null,
  inUse: DiskInUse,
): { count: number; uniqueBytes: number } {
  const counted = new Set<string>()
  let uniqueBytes = 0
  if (selected.size)
    for (const worktree of report?.worktrees ?? []) {
      const items = worktree.items.filter(
        item => selected.has(item.id) && !counted.has(item.id) && isDiskItemAvailable(item, worktree, inUse),
      )
      for (const { id } of items) counted.add(id)
      uniqueBytes += worktreeReclaimableBytes(items)
    }
  return { count: counted.size, uniqueBytes }
}

export const diskEntryKey = ({ command, kind, label = '', path }: DiskOutsideEntry): string =>
  [kind, label, path, command].join(':')
export const isDeletableExternalEntry = ({
  blocked,
  deletable,
  externalKind,
}: DiskUnattributedEntry): boolean => deletable !== false && !blocked && !!externalKind
export const canRunDiskEntry = ({ run }: DiskOutsideEntry, isOpen: boolean): boolean =>
  isOpen && !!run && !run.unavailable
export const canAutoSelectDiskEntry = (entry: DiskOutsideEntry, isOpen: boolean): boolean =>
  canRunDiskEntry(entry, isOpen) && !entry.run?.sensitive
export const isRemovalRun = ({ run }: DiskOutsideEntry): boolean => run?.mode === 'removal'
export const reclaimableBytes = ({ bytes, reclaimableBytes: freed }: DiskOutsideEntry): number =>
  freed ?? bytes ?? 0
