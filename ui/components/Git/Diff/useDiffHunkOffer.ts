import type { GitHunk } from '@shared/contract/git.ts'
import { fileNameOf } from '@shared/paths.ts'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import type { GitChangeSectionId } from '@/model/git/change-sections.ts'
import type { DiffFileEntry } from '@/model/git/diff-types.ts'
import type { DiffScrollAnchor } from './useDiffScrollAnchor.ts'
import type { DiffViewerRows } from './useDiffViewerRows.ts'

export interface HunkChange {
  path: string
  staged: boolean
  hunk: GitHunk
}
interface HunkOffer {
  label: string
  path: string
  staged: boolean
  /** Whether the file is staged as a whole, because it is new or deleted. */
  isWhole: boolean
  top: number
  height: number
  change: () => HunkChange
}

/** Offers to stage or unstage one hunk: the one under the pointer, or the one that was reached by key. */
export function useDiffHunkOffer(options: {
  viewer: DiffViewerRows
  anchor: DiffScrollAnchor
  files: () => readonly DiffFileEntry[]
  sectionOf: () => ((fileKey: string) => GitChangeSectionId | null) | null
}): {
  offer: ComputedRef<HunkOffer | null>
  showAt: (row: number) => void
  hide: () => void
  /** Selects the nearest hunk, preferably an unstaged one. Returns false if there is none. */
  goNear: () => boolean
} {
  const { viewer, anchor, files, sectionOf } = options
  const { rows } = viewer
  const shown = shallowRef<ReturnType<typeof find>>(null)
  // If the diff changes while a hunk is offered, keep offering the same hunk as long as it exists.
  watch(
    rows,
    (now, before) => {
      const at = shown.value ? now.findRow(before.rowAt(shown.value.firstRow)!) : -1
      const found = find(at)
      shown.value = found?.firstRow === at ? found : null
    },
    { flush: 'sync' },
  )

  function find(row: number) {
    const hunk = sectionOf() && rows.value.findHunk(row)
    if (!hunk) return null
    const file = files().find(({ key }) => key === hunk.fileKey)?.file
    const section = sectionOf()!(hunk.fileKey)
    // New and deleted files can only be staged as a whole.
    const isWhole = !!file && !['modified', 'renamed', 'copied'].includes(file.kind)
    return file && (section === 'staged' || section === 'unstaged')
      ? { ...hunk, path: file.path, staged: section === 'staged', isWhole }
      : null
  }
  const toChange = ({ path, staged, read }: NonNullable<ReturnType<typeof find>>): HunkChange => ({
    path,
    staged,
    hunk: read(),
  })
  return {
    offer: computed(() => {
      const hunk = shown.value
      if (!hunk) return null
      const { offsets } = rows.value
      const top = offsets[hunk.firstRow]!
      const { isWhole, path, staged } = hunk
      return {
        label: `${staged ? 'Unstage' : 'Stage'} ${isWhole ? `all of ${fileNameOf(path)}` : 'change'}`,
        path,
        staged,
        isWhole,
        top,
        height: offsets[hunk.lastRow + 1]! - top,
        change: () => toChange(hunk),
      }
    }),
    showAt(row) {
      const { firstRow, lastRow } = shown.value ?? { firstRow: 0, lastRow: -1 }
      if (row < firstRow || row > lastRow) shown.value = find(row)
    },
    hide: () => (shown.value = null),
    goNear() {
      const landed = anchor.findLanded()
      const top = landed ?? anchor.topIndex.value
      const starts = rows.value.findHunkStarts().flatMap(({ rowIndex }) => (rowIndex >= top ? rowIndex : []))
      const inSight = starts.filter((row, index) => index === 0 || row <= anchor.bottomIndex.value)
      const candidates = [top, ...inSight].map(row => ({ row, hunk: find(row) })).filter(({ hunk }) => hunk)
      const next = (landed === null && candidates.find(({ hunk }) => !hunk!.staged)) || candidates[0]
      if (!next) return false
      shown.value = next.hunk
      // Scroll to the hunk. The shortcut for the next hunk then continues from there.
      void anchor.scrollToRow(next.row)
      return true
    },
  }
}
