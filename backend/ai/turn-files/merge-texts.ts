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
const isSame = (edit: Edit, next: Edit | undefined) =>
  edit.start === next?.start && edit.end === next.end && edit.lines.join('') === next.lines.join('')

/**
 * Matches lines with a letter or digit, also in files that are read as Latin-1. Lines without any, such as a closing bracket, are
 * often added by two unrelated edits.
 */
const HAS_WORDS = /[\w\x80-\uffff]/
/**
 * Tells if two edits, of which `edit` begins first, can't be merged: they change the same lines, or they are next to each other and
 * add the same line, which would then be in the file twice.
 */
function areInConflict(edit: Edit, next: Edit): boolean {
  if (edit.end !== next.start) return edit.end > next.start
  const added = new Set(next.lines)
  return edit.lines.some(line => HAS_WORDS.test(line) && added.has(line))
}

/**
 * Merges two changes that were made to the same text. Undefined if both change the same lines. Changes of neighbouring lines are
 * merged, because two agents often append to the same file: all of these lines are kept, one change after the other.
 */
export function mergeTexts(base: string, one: string, other: string): string | undefined {
  if (one === other || other === base) return one
  if (one === base) return other
  if ([base, one, other].some(text => text.includes('\0'))) return undefined
  const lines = splitWholeLines(base)
  const edits = [one, other]
    .flatMap(text => listEdits(lines, splitWholeLines(text)))
    .toSorted((a, b) => a.start - b.start || a.end - b.end)
    .filter((edit, index, all) => !isSame(edit, all[index - 1]))
  if (edits.some((edit, index) => index > 0 && areInConflict(edits[index - 1]!, edit))) return undefined
  const merged = edits.toReversed().reduce((text, { start, end, lines: next }) => {
    return [...text.slice(0, start), ...next, ...text.slice(end)]
  }, lines)
  // The merge fails if a line without a line feed, which was the last one before, has others after it now. Two lines would be
  // joined.
  const isWhole = merged.every((line, index) => line.endsWith('\n') || index === merged.length - 1)
  return isWhole ? merged.join('') : undefined
}

type CountedLines = ReadonlyMap<string, number>
function countLines(text: string): CountedLines {
  const counts = new Map<string, number>()
  for (const line of text.split('\n')) if (HAS_WORDS.test(line)) counts.set(line, (counts.get(line) ?? 0) + 1)
  return counts
}
/** Tells if a new text lacks a line that was added to a file since its text was `before`, or has one that was removed since. */
export function undoesChanges(before: string, now: string, next: string): boolean {
  const [old, present, written] = [before, now, next].map(countLines) as [
    CountedLines,
    CountedLines,
    CountedLines,
  ]
  return [...new Set([...old.keys(), ...present.keys()])].some(line => {
    const [was, is, will] = [old, present, written].map(counts => counts.get(line) ?? 0) as [
      number,
      number,
      number,
    ]
    return is > was ? will <= was : is < was && will >= was
  })
}
