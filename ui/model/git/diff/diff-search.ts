import type { DiffSide } from '../diff-types.ts'
import type { DiffSection } from './diff-section.ts'

/** A match of the search: the line by its name and number, `start` and `end` as offsets within it. */
export interface DiffMatch {
  fileKey: string
  name: number
  side: DiffSide
  line: number
  start: number
  end: number
}

/** Searches only the visible lines, not those in folds. */
export function findDiffMatches(section: DiffSection, pattern: RegExp): DiffMatch[] {
  const { body, count, fileKey } = section
  const matches: DiffMatch[] = []
  for (let row = 0; body && row < count; row++) {
    const item = section.itemAt(row)
    if (item < 0) continue
    // In a split diff, both sides show the same unchanged line: count it once.
    for (const at of new Set([body.items.leftAt(item), body.items.rightAt(item)])) {
      if (at < 0) continue
      const newNumber = body.table.newNumberAt(at)
      const place = newNumber
        ? ({ side: 'new', line: newNumber } as const)
        : ({ side: 'old', line: body.table.oldNumberAt(at) } as const)
      const name = body.names[at]!
      for (const { index, 0: found } of body.table.textAt(at).matchAll(pattern))
        if (found) matches.push({ fileKey, name, ...place, start: index, end: index + found.length })
    }
  }
  return matches
}

/** Whether two matches are the same, though their line may have got another number when the file changed. */
export const isSameDiffMatch = (one: DiffMatch, other: DiffMatch): boolean =>
  one.fileKey === other.fileKey && one.name === other.name && one.start === other.start
