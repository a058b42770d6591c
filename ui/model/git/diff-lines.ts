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

/** For each line whether it lies within so many lines of a changed one. */
export function collapseUnchangedLines(lines: readonly Changeable[], distance: number): boolean[] {
  const near = lines.map(() => false)
  let last = -Infinity
  for (let i = 0; i < lines.length; i++) {
    if (lines[i]!.kind !== 'context') last = i
    near[i] = i - last <= distance
  }
  last = Infinity
  for (let i = lines.length - 1; i >= 0; i--) {
    if (lines[i]!.kind !== 'context') last = i
    near[i] ||= last - i <= distance
  }
  return near
}

const wholeNumber = (value: number, least: number) =>
  Number.isFinite(value) ? Math.max(least, Math.floor(value)) : least

/** Puts long unchanged stretches behind rows that can show them. */
export function buildFoldedDiffRows<T extends Changeable>(
  lines: readonly T[],
  { contextLines, minCollapsedLines, expandedFoldIds }: FoldOptions,
): DiffRow<T>[] {
  const rows: DiffRow<T>[] = []
  const addLines = (from: number, to: number) => {
    for (let i = from; i < to; i++)
      rows.push({ type: 'line', key: `line:${i}`, lineIndex: i, line: lines[i]! })
  }
  const isChanged = lines.some(({ kind }) => kind !== 'context')
  const kept = isChanged ? collapseUnchangedLines(lines, wholeNumber(contextLines, 0)) : []
  const least = wholeNumber(minCollapsedLines, 1)
  for (let i = 0; i < lines.length;) {
    let end = i
    while (isChanged && end < lines.length && !kept[end]) end++
    if (end - i < least) {
      addLines(i, Math.max(end, i + 1))
      i = Math.max(end, i + 1)
      continue
    }
    const id = `context-${i}-${end - 1}`
    const expanded = expandedFoldIds.has(id)
    rows.push({
      type: 'fold',
      key: `fold:${id}`,
      id,
      startIndex: i,
      endIndex: end - 1,
      lineCount: end - i,
      expanded,
    })
    if (expanded) addLines(i, end)
    i = end
  }
  return rows
}

export const TAB_COLUMNS = 4

/** Letters of East Asia and pictures take the room of two. */
const WIDE =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\u{1f300}-\u{3fffd}]/u
const UNEVEN = /[\t\u1100-\uffff]/

/** How wide a text is in signs, with a tab every four. */
export function expandedTextColumns(text: string): number {
  if (!UNEVEN.test(text)) return text.length
  let columns = 0
  for (const sign of text) {
    if (sign === '\t') columns += TAB_COLUMNS - (columns % TAB_COLUMNS)
    else columns += sign > '\u10ff' && WIDE.test(sign) ? 2 : 1
  }
  return columns
}

/** Room for the largest line number, in digits. */
export const diffLineNumberWidth = (largest: number): number => Math.max(4, String(largest).length)

/** Comments are set in smaller and narrower letters than code. */
export const COMMENT_COLUMNS_PER_CODE_COLUMN = 1.7
