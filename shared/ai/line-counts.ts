import { findChangedLines } from './changed-lines.ts'

export interface LineCounts {
  additions: number
  deletions: number
}

/** Beyond this many differing lines, or characters in them, the exact count isn't worth its time. */
const MAX_EDITS = 2000
const MAX_LENGTH = 2_000_000

function splitLines(text: string): string[] {
  if (!text) return []
  const lines = text.split('\n')
  if (lines.at(-1) === '') lines.pop()
  return lines
}

/** The least number of lines to remove and add, found along the diagonals of the edit graph. */
function countEdits(from: string[], to: string[]): number {
  const most = Math.min(from.length + to.length, MAX_EDITS)
  const reach = new Int32Array(2 * most + 3)
  const middle = most + 1
  for (let edits = 0; edits <= most; edits++) {
    for (let diagonal = -edits; diagonal <= edits; diagonal += 2) {
      const down =
        diagonal === -edits ||
        (diagonal !== edits && reach[middle + diagonal - 1]! < reach[middle + diagonal + 1]!)
      let x = down ? reach[middle + diagonal + 1]! : reach[middle + diagonal - 1]! + 1
      let y = x - diagonal
      while (x < from.length && y < to.length && from[x] === to[y]) {
        x++
        y++
      }
      reach[middle + diagonal] = x
      if (x >= from.length && y >= to.length) return edits
    }
  }
  return from.length + to.length
}

function countLines(text: string): number {
  let count = text && !text.endsWith('\n') ? 1 : 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++
  return count
}

/** How many lines a change adds and removes; `oldText` is null for a new file. */
export function countLineChanges(oldText: string | null, newText: string): LineCounts {
  if (oldText === newText) return { additions: 0, deletions: 0 }
  const { start, oldEnd, newEnd } = findChangedLines(oldText ?? '', newText)
  const [removed, added] = [(oldText ?? '').slice(start, oldEnd), newText.slice(start, newEnd)]
  if (removed.length + added.length > MAX_LENGTH)
    return { additions: countLines(added), deletions: countLines(removed) }
  const [from, to] = [splitLines(removed), splitLines(added)]
  const edits = from.length && to.length ? countEdits(from, to) : from.length + to.length
  const additions = (edits + to.length - from.length) / 2
  return { additions, deletions: edits - additions }
}
