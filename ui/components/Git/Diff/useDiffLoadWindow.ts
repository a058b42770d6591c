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

  function requestWindow(first: number, last: number): void {
    const keys = new Set<string>()
    for (let row = first; row <= last; row++) {
      const key = fileKeyAt(row)
      if (key !== null && !isCollapsed(key)) keys.add(key)
    }
    const open = entries().filter(({ key }) => !isCollapsed(key))
    const from = open.findLastIndex(({ key }) => keys.has(key))
    if (from < 0 && open[0]) keys.add(open[0].key)
    for (const { key } of open.slice(Math.max(0, from) + 1, Math.max(0, from) + 1 + AHEAD)) keys.add(key)
    requestFiles([...keys])
    for (const key of keys) {
      const state = states().get(key)
      if (state?.status === 'ready') requestHighlight(key, state.file)
    }
  }
  return { requestWindow, prefetchFirstFiles: () => requestWindow(0, 2) }
}
