export interface LineCounts {
  additions: number
  deletions: number
}

/** Beyond this many differing lines the exact count isn't worth its time. */
const MAX_EDITS = 2000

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

/** How many lines a change adds and removes; `oldText` is null for a new file. */
export function countLineChanges(oldText: string | null, newText: string): LineCounts {
  if (oldText === newText) return { additions: 0, deletions: 0 }
  const [from, to] = [splitLines(oldText ?? ''), splitLines(newText)]
  let start = 0
  while (start < from.length && start < to.length && from[start] === to[start]) start++
  let end = 0
  while (end < from.length - start && end < to.length - start && from.at(-1 - end) === to.at(-1 - end)) end++
  const [removed, added] = [from.slice(start, from.length - end), to.slice(start, to.length - end)]
  const edits = removed.length && added.length ? countEdits(removed, added) : removed.length + added.length
  const additions = (edits + added.length - removed.length) / 2
  return { additions, deletions: edits - additions }
}
