import type { GitHunk } from '@shared/contract/git.ts'
import { type DiffItems, nameRow } from './diff-items.ts'
import { countVisualLines } from './diff-row-sizes.ts'
import type { NamedLines } from './named-lines.ts'
import { type DiffLineView, type DiffVirtualRow, LINE_HEIGHT } from '../diff-types.ts'

export interface SectionBody extends NamedLines {
  items: DiffItems
  /** 1 for each line that is near enough to a change to be commented on. */
  near: Uint8Array
  path: string
}

export interface DiffHunk {
  firstRow: number
  lastRow: number
  read: () => GitHunk
}

/**
 * The rows of one file, or one separator between files. A file may have tens of thousands of rows, so the rows of lines are made
 * on demand.
 */
export class DiffSection {
  readonly count: number
  private readonly made = new Map<number, DiffVirtualRow>()

  constructor(
    readonly fileKey: string,
    /** For each row: an item of the body, or `-1 - i` for row `i` of `others`. */
    private readonly places: Int32Array,
    readonly others: readonly DiffVirtualRow[],
    readonly body: SectionBody | null = null,
    private readonly columns = 0,
    private readonly wrapped: Int32Array | null = null,
  ) {
    this.count = places.length
  }
  static of(fileKey: string, rows: readonly DiffVirtualRow[]): DiffSection {
    return new DiffSection(
      fileKey,
      Int32Array.from(rows, (_, i) => -1 - i),
      rows,
    )
  }

  /** Returns the same rows with the heights that they have when lines wrap at `columns`. */
  fit(columns: number): DiffSection {
    if (columns === this.columns) return this
    const { body, places } = this
    const isWide = body !== null && columns > 0 && body.table.maxColumns > columns
    if (!isWide && !this.wrapped)
      return new DiffSection(this.fileKey, places, this.others, body, columns).keepRows(this.made)
    const heights = isWide ? places.map(place => (place < 0 ? 0 : this.measure(place, columns))) : null
    return new DiffSection(this.fileKey, places, this.others, body, columns, heights)
  }
  private keepRows(made: ReadonlyMap<number, DiffVirtualRow>): this {
    for (const [index, row] of made) this.made.set(index, row)
    return this
  }
  private measure(item: number, columns: number): number {
    const { table, items } = this.body!
    const height = (line: number) => {
      const width = line < 0 ? 0 : table.columnsAt(line)
      return width <= columns ? 1 : countVisualLines(table.textAt(line), width, columns)
    }
    return LINE_HEIGHT * Math.max(height(items.leftAt(item)), height(items.rightAt(item)))
  }
  /** Replaces some of the rows that aren't lines. */
  withOthers(change: (row: DiffVirtualRow) => DiffVirtualRow): DiffSection {
    const others = this.others.map(change)
    if (others.every((row, i) => row === this.others[i])) return this
    return new DiffSection(this.fileKey, this.places, others, this.body, this.columns, this.wrapped)
  }

  /** Index of a row that may be of an earlier version of the file, or of another view mode; −1 if it no longer exists. */
  findRow(row: DiffVirtualRow): number {
    if (row.kind !== 'unified' && row.kind !== 'split') {
      const other = this.others.findIndex(({ rowId }) => rowId === row.rowId)
      return other < 0 ? -1 : this.places.indexOf(-1 - other)
    }
    const line = this.body?.names.indexOf(row.name) ?? -1
    if (line < 0) return -1
    const { leftAt, rightAt } = this.body!.items
    return this.places.findIndex(item => item >= 0 && (leftAt(item) === line || rightAt(item) === line))
  }
  /** The item that a row shows; −1 for a row that isn't a line. */
  itemAt(index: number): number {
    return Math.max(-1, this.places[index]!)
  }
  otherAt(index: number): DiffVirtualRow | null {
    return this.others[-1 - this.places[index]!] ?? null
  }
  sizeAt(index: number): number {
    return this.otherAt(index)?.size ?? this.wrapped?.[index] ?? LINE_HEIGHT
  }
  /** Writes the bottom of each row, beginning at the top of the first. */
  writeOffsets(offsets: Float64Array, start: number): void {
    const { places, others, wrapped, count } = this
    let y = offsets[start]!
    for (let i = 0; i < count; i++) {
      const place = places[i]!
      y += place < 0 ? others[-1 - place]!.size : wrapped ? wrapped[i]! : LINE_HEIGHT
      offsets[start + i + 1] = y
    }
  }
  isChangedAt(index: number): boolean {
    const item = this.itemAt(index)
    return item >= 0 && this.body!.items.isChanged(item)
  }
  /** The change at a row or nearest to it, from its first row to its last. */
  findHunk(index: number): DiffHunk | null {
    if (!this.body || this.itemAt(index) < 0) return null
    const { table, items, near } = this.body
    const isNear = (line: number) => near[line] === 1
    if (!isNear(items.leftAt(this.itemAt(index))) && !isNear(items.rightAt(this.itemAt(index)))) return null
    let away = 0
    // Searches in both directions for the nearest visible change, because the one at this row may be hidden.
    while (!this.isChangedAt(index - away) && !this.isChangedAt(index + away))
      if (++away > this.count) return null
    const row = this.isChangedAt(index - away) ? index - away : index + away
    let first = Math.max(items.leftAt(this.itemAt(row)), items.rightAt(this.itemAt(row)))
    let last = first
    while (first > 0 && table.isChanged(first - 1)) first--
    while (last < table.count - 1 && table.isChanged(last + 1)) last++
    // Comment threads between the lines of a change don't split it.
    const belongs = (at: number) => this.isChangedAt(at) || this.otherAt(at)?.kind === 'commentThread'
    let [firstRow, lastRow] = [row, row]
    while (belongs(firstRow - 1)) firstRow--
    while (belongs(lastRow + 1)) lastRow++
    while (!this.isChangedAt(firstRow)) firstRow++
    while (!this.isChangedAt(lastRow)) lastRow--
    return { firstRow, lastRow, read: () => table.readHunk(first, last) }
  }
  rowAt(index: number): DiffVirtualRow {
    const other = this.otherAt(index)
    if (other) return other
    let row = this.made.get(index)
    if (!row) this.made.set(index, (row = this.makeRow(index)))
    return row
  }
  private makeRow(index: number): DiffVirtualRow {
    const { table, items, near, path } = this.body!
    const item = this.places[index]!
    const { fileKey } = this
    const place = { ...nameRow(fileKey, this.body!, item), fileKey, size: this.sizeAt(index), path }
    const view = (line: number): DiffLineView | null =>
      line < 0
        ? null
        : { line: table.lineAt(line), columns: table.columnsAt(line), commentable: near[line] === 1 }
    const left = view(items.leftAt(item))
    if (items.kind === 'unified') return { kind: 'unified', ...place, ...left! }
    const right = view(items.rightAt(item))
    return { kind: 'split', ...place, left, right }
  }
}
