/*
 * Works out how high separators and comment threads are, and how many lines a text takes once it
 * wraps. A measured height wins as long as its signature still matches the row's content.
 * Otherwise the height is estimated from text lengths and the number of columns that fit, so that
 * rows can be placed before the browser has laid them out.
 */
import { COMMENT_COLUMNS_PER_CODE_COLUMN, isEvenText, signColumns } from './diff-lines.ts'
import { type CommentThreadRow, FOLD_HEIGHT, SEPARATOR_HEIGHT, type SeparatorRow } from '../diff-types.ts'

/** Columns assumed until the width is measured. */
const USUAL_COLUMNS = 80
/**
 * Caps only the estimate of a thread without a composer; a measured height may be greater.
 */
const MAX_ESTIMATED_THREAD = 640

/** Number of lines that a text takes when it wraps at any character. */
export function countVisualLines(text: string, width: number, columns: number): number {
  // Zero columns means that nothing was measured yet, so the text counts as one line.
  if (!columns || width <= columns) return 1
  if (isEvenText(text)) return Math.ceil(width / columns)
  let [lines, column] = [1, 0]
  for (const sign of text) {
    const taken = signColumns(sign, column)
    // At column 0 even a sign wider than the whole line stays, or an empty line would be counted
    // before it.
    if (column && column + taken > columns) {
      lines++
      // Measured again because a tab's width depends on the column where it starts.
      column = signColumns(sign, 0)
    } else column += taken
  }
  return lines
}

export interface MeasuredHeight {
  height: number
  /** Describes the content that was measured. The height is stale when the signature differs. */
  signature: string
}
export type MeasuredHeights = ReadonlyMap<string, MeasuredHeight>
const measured = (heights: MeasuredHeights, rowId: string, signature: string) => {
  const known = heights.get(rowId)
  return known?.signature === signature ? known.height : null
}

/**
 * Leaves out `leadingSpace`, which `sizeSeparator` adds on top of the measured height, so a change
 * of that space doesn't make the measurement stale.
 */
export const separatorSignature = (row: Pick<SeparatorRow, 'label' | 'description'>): string =>
  `${row.label ?? ''}\n${row.description ?? ''}`

export function sizeSeparator(row: SeparatorRow, heights: MeasuredHeights, columns: number): number {
  const { label, description, leadingSpace } = row
  if (!label && !description) return SEPARATOR_HEIGHT + leadingSpace
  const known = measured(heights, row.rowId, separatorSignature(row))
  if (known !== null) return leadingSpace + known
  const width = Math.max(20, columns || USUAL_COLUMNS)
  const lines = (text: string, room: number) =>
    Math.max(text.split('\n').length, Math.ceil(text.length / room))
  const labelLines = label ? lines(label, Math.max(20, width - 20)) : 1
  // A description of 100 characters at 80 columns takes two lines, so it adds 19 + 20 * 2 = 59
  // pixels.
  const body = description ? 19 + 20 * lines(description, width) : 0
  return leadingSpace + SEPARATOR_HEIGHT + Math.max(0, 16 * labelLines + 8 - 32) + body
}

export const threadSignature = (row: CommentThreadRow): string =>
  [row.threadIds.join(), row.commentCount, row.draftCount, row.hasComposer ? 'c' : '-'].join('|')

export interface ThreadSizing {
  enabled: boolean
  overrides: ReadonlyMap<string, boolean>
  heights: MeasuredHeights
  columns: number
}
export function sizeThread(
  row: CommentThreadRow,
  { enabled, overrides, heights, columns }: ThreadSizing,
): Pick<CommentThreadRow, 'expanded' | 'size'> {
  const isOpenByItself = row.draftCount > 0 || row.threadIds.length > row.resolvedThreadCount
  // Disabled threads stay closed even with a composer. Otherwise a composer keeps the row open,
  // then the override decides, and an override of `false` counts too. Without one, a draft or an
  // unresolved thread opens it.
  const expanded = enabled && (row.hasComposer || (overrides.get(row.rowId) ?? isOpenByItself))
  if (!expanded) return { expanded, size: FOLD_HEIGHT }
  const known = measured(heights, row.rowId, threadSignature(row))
  if (known !== null) return { expanded, size: known }
  const width = Math.max(20, Math.round((columns || USUAL_COLUMNS) * COMMENT_COLUMNS_PER_CODE_COLUMN))
  const bodyLines = Math.max(row.bodyBreaks + 1, Math.ceil(row.bodyChars / width))
  const messages = Math.max(1, row.commentCount + row.draftCount)
  // One thread with a single short comment gives 36 + 72 + 48 + 20 = 176 pixels, and 336 with a
  // composer.
  const size = 36 + 72 * row.threadIds.length + 48 * messages + 20 * bodyLines
  return { expanded, size: row.hasComposer ? size + 160 : Math.min(MAX_ESTIMATED_THREAD, size) }
}
