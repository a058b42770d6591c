import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { computed, type ComputedRef } from 'vue'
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

/** The diffs of all changes but conflicts, in the order of the list beside them. */
export function useWorktreeDiffEntries(
  changes: () => {
    staged: readonly GitWorktreeChange[]
    unstaged: readonly GitWorktreeChange[]
  },
): ComputedRef<DiffFileEntry[]> {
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
    return [...list('staged'), ...list('unstaged')]
  })
}
