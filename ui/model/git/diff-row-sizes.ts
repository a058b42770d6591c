/*
 * Turns the rows of a diff into pixel heights and positions, and finds rows by distance, by line
 * or by change. Sizes come first: wrapRows handles lines of code, while sizeSeparator and
 * sizeThread take a measured height if it still fits the content and estimate one otherwise.
 * rowOffsets then adds the sizes up for rowAtOffset, so offsets must be built anew after a size
 * changes. Nothing is kept between calls, and the rows and maps passed in stay unmodified.
 */
import { COMMENT_COLUMNS_PER_CODE_COLUMN, TAB_COLUMNS } from './diff-lines.ts'
import {
  CONTEXT_LINES,
  type CommentThreadRow,
  type DiffLineView,
  type DiffSide,
  type DiffVirtualRow,
  FOLD_HEIGHT,
  LINE_HEIGHT,
  SEPARATOR_HEIGHT,
  type SeparatorRow,
} from './diff-types.ts'

/** Code columns that are assumed until they were measured. */
const USUAL_COLUMNS = 80
const MAX_ESTIMATED_THREAD = 640

/** How many lines a text takes when it breaks anywhere. */
export function countVisualLines(text: string, width: number, columns: number): number {
  if (!columns || width <= columns) return 1
  if (!text.includes('\t')) return Math.ceil(width / columns)
  // Tabs need a walk, because one that doesn't fit moves to the next line whole. With tab stops 4
  // apart and 6 columns, three tabs are 12 wide, which divides into 2 lines, yet they take 3.
  let [lines, column] = [1, 0]
  for (const sign of text) {
    const taken = sign === '\t' ? TAB_COLUMNS - (column % TAB_COLUMNS) : 1
    // At column 0 nothing breaks, so a tab wider than the whole line leaves no empty line above
    // it.
    if (column && column + taken > columns) {
      lines++
      column = sign === '\t' ? TAB_COLUMNS : 1
    } else column += taken
  }
  return lines
}

const heightOf = (view: DiffLineView | null, columns: number) =>
  view ? LINE_HEIGHT * countVisualLines(view.line.text, view.columns, columns) : LINE_HEIGHT

/** Gives each row the height that its text needs; rows that keep theirs stay the same objects. */
export function wrapRows(rows: readonly DiffVirtualRow[], columns: number): readonly DiffVirtualRow[] {
  let copy: DiffVirtualRow[] | undefined
  rows.forEach((row, i) => {
    let size = row.size
    if (row.kind === 'unified') size = heightOf(row, columns)
    if (row.kind === 'split') size = Math.max(heightOf(row.left, columns), heightOf(row.right, columns))
    // The list is copied at the first changed size only, so callers can tell by identity that
    // nothing changed.
    if (size !== row.size) (copy ??= rows.slice())[i] = { ...row, size }
  })
  return copy ?? rows
}

export interface MeasuredHeight {
  height: number
  /** What was shown when it was measured. */
  signature: string
}
export type MeasuredHeights = ReadonlyMap<string, MeasuredHeight>
const measured = (heights: MeasuredHeights, rowId: string, signature: string) => {
  const known = heights.get(rowId)
  return known?.signature === signature ? known.height : null
}

export const separatorSignature = (row: Pick<SeparatorRow, 'label' | 'description'>): string =>
  `${row.label ?? ''}\n${row.description ?? ''}`

export function sizeSeparator(row: SeparatorRow, heights: MeasuredHeights, columns: number): number {
  const { label, description, leadingSpace } = row
  if (!label && !description) return SEPARATOR_HEIGHT + leadingSpace
  const known = measured(heights, row.rowId, separatorSignature(row))
  // The leading space is added on top, so the measured height must not contain it.
  if (known !== null) return leadingSpace + known
  const width = Math.max(20, columns || USUAL_COLUMNS)
  const lines = (text: string, room: number) =>
    Math.max(text.split('\n').length, Math.ceil(text.length / room))
  const labelLines = label ? lines(label, Math.max(20, width - 20)) : 1
  const body = description ? 19 + 20 * lines(description, width) : 0
  // At width 80, a label of 100 characters has room for 60 and takes 2 lines, which adds 16 · 2 +
  // 8 − 32 = 8; a description of 100 characters adds 19 + 20 · 2 = 59. With the base of 44 that
  // makes 111. A single label line adds nothing.
  return leadingSpace + SEPARATOR_HEIGHT + Math.max(0, 16 * labelLines + 8 - 32) + body
}

export const threadSignature = (row: CommentThreadRow): string =>
  [row.threadIds.join(), row.commentCount, row.draftCount, row.hasComposer ? 'c' : '-'].join('|')

export interface ThreadSizing {
  enabled: boolean
  /** What the person opened or closed. */
  overrides: ReadonlyMap<string, boolean>
  heights: MeasuredHeights
  columns: number
}
export function sizeThread(
  row: CommentThreadRow,
  { enabled, overrides, heights, columns }: ThreadSizing,
): Pick<CommentThreadRow, 'expanded' | 'size'> {
  const isOpenByItself = row.draftCount > 0 || row.threadIds.length > row.resolvedThreadCount
  // A composer keeps the row open even against the person's choice, which in turn beats the
  // default: open with drafts or unresolved threads.
  const expanded = enabled && (row.hasComposer || (overrides.get(row.rowId) ?? isOpenByItself))
  if (!expanded) return { expanded, size: FOLD_HEIGHT }
  const known = measured(heights, row.rowId, threadSignature(row))
  if (known !== null) return { expanded, size: known }
  const width = Math.max(20, Math.round((columns || USUAL_COLUMNS) * COMMENT_COLUMNS_PER_CODE_COLUMN))
  const bodyLines = Math.max(row.bodyBreaks + 1, Math.ceil(row.bodyChars / width))
  const messages = Math.max(1, row.commentCount + row.draftCount)
  const size = 36 + 72 * row.threadIds.length + 48 * messages + 20 * bodyLines
  // One thread with two comments and 5 lines of text gives 36 + 72 + 96 + 100 = 304. An open
  // composer adds 160 and lifts the cap.
  return { expanded, size: row.hasComposer ? size + 160 : Math.min(MAX_ESTIMATED_THREAD, size) }
}

/** Where each row begins, and at last the height of all. */
export function rowOffsets(rows: readonly DiffVirtualRow[]): Float64Array {
  const offsets = new Float64Array(rows.length + 1)
  for (let i = 0; i < rows.length; i++) offsets[i + 1] = offsets[i]! + rows[i]!.size
  return offsets
}
/** The row at a distance from the top. */
export function rowAtOffset(offsets: Float64Array, y: number): number {
  const count = offsets.length - 1
  if (count < 1 || y <= 0) return 0
  let [low, high] = [0, count - 1]
  while (low < high) {
    // Rounding up is needed: with low 3 and high 4, rounding down could give 3 forever.
    const middle = (low + high + 1) >> 1
    if (offsets[middle]! <= y) low = middle
    else high = middle - 1
  }
  return low
}

/** The row that shows a line; −1 when none does. */
export function findLineRow(
  rows: readonly DiffVirtualRow[],
  fileKey: string,
  side: DiffSide,
  line: number,
): number {
  const number = side === 'old' ? 'oldNumber' : 'newNumber'
  return rows.findIndex(row => {
    if (row.fileKey !== fileKey) return false
    if (row.kind === 'unified') return row.line[number] === line
    return row.kind === 'split' && (side === 'old' ? row.left : row.right)?.line[number] === line
  })
}

export interface DiffHunkStart {
  fileKey: string
  rowIndex: number
}
/** Where the changes begin, for going from one to the next. A file that isn't loaded is one at its header. */
export function diffHunkStarts(rows: readonly DiffVirtualRow[]): DiffHunkStart[] {
  const starts: DiffHunkStart[] = []
  // Comment rows are left out of a run without ending it, so distances count lines of code only.
  let run: number[] = []
  let header = 0
  const isChanged = (row: DiffVirtualRow) => {
    if (row.kind === 'unified') return row.line.kind !== 'context'
    return row.kind === 'split' && [row.left, row.right].some(side => side && side.line.kind !== 'context')
  }
  const endRun = () => {
    const changed = run.flatMap((rowIndex, i) => (isChanged(rows[rowIndex]!) ? [i] : []))
    let covered = -1
    for (const i of changed) {
      const first = Math.max(0, i - CONTEXT_LINES)
      // A change at position 5 covers up to 8. One at 12 has context from 9 and joins it; one at
      // 13 has context from 10 and starts anew. The check for −1 lets a first change count whose
      // context begins at 0.
      if (covered < 0 || first > covered + 1) {
        const rowIndex = run[first]!
        starts.push({ fileKey: rows[rowIndex]!.fileKey, rowIndex })
      }
      covered = i + CONTEXT_LINES
    }
    run = []
  }
  rows.forEach((row, i) => {
    if (row.kind === 'unified' || row.kind === 'split') run.push(i)
    else if (row.kind !== 'commentThread') {
      endRun()
      if (row.kind === 'fileHeader') header = i
      if (row.kind === 'placeholder') starts.push({ fileKey: row.fileKey, rowIndex: header })
    }
  })
  endRun()
  return starts
}
