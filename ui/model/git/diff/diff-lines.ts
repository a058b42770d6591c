import type { DiffLine } from '@shared/line-diff.ts'

/** A line of a unified diff or a pair of lines of a split one. */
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

/** Marks the entries that are at most `distance` away from a changed one. */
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
}
/** The unchanged ranges that are long enough to be folded, including those that the person expanded. */
export function findFolds(
  count: number,
  isChanged: (index: number) => boolean,
  { contextLines, minCollapsedLines }: Omit<FoldOptions, 'expandedFoldIds'>,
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
    if (lineCount >= least)
      folds.push({ id: `context-${start}-${end}`, startIndex: start, endIndex: end, lineCount })
    start = end
  }
  return folds
}

/** The lines as rows, with a fold row in place of each long unchanged range. */
export function buildFoldedDiffRows<T extends Changeable>(
  lines: readonly T[],
  options: FoldOptions,
): DiffRow<T>[] {
  const rows: DiffRow<T>[] = []
  const folds = findFolds(lines.length, i => lines[i]!.kind !== 'context', options)
  let next = 0
  lines.forEach((line, lineIndex) => {
    const fold = folds[next]
    const expanded = !!fold && options.expandedFoldIds.has(fold.id)
    if (fold?.startIndex === lineIndex) rows.push({ type: 'fold', key: `fold:${fold.id}`, ...fold, expanded })
    const isHidden = fold && lineIndex >= fold.startIndex && !expanded
    if (!isHidden) rows.push({ type: 'line', key: `line:${lineIndex}`, lineIndex, line })
    if (fold?.endIndex === lineIndex) next++
  })
  return rows
}

const TAB_COLUMNS = 4

/** East Asian letters and emoji are two columns wide. */
const WIDE =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\u{1f300}-\u{3fffd}]/u
const UNEVEN = /[\t\u1100-\uffff]/

/** Whether each character is one column wide. */
export const isEvenText = (text: string): boolean => !UNEVEN.test(text)

/** Columns that a character takes. A tab reaches to the next tab stop. */
export function signColumns(sign: string, column: number): number {
  if (sign === '\t') return TAB_COLUMNS - (column % TAB_COLUMNS)
  return sign > '\u10ff' && WIDE.test(sign) ? 2 : 1
}
export function expandedTextColumns(text: string): number {
  if (isEvenText(text)) return text.length
  let columns = 0
  for (const sign of text) columns += signColumns(sign, columns)
  return columns
}

/** Digits that the column of line numbers has room for. */
export const diffLineNumberWidth = (largest: number): number => Math.max(4, String(largest).length)

/** Characters of a comment that fit into one column of code, because comments have a smaller, proportional font. */
export const COMMENT_COLUMNS_PER_CODE_COLUMN = 1.7
