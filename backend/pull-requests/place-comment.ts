import type { ReviewLineComment, ReviewSide } from '@shared/pull-requests/reviews.ts'
import type { PlacedComment, PlacedLine } from './forges/forge.ts'
import type { ShownFile } from './git/pull-heads.ts'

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

/** Finds the position of a comment in the diff. If the forge wouldn't accept the line, it throws before anything is sent. */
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
