import type { DiffHunk, DiffSection } from './diff-section.ts'
import { CONTEXT_LINES, type DiffSide, type DiffVirtualRow, type FoldRow } from '../diff-types.ts'

export interface DiffHunkStart {
  fileKey: string
  rowIndex: number
}

/** Whether the section is a file, and not a separator between files. */
const isFile = (section: DiffSection) => section.otherAt(0)?.kind === 'fileHeader'

export class DiffRowList {
  readonly length: number
  /** Top of each row in pixels, and one more entry for the total height. */
  readonly offsets: Float64Array
  /** Index of each file's header. */
  readonly fileHeaderIndex: Pick<ReadonlyMap<string, number>, 'get' | 'has'>
  private readonly starts: Int32Array
  /** Position of each file among the sections. */
  private readonly order: ReadonlyMap<string, number>

  /** `before` is the list that this one replaces. Mostly, only one file was loaded since, and the order stays. */
  constructor(
    private readonly sections: readonly DiffSection[],
    before?: DiffRowList,
  ) {
    this.starts = new Int32Array(sections.length)
    let count = 0
    for (let i = 0; i < sections.length; i++) {
      this.starts[i] = count
      count += sections[i]!.count
    }
    this.length = count
    const order = before?.hasOrderOf(sections) ? before.order : DiffRowList.findOrder(sections)
    this.order = order
    this.fileHeaderIndex = {
      get: key => (order.has(key) ? this.starts[order.get(key)!] : undefined),
      has: key => order.has(key),
    }
    this.offsets = new Float64Array(count + 1)
    sections.forEach((section, i) => section.writeOffsets(this.offsets, this.starts[i]!))
  }
  private static findOrder(sections: readonly DiffSection[]): ReadonlyMap<string, number> {
    const order = new Map<string, number>()
    sections.forEach((section, i) => isFile(section) && order.set(section.fileKey, i))
    return order
  }
  private hasOrderOf(sections: readonly DiffSection[]): boolean {
    const isSame = (one: DiffSection, other: DiffSection) =>
      one === other || (one.fileKey === other.fileKey && isFile(one) === isFile(other))
    return (
      sections.length === this.sections.length &&
      sections.every((section, i) => isSame(section, this.sections[i]!))
    )
  }
  get height(): number {
    return this.offsets[this.length]!
  }

  /** Index of the last number that is at most `wanted`. The numbers must ascend. */
  private static findLast(numbers: ArrayLike<number>, count: number, wanted: number): number {
    let [low, high] = [0, count - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (numbers[middle]! <= wanted) low = middle
      else high = middle - 1
    }
    return low
  }
  indexAtOffset(y: number): number {
    return y <= 0 ? 0 : DiffRowList.findLast(this.offsets, Math.max(1, this.length), y)
  }
  rowAt(index: number): DiffVirtualRow | null {
    if (index < 0 || index >= this.length) return null
    const section = DiffRowList.findLast(this.starts, this.starts.length, index)
    return this.sections[section]!.rowAt(index - this.starts[section]!)
  }
  slice(from: number, to: number): DiffVirtualRow[] {
    const rows: DiffVirtualRow[] = []
    for (let i = Math.max(0, from); i < Math.min(to, this.length); i++) rows.push(this.rowAt(i)!)
    return rows
  }
  /** Index of a row of this list or an earlier one; −1 if it no longer exists. */
  findRow(row: DiffVirtualRow): number {
    if (row.kind === 'separator') return this.findOther(({ rowId }) => rowId === row.rowId)
    const [section, start] = this.sectionOf(row.fileKey) ?? []
    const index = section?.findRow(row) ?? -1
    return index < 0 ? -1 : start! + index
  }
  findOther(isWanted: (row: DiffVirtualRow) => boolean): number {
    for (const [s, section] of this.sections.entries()) {
      if (!section.others.some(isWanted)) continue
      for (let i = 0; i < section.count; i++) {
        const row = section.otherAt(i)
        if (row && isWanted(row)) return this.starts[s]! + i
      }
    }
    return -1
  }

  private sectionOf(fileKey: string): [DiffSection, number] | null {
    const start = this.fileHeaderIndex.get(fileKey)
    if (start === undefined) return null
    return [this.sections[DiffRowList.findLast(this.starts, this.starts.length, start)]!, start]
  }
  /** Index of the row that shows a line; −1 when none does. */
  findLine(fileKey: string, side: DiffSide, line: number): number {
    const [section, start] = this.sectionOf(fileKey) ?? []
    if (!section?.body) return -1
    const { table, items } = section.body
    for (let i = 0; i < section.count; i++) {
      const item = section.itemAt(i)
      if (item < 0) continue
      const at = side === 'old' ? items.leftAt(item) : items.rightAt(item)
      if (at >= 0 && (side === 'old' ? table.oldNumberAt(at) : table.newNumberAt(at)) === line)
        return start! + i
    }
    return -1
  }
  /** Whether the file is loaded and has no such line, neither visible nor folded. */
  lacksLine(fileKey: string, side: DiffSide, line: number): boolean {
    const hasBody = !!this.sectionOf(fileKey)?.[0].body
    return hasBody && this.findLine(fileKey, side, line) < 0 && !this.findFold(fileKey, side, line)
  }
  findFold(fileKey: string, side: DiffSide, line: number): FoldRow | null {
    const isAround = (row: DiffVirtualRow): row is FoldRow => {
      if (row.kind !== 'fold' || row.expanded) return false
      const range = side === 'old' ? row.hiddenOldRange : row.hiddenNewRange
      return range !== null && line >= range.start && line <= range.end
    }
    return this.sectionOf(fileKey)?.[0].others.find(isAround) ?? null
  }

  /** The change at or near a row, with its rows' indexes in this list. */
  findHunk(index: number): (DiffHunk & { fileKey: string }) | null {
    if (index < 0 || index >= this.length) return null
    const at = DiffRowList.findLast(this.starts, this.starts.length, index)
    const start = this.starts[at]!
    const { fileKey } = this.sections[at]!
    const hunk = this.sections[at]!.findHunk(index - start)
    return hunk && { ...hunk, fileKey, firstRow: start + hunk.firstRow, lastRow: start + hunk.lastRow }
  }

  /**
   * The first row of each change, for jumping to the next and the previous one. A file that isn't loaded counts as one change.
   */
  findHunkStarts(): DiffHunkStart[] {
    const starts: DiffHunkStart[] = []
    this.sections.forEach((section, s) => {
      const { fileKey } = section
      const add = (index: number) => starts.push({ fileKey, rowIndex: this.starts[s]! + index })
      if (section.otherAt(1)?.kind === 'placeholder') add(0)
      // A fold ends a run of lines; a comment thread between two lines doesn't.
      let run: number[] = []
      let covered = -1
      for (let i = 0; i < section.count; i++) {
        if (section.itemAt(i) < 0) {
          if (section.otherAt(i)!.kind !== 'commentThread') [run, covered] = [[], -1]
          continue
        }
        const at = run.push(i) - 1
        if (!section.isChangedAt(i)) continue
        const first = Math.max(0, at - CONTEXT_LINES)
        if (covered < 0 || first > covered + 1) add(run[first]!)
        covered = at + CONTEXT_LINES
      }
    })
    return starts
  }
}
