import type { DiffHunk, DiffSection } from './diff-section.ts'
import { CONTEXT_LINES, type DiffSide, type DiffVirtualRow, type FoldRow } from '../diff-types.ts'

export interface DiffHunkStart {
  fileKey: string
  rowIndex: number
}

/** The rows of all files, one below the other. */
export class DiffRowList {
  readonly length: number
  /** Where each row begins, and at last the height of all. */
  readonly offsets: Float64Array
  readonly fileHeaderIndex: ReadonlyMap<string, number>
  private readonly starts: number[] = []

  constructor(private readonly sections: readonly DiffSection[]) {
    const headers = new Map<string, number>()
    let count = 0
    for (const section of sections) {
      this.starts.push(count)
      if (section.otherAt(0)?.kind === 'fileHeader') headers.set(section.fileKey, count)
      count += section.count
    }
    this.length = count
    this.fileHeaderIndex = headers
    this.offsets = new Float64Array(count + 1)
    sections.forEach((section, i) => section.writeOffsets(this.offsets, this.starts[i]!))
  }
  get height(): number {
    return this.offsets[this.length]!
  }

  /** The last of ascending numbers that isn't above the given one. */
  private static findLast(numbers: ArrayLike<number>, count: number, wanted: number): number {
    let [low, high] = [0, count - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (numbers[middle]! <= wanted) low = middle
      else high = middle - 1
    }
    return low
  }
  /** The row at a distance from the top. */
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
  /** The row with this id, looked for around the place where it was. */
  findNear(rowId: string, index: number, distance: number): number {
    for (let away = 0; away <= distance; away++)
      for (const near of away ? [index - away, index + away] : [index])
        if (this.rowAt(near)?.rowId === rowId) return near
    return -1
  }
  private textAt(index: number): string | null {
    const row = this.rowAt(index)
    if (row?.kind === 'unified') return row.line.text
    return row?.kind === 'split' ? (row.right ?? row.left)!.line.text : null
  }
  /**
   * Where a row of an earlier list is now; −1 when it isn't found. What it showed counts: lines may have come or gone above it
   * in its file.
   */
  findSame(before: DiffRowList, index: number, distance: number): number {
    const { fileKey, rowId } = before.rowAt(index)!
    const kept = this.findNear(rowId, index, distance)
    const texts = [0, 1, 2].map(i => before.textAt(index + i))
    if (texts[0] === null) return kept
    const isSame = (at: number) =>
      this.rowAt(at)?.fileKey === fileKey && texts.every((text, i) => text === this.textAt(at + i))
    const from = kept < 0 ? index : kept
    for (let away = 0; away <= distance; away++)
      for (const near of [from - away, from + away]) if (isSame(near)) return near
    return -1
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
  /** The row that shows a line; −1 when none does. */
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
  /** The file is there, and neither shows nor hides the line. */
  lacksLine(fileKey: string, side: DiffSide, line: number): boolean {
    const hasBody = !!this.sectionOf(fileKey)?.[0].body
    return hasBody && this.findLine(fileKey, side, line) < 0 && !this.findFold(fileKey, side, line)
  }
  /** The closed fold in which a line is hidden. */
  findFold(fileKey: string, side: DiffSide, line: number): FoldRow | null {
    const isAround = (row: DiffVirtualRow): row is FoldRow => {
      if (row.kind !== 'fold' || row.expanded) return false
      const range = side === 'old' ? row.hiddenOldRange : row.hiddenNewRange
      return range !== null && line >= range.start && line <= range.end
    }
    return this.sectionOf(fileKey)?.[0].others.find(isAround) ?? null
  }

  /** The change around a row, with its place among all rows. */
  findHunk(index: number): (DiffHunk & { fileKey: string }) | null {
    if (index < 0 || index >= this.length) return null
    const at = DiffRowList.findLast(this.starts, this.starts.length, index)
    const start = this.starts[at]!
    const { fileKey } = this.sections[at]!
    const hunk = this.sections[at]!.findHunk(index - start)
    return hunk && { ...hunk, fileKey, firstRow: start + hunk.firstRow, lastRow: start + hunk.lastRow }
  }

  /** Where the changes begin, for going from one to the next. A file that isn't loaded is one at its header. */
  findHunkStarts(): DiffHunkStart[] {
    const starts: DiffHunkStart[] = []
    this.sections.forEach((section, s) => {
      const { fileKey } = section
      const add = (index: number) => starts.push({ fileKey, rowIndex: this.starts[s]! + index })
      if (section.otherAt(1)?.kind === 'placeholder') add(0)
      // Only lines that follow each other without a fold belong together; threads between them don't part them.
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
