import { findChangedLines } from '@shared/ai/changed-lines.ts'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { countLineChanges, diffTextLines, type LineCounts } from '@shared/line-diff.ts'

const MAX_LENGTH = 16_000
const CONTEXT_LINES = 20
/** Length above which two texts aren't compared. Then, all of their lines count as changed. */
const MAX_COMPARED = 1_000_000

/** Returns the offset that is a number of lines before or after another one. */
function moveLines(text: string, from: number, lines: number): number {
  let at = from
  for (let left = Math.abs(lines); left > 0; left--) {
    if (lines < 0) at = at > 1 ? text.lastIndexOf('\n', at - 2) + 1 : 0
    else at = text.indexOf('\n', at) + 1 || text.length
  }
  return at
}
function countLines(text: string): number {
  let count = text && !text.endsWith('\n') ? 1 : 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++
  return count
}
const isComparable = (oldText: string, newText: string) => oldText.length + newText.length <= MAX_COMPARED

export function countChanges(oldText: string, newText: string): LineCounts {
  const { start, oldEnd, newEnd } = findChangedLines(oldText, newText)
  const [removed, added] = [oldText.slice(start, oldEnd), newText.slice(start, newEnd)]
  return isComparable(removed, added)
    ? countLineChanges(removed, added)
    : { additions: countLines(added), deletions: countLines(removed) }
}

/**
 * Finds the place at which both texts are cut. They are cut at the same line, because the cut would otherwise look like a change.
 */
function findCut(oldText: string, newText: string, maxLength: number): [old: number, new: number] {
  if (!oldText || !isComparable(oldText, newText)) {
    const lastLine = (text: string) =>
      text.length > maxLength ? text.lastIndexOf('\n', maxLength) + 1 || maxLength : text.length
    return [lastLine(oldText), lastLine(newText)]
  }
  let [old, now, isFull] = [0, 0, false]
  for (const { kind, text } of diffTextLines(oldText, newText)) {
    const length = text.length + 1
    const [nextOld, nextNow] = [
      kind === 'added' ? old : old + length,
      kind === 'removed' ? now : now + length,
    ]
    const fits = nextOld <= maxLength && nextNow <= maxLength
    if (kind === 'context' && (isFull || !fits)) break
    if (fits) [old, now] = [nextOld, nextNow]
    else isFull = true
  }
  return [old, now]
}

/**
 * Shortens the texts of a changed file, because they are sent often. Keeps only the changed part, with some lines around it. If
 * that is still too long, it is cut off, and the numbers of changed lines are added.
 */
export function shortenDiff<T extends FileDiff>(diff: T, maxLength = MAX_LENGTH): T {
  const { newText } = diff
  const oldText = diff.oldText ?? ''
  if (oldText.length + newText.length <= maxLength) return diff
  const { start, oldEnd, newEnd } = findChangedLines(oldText, newText)
  const from = moveLines(newText, start, -CONTEXT_LINES)
  const cut = (text: string, end: number) => text.slice(from, moveLines(text, end, CONTEXT_LINES))
  const [old, now] = [cut(oldText, oldEnd), cut(newText, newEnd)]
  const texts = (oldLength: number, newLength: number) => ({
    oldText: diff.oldText === null ? null : old.slice(0, oldLength),
    newText: now.slice(0, newLength),
  })
  if (old.length <= maxLength && now.length <= maxLength) return { ...diff, ...texts(Infinity, Infinity) }
  // Counts the changed lines now, so that the texts needn't be compared again.
  const counts = isComparable(old, now) ? countLineChanges(diff.oldText && old, now) : countChanges(old, now)
  return { ...diff, ...texts(...findCut(old, now, maxLength)), ...counts }
}
