import type { GitConflictFile, GitConflictStatus } from '@shared/contract/git.ts'
import { diffTextLines } from '@shared/line-diff.ts'

export type ConflictSide = 'ours' | 'theirs'
export type ConflictChoice = ConflictSide | 'both'

/** Lines that both sides changed. Properties named `…Line` count from 1, those named `…Index` from 0. */
export interface ConflictHunk {
  index: number
  label: string
  startLine: number
  oursStartLine: number
  dividerLine: number
  theirsStartLine: number
  endLine: number
  oursLineCount: number
  theirsLineCount: number
  /** The side's text. It is empty for no line and for one empty line: `oursLineCount` tells them apart. */
  ours: string
  theirs: string
  oursLabel: string
  theirsLabel: string
  startIndex: number
  endIndex: number
}

/** After a pull, git labels the other side with the commit's hash, which says nothing to a reader. */
const WHOLE_SHA = /^[\da-f]{40,64}$/
/** The start of a conflict. Its length is that of the other two markers, too, which may not be seven. */
const START = /^<{7,}/

export function parseConflictHunks(text: string): ConflictHunk[] {
  const lines = text.split('\n')
  const hunks: ConflictHunk[] = []
  for (let start = 0; start < lines.length; start++) {
    const size = START.exec(lines[start]!)?.[0].length
    if (!size) continue
    const divider = lines.indexOf('='.repeat(size), start + 1)
    if (divider < 0) continue
    const closing = '>'.repeat(size)
    let end = divider + 1
    while (end < lines.length && !lines[end]!.startsWith(closing)) end++
    if (end === lines.length) continue
    const ours = lines.slice(start + 1, divider)
    const theirs = lines.slice(divider + 1, end)
    hunks.push({
      index: hunks.length,
      label: `Conflict ${hunks.length + 1}`,
      startLine: start + 1,
      oursStartLine: start + 2,
      dividerLine: divider + 1,
      theirsStartLine: divider + 2,
      endLine: end + 1,
      oursLineCount: ours.length,
      theirsLineCount: theirs.length,
      ours: ours.join('\n'),
      theirs: theirs.join('\n'),
      oursLabel: lines[start]!.slice(size).trim() || 'Ours',
      theirsLabel: lines[end]!.slice(size).trim().replace(WHOLE_SHA, '') || 'Theirs',
      startIndex: start,
      endIndex: end,
    })
    start = end
  }
  return hunks
}

/** Whether any conflict marker is left, also of an incomplete conflict. A divider alone may be the line below a heading. */
export const hasConflictMarkers = (text: string): boolean => /^(<{7,}|>{7,}) .+$/m.test(text)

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
export const keepBothSidesOfConflicts = (text: string): string => resolveAllConflictHunks(text, 'both')

/** Replaces the lines of one side and keeps the conflict's markers. */
export function replaceConflictSide(
  text: string,
  index: number,
  side: ConflictSide,
  sideLines: readonly string[],
): string {
  const hunk = parseConflictHunks(text)[index]
  if (!hunk) return text
  const [from, to] =
    side === 'ours' ? [hunk.startLine, hunk.dividerLine - 1] : [hunk.dividerLine, hunk.endIndex]
  return text
    .split('\n')
    .toSpliced(from, to - from, ...sideLines)
    .join('\n')
}

/** The lines of one side of a conflict, in the file of that side and in the merged text. */
export interface ConflictHunkRange {
  hunkIndex: number
  side: ConflictSide
  /** The side has no lines: start and end name the line at which they would be. */
  isEmpty: boolean
  sideStartLine: number
  sideEndLine: number
  mergedStartLine: number
  mergedEndLine: number
}

export const conflictSideKey = (index: number, side: ConflictSide): string => `${index}:${side}`

interface SidePlace {
  start: number
  count: number
}
/** Places of the conflicts in the file of one side. That file lacks the changes that only the other side made. */
export function findConflictsInSide(text: string, side: ConflictSide, sideText: string): SidePlace[] {
  const places = new Map<number | null, number | null>([[0, 0]])
  for (const line of diffTextLines(resolveAllConflictHunks(text, side), sideText))
    if (line.kind === 'context') places.set(line.oldNumber, line.newNumber)
  let added = 0
  return parseConflictHunks(text).map(({ endLine, startLine, ...hunk }) => {
    const count = hunk[`${side}LineCount`]
    const line = startLine - added
    added += endLine - startLine + 1 - count
    const own = count ? places.get(line) : null
    let above = line - 1
    while (!places.has(above)) above--
    return { start: own ?? places.get(above)! + 1, count }
  })
}

export function conflictHunkRanges(
  hunks: readonly ConflictHunk[],
  placeOf: (hunk: ConflictHunk, side: ConflictSide) => SidePlace | undefined,
): ConflictHunkRange[] {
  const lastOf = (start: number, count: number) => start + Math.max(1, count) - 1
  return hunks.flatMap(hunk =>
    (['ours', 'theirs'] as const).map((side): ConflictHunkRange => {
      const count = hunk[`${side}LineCount`]
      const mergedStartLine = hunk[`${side}StartLine`]
      const place = placeOf(hunk, side) ?? { start: 1, count: 0 }
      return {
        hunkIndex: hunk.index,
        side,
        isEmpty: count === 0,
        sideStartLine: place.start,
        sideEndLine: lastOf(place.start, place.count),
        mergedStartLine,
        mergedEndLine: lastOf(mergedStartLine, count),
      }
    }),
  )
}

export interface LineHighlight {
  from: number
  /** The last highlighted line; `from` when absent. */
  to?: number
  className: string
}
export function conflictMergedLineHighlights(
  hunks: readonly ConflictHunk[],
  activeIndex: number | null,
): LineHighlight[] {
  return hunks.flatMap(({ index, startLine, dividerLine, endLine }) => {
    const name = (base: string) => (index === activeIndex ? `${base} cm-conflict-active` : base)
    const side = (base: string, from: number, to: number) =>
      to < from ? [] : [{ from, to, className: name(base) }]
    return [
      { from: startLine, className: name('cm-conflict-marker') },
      ...side('cm-conflict-ours', startLine + 1, dividerLine - 1),
      { from: dividerLine, className: name('cm-conflict-divider') },
      ...side('cm-conflict-theirs', dividerLine + 1, endLine - 1),
      { from: endLine, className: name('cm-conflict-marker') },
    ]
  })
}

/**
 * Returns, for each conflict of the current text, the same conflict in the loaded text. Conflicts may have been resolved and sides
 * emptied since, so the most similar one is taken: by the lines of its sides, then by the lines around it.
 */
export function findLoadedHunks(loadedText: string, currentText: string): (ConflictHunk | undefined)[] {
  const [loaded, current] = [parseConflictHunks(loadedText), parseConflictHunks(currentText)]
  const [loadedLines, currentLines] = [loadedText.split('\n'), currentText.split('\n')]
  const countSame = (from: number, to: number, step: 1 | -1) => {
    let count = 0
    while (count < 20 && from in loadedLines && loadedLines[from] === currentLines[to]) {
      count++
      from += step
      to += step
    }
    return count
  }
  return current.map((hunk, index) => {
    const likeness = ({ ours, theirs, startIndex, endIndex }: ConflictHunk) =>
      100 * (Number(ours === hunk.ours && ours !== '') + Number(theirs === hunk.theirs && theirs !== '')) +
      countSame(endIndex + 1, hunk.endIndex + 1, 1) +
      countSame(startIndex - 1, hunk.startIndex - 1, -1)
    // A conflict keeps its position among the others, so candidates need at least as many conflicts before and after them.
    const candidates = loaded.slice(index, loaded.length - (current.length - 1 - index))
    const alike = candidates.map(likeness)
    return candidates[alike.indexOf(Math.max(...alike))]
  })
}

/** Whether only a whole side can be chosen, because there are no lines to merge. */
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
