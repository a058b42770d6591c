export interface DiffLine {
  kind: 'context' | 'removed' | 'added'
  /** The line without its line feed. A carriage return is kept. */
  text: string
  /** Counted from 1; null on the side that doesn't have the line. */
  oldNumber: number | null
  newNumber: number | null
}
export interface LineCounts {
  additions: number
  deletions: number
}
/** A number of kept lines, followed by removed and then by added ones. */
interface Run {
  kept: number
  removed: number
  added: number
}

/** With more steps the texts are treated as completely different. A thousand changed lines take a tenth of this. */
const MAX_STEPS = 5_000_000

/** The lines of a text, without the empty one after a last line feed. */
export function splitLines(text: string): string[] {
  const lines = text.split('\n')
  if (lines.at(-1) === '') lines.pop()
  return lines
}
/**
 * Splits a text into lines and keeps their line feeds. Otherwise, a text that ends with a line feed would equal one that doesn't.
 */
export function splitWholeLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? []
}

/** Pairs of equal lines in both texts, in ascending order. */
type Pairs = [oldIndex: number, newIndex: number][]

/**
 * The longest common subsequence by the linear-space form of Myers' algorithm: find the middle of a shortest edit
 * path from both ends, then solve the two halves. False when it takes more than `MAX_STEPS`.
 */
function matchLines(from: Int32Array, to: Int32Array, report: (from: number, to: number) => void): boolean {
  let steps = 0
  const size = from.length + to.length + 3
  const [forward, backward] = [new Int32Array(2 * size), new Int32Array(2 * size)]
  /** Ranges that still have to be compared, the leftmost on top. */
  const open: [number, number, number, number][] = [[0, from.length, 0, to.length]]

  while (open.length) {
    let [fromStart, fromEnd, toStart, toEnd] = open.pop()!
    while (fromStart < fromEnd && toStart < toEnd && from[fromStart] === to[toStart])
      report(fromStart++, toStart++)
    let tail = 0
    while (fromStart < fromEnd && toStart < toEnd && from[fromEnd - 1] === to[toEnd - 1]) {
      fromEnd--
      toEnd--
      tail++
    }
    // The equal end is reported after the lines before it.
    if (tail && fromStart < fromEnd && toStart < toEnd)
      open.push([fromEnd, fromEnd + tail, toEnd, toEnd + tail])
    else for (let i = 0; i < tail; i++) report(fromEnd + i, toEnd + i)
    if (fromStart === fromEnd || toStart === toEnd) continue

    const split = findMiddle(fromStart, fromEnd, toStart, toEnd)
    if (!split) return false
    const [x, y] = split
    open.push([x, fromEnd, y, toEnd], [fromStart, x, toStart, y])
  }
  return true

  function findMiddle(fromStart: number, fromEnd: number, toStart: number, toEnd: number) {
    const [n, m] = [fromEnd - fromStart, toEnd - toStart]
    const delta = n - m
    const middle = size
    forward[middle + 1] = 0
    backward[middle + 1] = 0
    for (let edits = 0; ; edits++) {
      steps += 2 * edits + 2
      if (steps > MAX_STEPS) return null
      for (let k = -edits; k <= edits; k += 2) {
        const down = k === -edits || (k !== edits && forward[middle + k - 1]! < forward[middle + k + 1]!)
        let x = down ? forward[middle + k + 1]! : forward[middle + k - 1]! + 1
        while (x < n && x - k < m && x - k >= 0 && from[fromStart + x] === to[toStart + x - k]) x++
        forward[middle + k] = x
        const meets = delta - k
        if (delta % 2 && Math.abs(meets) < edits && x + backward[middle + meets]! >= n)
          return [fromStart + x, toStart + x - k] as const
      }
      for (let k = -edits; k <= edits; k += 2) {
        const down = k === -edits || (k !== edits && backward[middle + k - 1]! < backward[middle + k + 1]!)
        let x = down ? backward[middle + k + 1]! : backward[middle + k - 1]! + 1
        while (x < n && x - k < m && x - k >= 0 && from[fromEnd - 1 - x] === to[toEnd - 1 - x + k]) x++
        backward[middle + k] = x
        const meets = delta - k
        if (delta % 2 === 0 && Math.abs(meets) <= edits && x + forward[middle + meets]! >= n)
          return [fromEnd - x, toEnd - x + k] as const
      }
    }
  }
}

export function compareLines(from: readonly string[], to: readonly string[]): Run[] {
  const ids = new Map<string, number>()
  const idOf = (line: string) => ids.get(line) ?? (ids.set(line, ids.size), ids.size - 1)
  const [fromIds, toIds] = [from.map(idOf), to.map(idOf)]
  // A line in only one of the texts can't be kept. That removes most lines of a rewritten file.
  const [inFrom, inTo] = [new Set(fromIds), new Set(toIds)]
  const shared = (own: number[], other: Set<number>) => own.flatMap((id, i) => (other.has(id) ? [i] : []))
  const [fromAt, toAt] = [shared(fromIds, inTo), shared(toIds, inFrom)]

  const pairs: Pairs = []
  const isWhole = matchLines(
    Int32Array.from(fromAt, i => fromIds[i]!),
    Int32Array.from(toAt, i => toIds[i]!),
    (i, j) => pairs.push([fromAt[i]!, toAt[j]!]),
  )
  if (!isWhole) return [{ kept: 0, removed: from.length, added: to.length }]

  const runs: Run[] = []
  let [i, j] = [0, 0]
  for (const [oldIndex, newIndex] of [...pairs, [from.length, to.length] as const]) {
    const [removed, added] = [oldIndex - i, newIndex - j]
    const last = runs.at(-1)
    if (removed || added) {
      if (last && !last.removed && !last.added) Object.assign(last, { removed, added })
      else runs.push({ kept: 0, removed, added })
    }
    if (oldIndex === from.length && newIndex === to.length) break
    const open = runs.at(-1)
    if (open && !open.removed && !open.added) open.kept++
    else runs.push({ kept: 1, removed: 0, added: 0 })
    ;[i, j] = [oldIndex + 1, newIndex + 1]
  }
  return runs
}

/** The last comparisons, because a view asks for the counts and lines of the same texts repeatedly. */
const recent = new Map<string, { oldText: string; runs: Run[] }>()
const MAX_RECENT = 64

function compareTexts(oldText: string, newText: string): Run[] {
  const known = recent.get(newText)
  if (known?.oldText === oldText) return known.runs
  const runs = compareLines(splitWholeLines(oldText), splitWholeLines(newText))
  recent.delete(newText)
  recent.set(newText, { oldText, runs })
  if (recent.size > MAX_RECENT) recent.delete(recent.keys().next().value!)
  return runs
}

/** Numbers of added and removed lines; `oldText` is null for a new file. */
export function countLineChanges(oldText: string | null, newText: string): LineCounts {
  if (oldText === newText) return { additions: 0, deletions: 0 }
  if (!oldText) return { additions: splitLines(newText).length, deletions: 0 }
  if (!newText) return { additions: 0, deletions: splitLines(oldText).length }
  const counts = { additions: 0, deletions: 0 }
  for (const { added, removed } of compareTexts(oldText, newText)) {
    counts.additions += added
    counts.deletions += removed
  }
  return counts
}

/** Merges both texts into a single list of lines. If comparing them would take too long, all lines are removed and added. */
export function diffTextLines(oldText: string | null, newText: string): DiffLine[] {
  const [from, to] = [splitLines(oldText ?? ''), splitLines(newText)]
  const runs =
    oldText && newText
      ? compareTexts(oldText, newText)
      : [{ kept: 0, removed: from.length, added: to.length }]
  const lines: DiffLine[] = []
  let [i, j] = [0, 0]
  for (const { added, kept, removed } of runs) {
    for (let n = 0; n < kept; n++)
      lines.push({ kind: 'context', text: to[j]!, oldNumber: ++i, newNumber: ++j })
    for (let n = 0; n < removed; n++)
      lines.push({ kind: 'removed', text: from[i]!, oldNumber: ++i, newNumber: null })
    for (let n = 0; n < added; n++)
      lines.push({ kind: 'added', text: to[j]!, oldNumber: null, newNumber: ++j })
  }
  return lines
}
