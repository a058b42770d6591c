import { compareLines, splitWholeLines } from '@shared/line-diff.ts'

interface Edit {
  start: number
  end: number
  lines: readonly string[]
}

function listEdits(from: readonly string[], to: readonly string[]): Edit[] {
  let [start, at] = [0, 0]
  return compareLines(from, to).flatMap(({ added, kept, removed }) => {
    start += kept
    at += kept
    const edit = { start, end: start + removed, lines: to.slice(at, at + added) }
    start += removed
    at += added
    return removed || added ? edit : []
  })
}
/** Tells if two edits don't overlap. `next` has to begin no earlier than `edit`. */
const areApart = (edit: Edit, next: Edit) =>
  edit.end <= next.start && (edit.start < next.start || next.start < next.end)

/**
 * Merges two changes of the same file. Returns null if both change the same lines. Changes of neighbouring lines are merged,
 * because two agents often append to the same file.
 */
export function mergeChanges(base: Buffer, one: Buffer, other: Buffer): Buffer | null {
  if ([base, one, other].some(bytes => bytes.includes(0))) return null
  // Reads the files as Latin-1, which has one character for each byte, so that text in any encoding is written back unchanged.
  const [lines, ...changed] = [base, one, other].map(bytes => splitWholeLines(bytes.toString('latin1')))
  const edits = changed
    .flatMap(to => listEdits(lines!, to))
    .toSorted((a, b) => a.start - b.start || a.end - b.end)
  if (edits.some((edit, index) => index > 0 && !areApart(edits[index - 1]!, edit))) return null
  const merged = edits.toReversed().reduce((text, { start, end, lines: next }) => {
    return [...text.slice(0, start), ...next, ...text.slice(end)]
  }, lines!)
  // The merge fails if a line without a line feed, which was the last one before, has others after it now. Two lines would be
  // joined.
  const isWhole = merged.every((line, index) => line.endsWith('\n') || index === merged.length - 1)
  return isWhole ? Buffer.from(merged.join(''), 'latin1') : null
}
