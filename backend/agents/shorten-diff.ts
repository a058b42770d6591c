import { findChangedLines } from '@shared/ai/changed-lines.ts'
import type { FileDiff } from '@shared/ai/session-records.ts'

const MAX_LENGTH = 16_000
const CONTEXT_LINES = 20

/** The place some lines before or after another one. */
function moveLines(text: string, from: number, lines: number): number {
  let at = from
  for (let left = Math.abs(lines); left > 0; left--) {
    if (lines < 0) at = at > 1 ? text.lastIndexOf('\n', at - 2) + 1 : 0
    else at = text.indexOf('\n', at) + 1 || text.length
  }
  return at
}

/** Keeps the place that changed, with some lines around it, of a file that is too long to be sent with every view. */
export function shortenDiff<T extends FileDiff>(diff: T, maxLength = MAX_LENGTH): T {
  const { oldText, newText } = diff
  if ((oldText?.length ?? 0) + newText.length <= maxLength) return diff
  const { start, oldEnd, newEnd } = findChangedLines(oldText ?? '', newText)
  const from = moveLines(newText, start, -CONTEXT_LINES)
  const cut = (text: string, end: number) =>
    text.slice(from, Math.min(moveLines(text, end, CONTEXT_LINES), from + maxLength))
  return { ...diff, oldText: oldText === null ? null : cut(oldText, oldEnd), newText: cut(newText, newEnd) }
}
