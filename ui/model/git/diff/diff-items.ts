import type { DiffLineTable } from './diff-line-table.ts'

/** The content of a file's rows: single lines in a unified diff, pairs of lines in a split one. */
export interface DiffItems {
  kind: 'unified' | 'split'
  count: number
  isChanged: (item: number) => boolean
  /** Index of the line on the left; −1 if there is none. In a unified diff, left and right are the same line. */
  leftAt: (item: number) => number
  rightAt: (item: number) => number
}

export function listUnifiedItems({ count, isChanged }: DiffLineTable): DiffItems {
  const same = (item: number) => item
  return { kind: 'unified', count, isChanged, leftAt: same, rightAt: same }
}

/** Puts removed lines beside the added lines that replace them. */
export function pairSplitDiffRows(table: DiffLineTable): DiffItems {
  const left = new Int32Array(table.count)
  const right = new Int32Array(table.count)
  let count = 0
  for (let line = 0; line < table.count;) {
    if (!table.isChanged(line)) {
      left[count] = right[count] = line++
      count++
      continue
    }
    const removed = line
    while (line < table.count && table.isRemoved(line)) line++
    const added = line
    while (line < table.count && table.isAdded(line)) line++
    for (let i = 0; i < Math.max(added - removed, line - added); i++) {
      left[count] = removed + i < added ? removed + i : -1
      right[count] = added + i < line ? added + i : -1
      count++
    }
  }
  return {
    kind: 'split',
    count,
    isChanged: item => left[item] !== right[item],
    leftAt: item => left[item]!,
    rightAt: item => right[item]!,
  }
}

/** Names an item's row after its line. Of a pair of lines, the new one counts, because those are selected more often. */
export function nameRow(
  fileKey: string,
  { names, items }: { names: Int32Array; items: DiffItems },
  item: number,
): { name: number; rowId: string } {
  const name = names[items.rightAt(item) < 0 ? items.leftAt(item) : items.rightAt(item)]!
  return { name, rowId: `${fileKey}::${items.kind === 'split' ? 's' : 'l'}${name}` }
}

export const oldNumberOf = (table: DiffLineTable, items: DiffItems, item: number): number => {
  const line = items.leftAt(item)
  return line < 0 ? 0 : table.oldNumberAt(line)
}
export const newNumberOf = (table: DiffLineTable, items: DiffItems, item: number): number => {
  const line = items.rightAt(item)
  return line < 0 ? 0 : table.newNumberAt(line)
}
