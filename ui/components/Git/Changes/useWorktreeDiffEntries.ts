import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { computed, type ComputedRef } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { isConflictedChange } from '@/model/git/change-sections.ts'
import { buildChangedFileTree, collectTreeChanges } from '@/model/git/changed-file-tree.ts'
import type { DiffFileEntry } from '@/model/git/diff-types.ts'

export type StagedSection = 'staged' | 'unstaged'

export const worktreeEntryKey = (
  section: StagedSection,
  change: Pick<GitWorktreeChange, 'path' | 'previousPath'>,
) => `${section}:${change.previousPath ?? ''}:${change.path}`
export const sectionOfKey = (key: string): StagedSection =>
  key.startsWith('staged:') ? 'staged' : 'unstaged'

const otherKey = (key: string) => key.replace(/^(un)?staged:/, (_, un) => (un ? 'staged:' : 'unstaged:'))
/** Keeps the order of the diffs when a file is staged or unstaged. Otherwise the next click would hit another file. */
export function keepPlaces<Entry extends Pick<DiffFileEntry, 'key'>>(
  before: readonly Entry[],
  now: readonly Entry[],
): Entry[] {
  const places = new Map(before.map(({ key }, index) => [key, index]))
  let last = -1
  const placed = now.map(entry => {
    const other = places.get(otherKey(entry.key))
    // A partly staged file has two entries, and the new one goes below the old one. Entries of new files keep their order.
    const place = places.get(entry.key) ?? (other === undefined ? last : other + 0.5)
    last = place
    return { entry, place }
  })
  return placed.toSorted((a, b) => a.place - b.place).map(({ entry }) => entry)
}

/** The diffs of all changes except conflicts, in the order of the list. While the pane is visible, the order is kept. */
export function useWorktreeDiffEntries(
  changes: () => {
    staged: readonly GitWorktreeChange[]
    unstaged: readonly GitWorktreeChange[]
  },
): ComputedRef<DiffFileEntry[]> {
  const isInSight = usePaneDataVisibility()
  return computed<DiffFileEntry[]>(before => {
    const known = new Map(before?.map(entry => [entry.key, entry]))
    const list = (section: StagedSection) =>
      collectTreeChanges(
        buildChangedFileTree(changes()[section].filter(change => !isConflictedChange(change))),
      ).map((change): DiffFileEntry => {
        const { path, previousPath, additions, deletions, binary, contentKey } = change
        const key = worktreeEntryKey(section, change)
        const kind = (section === 'staged' ? change.stagedKind : change.unstagedKind) ?? 'modified'
        const revision = `${kind}:${additions}:${deletions}:${contentKey}`
        // Reuses the entry object of an unchanged file, so that its diff isn't loaded again.
        const same = known.get(key)
        if (same?.revision === revision) return same
        return { key, revision, file: { path, previousPath, kind, additions, deletions, binary } }
      })
    const now = [...list('staged'), ...list('unstaged')]
    return before && isInSight.value ? keepPlaces(before, now) : now
  })
}
