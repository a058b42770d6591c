/*
 * Moves through a diff by hunk, file and line, and brings a file's header into view when
 * collapsing would lose the reader's place. Methods change the collapsed sections first and scroll
 * after a tick, when the change has taken effect. Only a run of collapses within one tick shares
 * state, so that it scrolls at most once.
 */
import { nextTick } from 'vue'
import type { DiffSide } from '@/model/git/diff-types.ts'
import type { DiffScrollAnchor } from './useDiffScrollAnchor.ts'
import type { DiffSections } from './useDiffSections.ts'
import type { DiffViewerRows } from './useDiffViewerRows.ts'

export function useDiffNavigation(viewer: DiffViewerRows, sections: DiffSections, anchor: DiffScrollAnchor) {
  const { rows } = viewer
  /** While several files are collapsed in one tick: the file at the top, and whether it is one of them. */
  let closing: { topFile: string | null; hasClosedTop: boolean } | null = null

  const isCollapsed = (key: string) => sections.collapsedKeys.value.has(key)

  function goToHunk(direction: 1 | -1): boolean {
    // Prefers the row where the last jump landed, so that repeated jumps continue from there. The
    // comparisons below are strict: with hunks starting at rows 4, 9 and 20 and 9 as the current
    // one, the targets are 20 and 4.
    const current = anchor.findLanded() ?? anchor.coveredIndex()
    const starts = rows.value.findHunkStarts()
    const target =
      direction > 0
        ? starts.find(({ rowIndex }) => rowIndex > current)
        : starts.findLast(({ rowIndex }) => rowIndex < current)
    if (!target) return false
    void anchor.scrollToRow(target.rowIndex)
    return true
  }
  async function showHeader(key: string): Promise<void> {
    await nextTick()
    anchor.scrollToFile(key)
  }

  return {
    nextHunk: () => goToHunk(1),
    previousHunk: () => goToHunk(-1),
    toggleFileCollapsed(key: string) {
      const collapse = !isCollapsed(key)
      sections.setCollapsed([key], collapse)
      if (collapse) void showHeader(key)
    },
    setFileCollapsed: (key: string, collapsed: boolean) => void sections.setCollapsed([key], collapsed),
    setViewedFileCollapsed(key: string, collapsed: boolean) {
      if (isCollapsed(key) === collapsed) return
      // The first collapse of a tick notes the top file before any rows disappear. Later calls in
      // the same tick find `closing` set and keep that note, since the top row may mean another
      // file by then.
      if (collapsed && !closing) {
        closing = { topFile: viewer.fileKeyAt(anchor.topIndex.value), hasClosedTop: false }
        void nextTick(() => {
          const { topFile, hasClosedTop } = closing!
          closing = null
          // If the top file stayed open, there is no scrolling.
          if (topFile !== null && hasClosedTop) void showHeader(topFile)
        })
      }
      sections.setCollapsed([key], collapsed)
      if (collapsed && closing?.topFile === key) closing.hasClosedTop = true
    },
    setFilesCollapsed(keys: readonly string[], collapsed: boolean): boolean {
      const changed = sections.setCollapsed(keys, collapsed)
      const active = anchor.activeFileKey.value
      if (changed && collapsed && active !== null) void showHeader(active)
      return changed
    },
    // The order matters: the file must be expanded before its folds can be searched, and a fold
    // around the line must be open before scrolling to it. Each step needs a tick to reach the
    // rows.
    async revealLine(key: string, side: DiffSide, line: number): Promise<void> {
      sections.setCollapsed([key], false)
      await nextTick()
      const fold = rows.value.findFold(key, side, line)
      if (fold) sections.setFoldExpanded(fold, true)
      await nextTick()
      anchor.scrollToLine(key, side, line)
    },
  }
}
export type DiffNavigation = ReturnType<typeof useDiffNavigation>
