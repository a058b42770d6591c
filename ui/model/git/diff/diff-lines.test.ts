/*
 * Checks where folds begin and end, and how wide lines and line numbers are. A changed line counts
 * twice in the indexes, as removed and as added, so 29 lines with one change end at index 29.
 */
import { diffTextLines } from '@shared/line-diff.ts'
import { expect, test } from 'vitest'
import { buildFoldedDiffRows, diffLineNumberWidth, expandedTextColumns } from './diff-lines.ts'

const lines = (count: number, changed: number[]) => {
  const text = (mark: string) =>
    Array.from({ length: count }, (_, i) => `${i}${changed.includes(i) ? mark : ''}\n`).join('')
  return diffTextLines(text('a'), text('b'))
}
const fold = (count: number, changed: number[], contextLines: number, expanded: string[] = []) =>
  buildFoldedDiffRows(lines(count, changed), {
    contextLines,
    minCollapsedLines: 4,
    expandedFoldIds: new Set(expanded),
  }).map(row => (row.type === 'fold' ? row.id : row.lineIndex))

test('folds unchanged lines that are far from a change, and shows them when expanded', () => {
  expect(fold(29, [9], 2)).toEqual(['context-0-6', 7, 8, 9, 10, 11, 12, 'context-13-29'])
  expect(fold(12, [], 2)).toHaveLength(12)
  expect(fold(9, [0, 8], 2)).toHaveLength(11)
  expect(fold(10, [0, 9], 2)).toEqual([0, 1, 2, 3, 'context-4-7', 8, 9, 10, 11])
  expect(fold(12, [0], 3, ['context-5-12'])).toEqual([
    0,
    1,
    2,
    3,
    4,
    'context-5-12',
    5,
    6,
    7,
    8,
    9,
    10,
    11,
    12,
  ])
})

test('measures lines in columns', () => {
  // The leading tab takes 4 columns, the one after a letter only 3.
  expect([expandedTextColumns('\tab'), expandedTextColumns('a\t'), expandedTextColumns('é…漢😀')]).toEqual([
    6, 4, 6,
  ])
  expect([diffLineNumberWidth(7), diffLineNumberWidth(123_456)]).toEqual([4, 6])
})
