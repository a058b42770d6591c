import type { ReviewLineComment, ReviewSide } from '@shared/pull-requests/reviews.ts'
import type { PlacedComment, PlacedLine } from './forges/forge.ts'
import type { LineMoves, ShownFile } from './git/pull-heads.ts'

function findLine({ hunks }: ShownFile, line: number, side: ReviewSide): PlacedLine | null {
  for (const { oldStart, newStart, marks } of hunks) {
    let [oldLine, newLine] = [oldStart, newStart]
    for (const mark of marks as Iterable<PlacedLine['mark']>) {
      const isHere = side === 'LEFT' ? mark !== '+' && oldLine === line : mark !== '-' && newLine === line
      if (isHere) return { mark, oldLine, newLine }
      if (mark !== '+') oldLine++
      if (mark !== '-') newLine++
    }
  }
  return null
}

/** Finds a comment's position in the diff. Refuses a line that the forge wouldn't accept, before anything is sent. */
export function placeComment(shown: Record<string, ShownFile>, comment: ReviewLineComment): PlacedComment {
  const { path, line, side, startLine, startSide = side } = comment
  const file = shown[path]
  const at = file ? findLine(file, line, side) : null
  const isRange = startLine !== undefined && startLine < line
  const startsAt = file && isRange ? findLine(file, startLine, startSide) : null
  if (!at || (isRange && !startsAt))
    throw new Error(
      `Line ${at ? startLine : line} of ${path} is no longer part of the changes. Nothing was sent: move this comment to another line or discard it.`,
    )
  return { ...comment, previousPath: file!.previousPath, at, startsAt }
}

/** The current number of an earlier line; null when the line was changed since. */
export function moveLine(moves: LineMoves[string] | undefined, line: number): number | null {
  let shift = 0
  for (const { start, was, now } of moves ?? []) {
    if (line >= start && line < start + was) return null
    // Git names the line before an insertion, so only later lines move.
    if (line > start + Math.max(was, 1) - 1) shift += now - was
  }
  return line + shift
}
/** Like `moveLine`, but for a changed line it gives a place after the last unchanged line before it. */
export function nearLine(moves: LineMoves[string] | undefined, line: number): number {
  for (let back = 0; back < line; back++) {
    const now = moveLine(moves, line - back)
    if (now !== null) return now + back
  }
  return line
}
