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
/** Gives each file the place that it has, be it staged by now or not: the next press is for one that the hand knows there. */
export function keepPlaces<Entry extends Pick<DiffFileEntry, 'key'>>(
  before: readonly Entry[],
  now: readonly Entry[],
): Entry[] {
  const places = new Map(before.map(({ key }, index) => [key, index]))
  let last = -1
  const placed = now.map(entry => {
    const other = places.get(otherKey(entry.key))
    // A part of a file stands below the rest of it, and what is new where it would stand anyway.
    const place = places.get(entry.key) ?? (other === undefined ? last : other + 0.5)
    last = place
    return { entry, place }
  })
  return placed.toSorted((a, b) => a.place - b.place).map(({ entry }) => entry)
}

/** The diffs of all changes but conflicts, in the order of the list beside them, which changes only out of sight. */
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
        // The same object as long as the file is the same, so that nothing is loaded anew.
        const same = known.get(key)
        if (same?.revision === revision) return same
        return { key, revision, file: { path, previousPath, kind, additions, deletions, binary } }
      })
    const now = [...list('staged'), ...list('unstaged')]
    return before && isInSight.value ? keepPlaces(before, now) : now
  })
}
