import type { DiffLine } from '@shared/line-diff.ts'

/** Whatever is shown a line at a time: lines, or pairs of them side by side. */
interface Changeable {
  kind: DiffLine['kind']
}

export type DiffRow<T extends Changeable = DiffLine> =
  | { type: 'line'; key: string; lineIndex: number; line: T }
  | {
      type: 'fold'
      key: string
      id: string
      startIndex: number
      endIndex: number
      lineCount: number
      expanded: boolean
    }

export interface FoldOptions {
  /** Unchanged lines kept around a change. */
  contextLines: number
  /** Fewer lines than this aren't worth a fold. */
  minCollapsedLines: number
  expandedFoldIds: ReadonlySet<string>
}

/** Marks what lies within so many places of something changed. */
export function markNearby(
  count: number,
  distance: number,
  isChanged: (index: number) => boolean,
): Uint8Array {
  const near = new Uint8Array(count)
  let until = -1
  for (let i = 0; i < count; i++) {
    if (isChanged(i)) {
      for (let before = Math.max(until + 1, i - distance, 0); before < i; before++) near[before] = 1
      until = i + distance
    }
    if (i <= until) near[i] = 1
  }
  return near
}

const wholeNumber = (value: number, least: number) =>
  Number.isFinite(value) ? Math.max(least, Math.floor(value)) : least

export interface DiffFold {
  id: string
  startIndex: number
  endIndex: number
  lineCount: number
  expanded: boolean
}
/** The unchanged stretches that are hidden, or were until the person opened them. */
export function findFolds(
  count: number,
  isChanged: (index: number) => boolean,
  { contextLines, minCollapsedLines, expandedFoldIds }: FoldOptions,
): DiffFold[] {
  const kept = markNearby(count, wholeNumber(contextLines, 0), isChanged)
  const least = wholeNumber(minCollapsedLines, 1)
  const folds: DiffFold[] = []
  if (!kept.includes(1)) return folds
  for (let start = 0; start < count; start++) {
    if (kept[start]) continue
    let end = start
    while (end + 1 < count && !kept[end + 1]) end++
    const lineCount = end - start + 1
    const id = `context-${start}-${end}`
    if (lineCount >= least)
      folds.push({ id, startIndex: start, endIndex: end, lineCount, expanded: expandedFoldIds.has(id) })
    start = end
  }
  return folds
}

/** Puts long unchanged stretches behind rows that can show them. */
export function buildFoldedDiffRows<T extends Changeable>(
  lines: readonly T[],
  options: FoldOptions,
): DiffRow<T>[] {
  const rows: DiffRow<T>[] = []
  const folds = findFolds(lines.length, i => lines[i]!.kind !== 'context', options)
  let next = 0
  lines.forEach((line, lineIndex) => {
    const fold = folds[next]
    if (fold?.startIndex === lineIndex) rows.push({ type: 'fold', key: `fold:${fold.id}`, ...fold })
    const isHidden = fold && lineIndex >= fold.startIndex && !fold.expanded
    if (!isHidden) rows.push({ type: 'line', key: `line:${lineIndex}`, lineIndex, line })
    if (fold?.endIndex === lineIndex) next++
  })
  return rows
}

export const TAB_COLUMNS = 4

/** Letters of East Asia and pictures take the room of two. */
const WIDE =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\u{1f300}-\u{3fffd}]/u
const UNEVEN = /[\t\u1100-\uffff]/

/** Whether each of its signs takes the room of one. */
export const isEvenText = (text: string): boolean => !UNEVEN.test(text)

/** The room of one sign that begins at a column. */
export function signColumns(sign: string, column: number): number {
  if (sign === '\t') return TAB_COLUMNS - (column % TAB_COLUMNS)
  return sign > '\u10ff' && WIDE.test(sign) ? 2 : 1
}
/** How wide a text is in signs, with a tab every four. */
export function expandedTextColumns(text: string): number {
  if (isEvenText(text)) return text.length
  let columns = 0
  for (const sign of text) columns += signColumns(sign, columns)
  return columns
}

/** Room for the largest line number, in digits. */
export const diffLineNumberWidth = (largest: number): number => Math.max(4, String(largest).length)

/** Comments are set in smaller and narrower letters than code. */
export const COMMENT_COLUMNS_PER_CODE_COLUMN = 1.7
