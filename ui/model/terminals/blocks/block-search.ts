import type { BlockRows } from './packed-rows.ts'

/** Row number of the command line, which stands above the output. */
export const COMMAND_ROW = -1
/** A search match. `start` is an offset in `row`, `end` one in `endRow`. */
export interface BlockMatch {
  blockId: string
  /** Row of the output, or `COMMAND_ROW`. */
  row: number
  start: number
  endRow: number
  end: number
}
export interface RowHighlight {
  start: number
  end: number
  isActive: boolean
}

/** Finds matches that span several rows of a wrapped line, too. */
export function findBlockMatches(blockId: string, rows: BlockRows, pattern: RegExp): BlockMatch[] {
  const matches: BlockMatch[] = []
  for (let first = 0; first < rows.length;) {
    let text = rows.textAt(first)
    const starts = [0]
    let next = first + 1
    for (; rows.isWrapped(next); next++) {
      starts.push(text.length)
      text += rows.textAt(next)
    }
    for (const { index, 0: found } of text.matchAll(pattern)) {
      if (!found) continue
      const end = index + found.length
      const row = starts.findLastIndex(start => start <= index)
      // A match that ends at the end of a row doesn't reach into the next one.
      const endRow = starts.findLastIndex(start => start < end)
      const place = { start: index - starts[row]!, end: end - starts[endRow]! }
      matches.push({ blockId, row: first + row, endRow: first + endRow, ...place })
    }
    first = next
  }
  return matches
}

export const commandOnOneLine = (command: string): string => command.replace(/\s*\n\s*/g, ' ↵ ')
export function findCommandMatches(blockId: string, command: string, pattern: RegExp): BlockMatch[] {
  return [...commandOnOneLine(command).matchAll(pattern)].flatMap(({ index, 0: found }) =>
    found ? { blockId, row: COMMAND_ROW, endRow: COMMAND_ROW, start: index, end: index + found.length } : [],
  )
}

export function isSameMatch(one: BlockMatch | undefined, other: BlockMatch | undefined): boolean {
  return one?.blockId === other?.blockId && one?.row === other?.row && one?.start === other?.start
}

export function highlightsInRow(
  matches: readonly BlockMatch[],
  row: number,
  active: BlockMatch | undefined,
): RowHighlight[] {
  return matches
    .filter(match => match.row <= row && match.endRow >= row)
    .map(match => ({
      start: match.row === row ? match.start : 0,
      end: match.endRow === row ? match.end : Infinity,
      isActive: isSameMatch(match, active),
    }))
}
