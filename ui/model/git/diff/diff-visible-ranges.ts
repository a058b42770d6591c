/*
 * Builds two predicates that cut a diff down to the changes in chosen line ranges. One pass
 * collects windows in ascending order, each a change in range plus up to `CONTEXT_LINES` unchanged
 * items on either side. Both predicates then answer from these windows.
 */
import { type DiffItems, newNumberOf, oldNumberOf } from './diff-items.ts'
import type { DiffLineTable } from './diff-line-table.ts'
import { CONTEXT_LINES, type DiffVisibleRange, type LineRange } from '../diff-types.ts'

export interface RangeFilter {
  keepsItem: (item: number) => boolean
  keepsFold: (start: number, end: number) => boolean
}
/**
 * The end is exclusive: start 5 with count 3 covers 5, 6 and 7.
 */
const isWithin = (range: LineRange | undefined, line: number) =>
  !!range && line > 0 && line >= range.start && line < range.start + range.count

/** Reduces a diff to the changes in the given ranges, with the context around them and the folds between them. */
export function filterRanges(
  table: DiffLineTable,
  items: DiffItems,
  ranges: readonly DiffVisibleRange[],
): RangeFilter {
  const isInRange = (item: number) =>
    ranges.some(
      ({ oldRange, newRange }) =>
        isWithin(oldRange, oldNumberOf(table, items, item)) ||
        isWithin(newRange, newNumberOf(table, items, item)),
    )
  const isContext = (item: number) => item >= 0 && item < items.count && !items.isChanged(item)
  const windows: { first: number; last: number }[] = []
  for (let item = 0; item < items.count; item++) {
    if (!items.isChanged(item) || !isInRange(item)) continue
    let [first, last] = [item, item]
    // Context stops at a changed item, even one out of range.
    while (item - first < CONTEXT_LINES && isContext(first - 1)) first--
    while (last - item < CONTEXT_LINES && isContext(last + 1)) last++
    const previous = windows.at(-1)
    // Adjacent windows merge too: one ending at item 9 absorbs one beginning at 10.
    if (previous && first <= previous.last + 1) previous.last = Math.max(previous.last, last)
    else windows.push({ first, last })
  }
  // Without windows these bounds let no item through.
  const start = windows[0]?.first ?? Infinity
  const end = windows.at(-1)?.last ?? -1
  return {
    keepsItem: item => item >= start && item <= end && (!items.isChanged(item) || isInRange(item)),
    // A fold must lie wholly between two consecutive windows, so folds before the first or after
    // the last are dropped.
    keepsFold: (from, to) =>
      windows.some(({ last }, i) => {
        const next = windows[i + 1]
        return next !== undefined && from > last && to < next.first
      }),
  }
}
