import type { GitConflictFile, GitConflictStatus } from '@shared/contract/git.ts'

/** One place where both sides changed the same lines. Lines are counted from 1, their indexes from 0. */
export interface ConflictHunk {
  index: number
  label: string
  startLine: number
  dividerLine: number
  endLine: number
  oursLineCount: number
  theirsLineCount: number
  ours: string
  theirs: string
  oursLabel: string
  theirsLabel: string
  startIndex: number
  endIndex: number
}
export type ConflictChoice = 'ours' | 'theirs' | 'both'

const START = /^<{7}(?!<)/
const DIVIDER = /^={7}$/
const END = /^>{7}(?!>)/

export function parseConflictHunks(text: string): ConflictHunk[] {
  const lines = text.split('\n')
  const hunks: ConflictHunk[] = []
  let start = -1
  let divider = -1
  const countOf = (side: readonly string[]) => (side.length === 1 && side[0] === '' ? 0 : side.length)
  lines.forEach((line, i) => {
    if (START.test(line)) [start, divider] = [i, -1]
    else if (start >= 0 && divider < 0 && DIVIDER.test(line)) divider = i
    else if (start >= 0 && divider >= 0 && END.test(line)) {
      const ours = lines.slice(start + 1, divider)
      const theirs = lines.slice(divider + 1, i)
      hunks.push({
        index: hunks.length,
        label: `Conflict ${hunks.length + 1}`,
        startLine: start + 1,
        dividerLine: divider + 1,
        endLine: i + 1,
        oursLineCount: countOf(ours),
        theirsLineCount: countOf(theirs),
        ours: ours.join('\n'),
        theirs: theirs.join('\n'),
        oursLabel: lines[start]!.slice(7).trim() || 'Ours',
        theirsLabel: line.slice(7).trim() || 'Theirs',
        startIndex: start,
        endIndex: i,
      })
      ;[start, divider] = [-1, -1]
    }
  })
  return hunks
}

/** Whether any sign of a conflict is left, also half a one. */
export const hasConflictMarkers = (text: string): boolean =>
  text.split('\n').some(line => START.test(line) || DIVIDER.test(line) || END.test(line))

function settle(lines: string[], hunk: ConflictHunk, choice: ConflictChoice): void {
  const { startIndex, dividerLine, endIndex } = hunk
  const ours = lines.slice(startIndex + 1, dividerLine - 1)
  const theirs = lines.slice(dividerLine, endIndex)
  const kept = [...(choice === 'theirs' ? [] : ours), ...(choice === 'ours' ? [] : theirs)]
  lines.splice(startIndex, endIndex - startIndex + 1, ...kept)
}
export function resolveConflictHunk(text: string, index: number, choice: ConflictChoice): string {
  const hunk = parseConflictHunks(text)[index]
  if (!hunk) return text
  const lines = text.split('\n')
  settle(lines, hunk, choice)
  return lines.join('\n')
}
export function resolveAllConflictHunks(text: string, choice: ConflictChoice): string {
  const lines = text.split('\n')
  for (const hunk of parseConflictHunks(text).toReversed()) settle(lines, hunk, choice)
  return lines.join('\n')
}
/** What is left of the conflicts keeps both sides. */
export const keepBothSidesOfConflicts = (text: string): string => resolveAllConflictHunks(text, 'both')

/** Nothing in it can be put together line by line. */
export const isSideOnlyConflict = ({ binary, status }: Pick<GitConflictFile, 'binary' | 'status'>): boolean =>
  binary || ['bothDeleted', 'deletedByThem', 'deletedByUs'].includes(status)

const STATUS_LABELS: Record<GitConflictStatus, string> = {
  addedByThem: 'Added by them',
  addedByUs: 'Added by us',
  bothAdded: 'Both added',
  bothDeleted: 'Both deleted',
  bothModified: 'Both modified',
  deletedByThem: 'Deleted by them',
  deletedByUs: 'Deleted by us',
}
export const conflictStatusLabel = (status: GitConflictStatus): string =>
  STATUS_LABELS[status] ?? 'Both modified'
