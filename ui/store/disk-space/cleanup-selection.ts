/*
 * Holds what is selected for a cleanup in three sets: ids of worktree items, paths of external
 * folders, and keys of commands. Toggles change the sets, and watchers remove values that can no
 * longer be cleaned up. The totals and the request are derived from the sets, and `settle` removes
 * what was done. Callers share one selection, which the first call creates.
 */
import type { DiskOutsideEntry, DiskWorktree } from '@shared/contract/disk-space.ts'
import {
  canRunDiskEntry,
  diskEntryKey,
  isDeletableExternalEntry,
  isDiskItemAvailable,
  reclaimableBytes,
  summarizeDiskSelection,
  toggleDiskItem,
  toggleWorktreeItems,
} from '@shared/disk-space/items.ts'
import { computed, type ComputedRef, effectScope, reactive, type Ref, ref, watch } from 'vue'
import { type DiskSpaceOperations, useDiskSpace } from './disk-space-area.ts'

export interface DiskCleanupRequest {
  /** Ids of items in the disk report. */
  managed: string[]
  external: string[]
  commands: DiskOutsideEntry[]
}
export interface SettledCleanup {
  managed: string[]
  external: string[]
  /** Keys of the commands that clean up outside the worktrees, as returned by `diskEntryKey`. */
  commands: string[]
}
export interface DiskCleanupSelection {
  selected: Set<string>
  external: Set<string>
  commands: Set<string>
  confirming: Ref<boolean>
  totals: ComputedRef<{ count: number; bytes: number }>
  request: ComputedRef<DiskCleanupRequest>
  toggle: (worktree: DiskWorktree, itemId: string) => void
  toggleTree: (worktree: DiskWorktree) => void
  toggleExternal: (path: string) => void
  toggleCommand: (entry: DiskOutsideEntry) => void
  /** Adds the keys, or removes them if the set already contains all of them. */
  toggleGroup: (set: Set<string>, keys: readonly string[]) => void
  addManaged: (ids: readonly string[]) => void
  clear: () => void
  settle: (done: SettledCleanup) => void
}

/** Changes the set in place, because other code holds a reference to it. */
function setTo(set: Set<string>, values: Iterable<string>): void {
  // The copy comes first because `values` may be based on the set itself. Only differences are
  // applied: {a, b} set to [b, c] deletes a and adds c, while b stays in place.
  const next = new Set(values)
  for (const value of set) if (!next.has(value)) set.delete(value)
  for (const value of next) set.add(value)
}
const toggleIn = (set: Set<string>, value: string) => {
  if (!set.delete(value)) set.add(value)
}
const sum = (numbers: readonly number[]) => numbers.reduce((total, one) => total + one, 0)

/** Selection of items for a cleanup. If an item can no longer be deleted, it is deselected. */
function createDiskCleanupSelection(disk: DiskSpaceOperations): DiskCleanupSelection {
  const selected = reactive(new Set<string>())
  const external = reactive(new Set<string>())
  const commands = reactive(new Set<string>())
  const isOpen = () => disk.diskSpaceOutsideEnabled.value
  const inUse = () => disk.diskInUse.value

  // `external` can briefly hold a path that no longer qualifies, because the watcher that prunes
  // it isn't synchronous. The totals and the request therefore read this filtered list.
  const folders = computed(() =>
    (disk.diskReport.value?.unattributed ?? []).filter(
      entry => external.has(entry.path) && isOpen() && isDeletableExternalEntry(entry),
    ),
  )
  const entries = computed(() =>
    disk.diskOutsideEntries.value.filter(
      entry => commands.has(diskEntryKey(entry)) && canRunDiskEntry(entry, isOpen()),
    ),
  )

  // Synchronous, because `request` copies `selected` without a filter: an item that became
  // unavailable has to be gone before the request is read.
  const options = { flush: 'sync' } as const
  watch(
    [disk.diskReport, disk.diskInUse],
    ([report]) => {
      const available = new Set(
        (report?.worktrees ?? []).flatMap(worktree =>
          worktree.items.filter(item => isDiskItemAvailable(item, worktree, inUse())).map(({ id }) => id),
        ),
      )
      setTo(
        selected,
        [...selected].filter(id => available.has(id)),
      )
    },
    options,
  )
  // Only a worktree that is newly kept loses its selected items. While it stays kept, later
  // changes of the kept paths leave its items alone, so a selection made after that remains.
  watch(
    disk.diskKeep,
    ({ paths }, before) => {
      for (const { items, path } of disk.diskReport.value?.worktrees ?? [])
        if (Object.hasOwn(paths, path) && !Object.hasOwn(before.paths, path))
          for (const { id } of items) selected.delete(id)
    },
    options,
  )
  // A different length means that a selected path dropped out: if one of three is gone, 2 differs
  // from 3, and the set shrinks to the two. Without a report, the list is empty and all paths are
  // deselected.
  watch(
    folders,
    now =>
      now.length !== external.size &&
      setTo(
        external,
        now.map(({ path }) => path),
      ),
  )
  watch(entries, now => now.length !== commands.size && setTo(commands, now.map(diskEntryKey)))
  watch(
    disk.diskInUse,
    now => {
      // `diskInUse` is looked up by id but `external` holds paths, so the report translates
      // between them.
      for (const { id, path } of disk.diskReport.value?.unattributed ?? [])
        if (now.has(id)) external.delete(path)
    },
    options,
  )

  return {
    selected,
    external,
    commands,
    confirming: ref(false),
    totals: computed(() => {
      const managed = summarizeDiskSelection(selected, disk.diskReport.value, inUse())
      // A folder of unknown size is counted but adds no bytes: folders of 500 and null give a
      // count of 2 and 500 bytes.
      const outside = sum(folders.value.map(({ uniqueBytes }) => uniqueBytes ?? 0))
      return {
        count: managed.count + folders.value.length + entries.value.length,
        bytes: managed.uniqueBytes + outside + sum(entries.value.map(reclaimableBytes)),
      }
    }),
    request: computed(() => ({
      managed: [...selected],
      external: folders.value.map(({ path }) => path),
      commands: entries.value,
    })),
    toggle: (worktree, itemId) => setTo(selected, toggleDiskItem(selected, worktree, itemId, inUse())),
    toggleTree: worktree =>
      setTo(selected, toggleWorktreeItems(selected, worktree, inUse(), disk.diskKeep.value)),
    toggleExternal: path => toggleIn(external, path),
    toggleCommand: entry => toggleIn(commands, diskEntryKey(entry)),
    toggleGroup(set, keys) {
      // Decided before the loop, which changes the set. If the set has only a, the keys a and b
      // add b, and the next call removes both.
      const hasAll = keys.length > 0 && keys.every(key => set.has(key))
      for (const key of keys)
        if (hasAll) set.delete(key)
        else set.add(key)
    },
    addManaged: ids => ids.forEach(id => selected.add(id)),
    clear: () => [selected, external, commands].forEach(set => set.clear()),
    settle(done) {
      for (const id of done.managed) selected.delete(id)
      for (const path of done.external) external.delete(path)
      for (const key of done.commands) commands.delete(key)
    },
  }
}

let shared: DiskCleanupSelection | undefined
export function useDiskCleanupState(): DiskCleanupSelection {
  // The scope is detached, so the watchers keep running after the component that called first is
  // unmounted.
  return (shared ??= effectScope(true).run(() => createDiskCleanupSelection(useDiskSpace()))!)
}
