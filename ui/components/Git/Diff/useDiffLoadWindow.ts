/*
 * Chooses which files of a diff to load and highlight for a range of rows: the expanded files in
 * that range and a few after them. Files that are ready are also passed on for highlighting. One
 * that is still loading gets there only through a later call with its rows or those just before.
 */
import type { DiffFile, DiffFileEntry } from '@/model/git/diff-types.ts'
import type { DiffStates } from './useDiffFileTexts.ts'

/** Number of files loaded beyond the visible ones. */
const AHEAD = 2

export function useDiffLoadWindow(options: {
  entries: () => readonly DiffFileEntry[]
  isCollapsed: (key: string) => boolean
  fileKeyAt: (row: number) => string | null
  states: () => DiffStates
  requestFiles: (keys: readonly string[]) => void
  requestHighlight: (key: string, file: DiffFile) => void
}): { requestWindow: (first: number, last: number) => void; prefetchFirstFiles: () => void } {
  const { entries, isCollapsed, fileKeyAt, states, requestFiles, requestHighlight } = options

  function requestWindow(top: number, bottom: number): void {
    const keys = new Set<string>()
    for (let row = top; row <= bottom; row++) {
      const key = fileKeyAt(row)
      if (key !== null && !isCollapsed(key)) keys.add(key)
    }
    const files = entries()
    const last = files.findLastIndex(({ key }) => keys.has(key))
    // Without a visible file, the first one is loaded, too.
    const wanted = keys.size + AHEAD + (last < 0 ? 1 : 0)
    // Collapsed files are passed over without being counted. If only b is visible among a to e and
    // c is collapsed, `wanted` is 3, so d and e are added.
    for (let at = last + 1; at < files.length && keys.size < wanted; at++)
      if (!isCollapsed(files[at]!.key)) keys.add(files[at]!.key)
    requestFiles([...keys])
    for (const key of keys) {
      const state = states().get(key)
      if (state?.status === 'ready') requestHighlight(key, state.file)
    }
  }
  return { requestWindow, prefetchFirstFiles: () => requestWindow(0, 2) }
}
