const splitLines = (text: string) => text.split(/(?<=\n)/)
/** Finds the smallest single range of lines that contains all differences between two texts. */
function findChange(before: readonly string[], text: string) {
  const after = splitLines(text)
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let same = 0
  while (same < shorter - start && before.at(-1 - same) === after.at(-1 - same)) same++
  return { start, end: before.length - same, lines: after.slice(start, after.length - same) }
}

/**
 * Merges two changes that were made to the same text. Null if both change the same lines. If both add lines at the same place,
 * all of them are kept, one change after the other.
 */
export function joinChanges(before: string, one: string, other: string): string | null {
  if (one === other) return one
  const lines = splitLines(before)
  const changes = [one, other].map(text => findChange(lines, text))
  const [first, next] = changes.toSorted((a, b) => a.start - b.start || a.end - b.end)
  if (!first || !next || first.end > next.start) return null
  return [
    ...lines.slice(0, first.start),
    ...first.lines,
    ...lines.slice(first.end, next.start),
    ...next.lines,
    ...lines.slice(next.end),
  ].join('')
}
