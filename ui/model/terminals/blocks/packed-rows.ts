/** Rows of a terminal in a few large arrays, which reach the page faster than an object for each row. */
export interface PackedRows {
  /** The texts of all rows, joined, and the end offset of each. */
  text: string
  ends: Uint32Array
  /** Four numbers for each run: start and end in its row, and xterm's two words with colours and flags. */
  runs: Int32Array
  /** For each row, the number of runs up to its end. */
  runEnds: Uint32Array
  /** 1 for a row that continues a wrapped line. */
  wrapped: Uint8Array
}
export interface StyledRun {
  start: number
  end: number
  fg: number
  bg: number
}
export interface BlockRow {
  text: string
  runs: readonly StyledRun[]
  wrapped: boolean
}

export function joinPages(pages: readonly PackedRows[]): PackedRows {
  if (pages.length === 1) return pages[0]!
  const sum = (lengthOf: (page: PackedRows) => number) =>
    pages.reduce((total, page) => total + lengthOf(page), 0)
  const count = sum(({ ends }) => ends.length)
  const joined: PackedRows = {
    text: pages.map(({ text }) => text).join(''),
    ends: new Uint32Array(count),
    runs: new Int32Array(sum(({ runs }) => runs.length)),
    runEnds: new Uint32Array(count),
    wrapped: new Uint8Array(count),
  }
  let [row, letters, runs] = [0, 0, 0]
  for (const page of pages) {
    joined.runs.set(page.runs, runs * 4)
    joined.wrapped.set(page.wrapped, row)
    for (let index = 0; index < page.ends.length; index++, row++) {
      joined.ends[row] = letters + page.ends[index]!
      joined.runEnds[row] = runs + page.runEnds[index]!
    }
    letters += page.text.length
    runs += page.runs.length / 4
  }
  return joined
}

/** The rows of a command's output. Row objects are created on demand. */
export class BlockRows {
  private readonly starts: number[] = []
  readonly length: number

  /**
   * `first` and `count` select this command's rows from a page that it shares with others. `plus` must not be used then. `isCut` tells
   * that the output had more rows before these.
   */
  constructor(
    private readonly pages: readonly PackedRows[],
    private readonly first = 0,
    count?: number,
    readonly isCut = false,
  ) {
    let length = 0
    for (const { ends } of pages) {
      this.starts.push(length)
      length += ends.length
    }
    this.length = count ?? length
  }

  /** Returns these rows followed by those of `page`. */
  plus(page: PackedRows): BlockRows {
    return page.ends.length ? new BlockRows([...this.pages, page], 0, undefined, this.isCut) : this
  }
  /** Drops the first pages, so that at most `most` rows are left. */
  last(most: number): BlockRows {
    const from = this.starts.findIndex(start => this.length - start <= most)
    return from <= 0 ? this : new BlockRows(this.pages.slice(from), 0, undefined, true)
  }
  /** Returns these rows as those of an output whose beginning is lost. */
  asEnd(): BlockRows {
    return new BlockRows(this.pages, this.first, this.length, true)
  }

  private find(index: number): [page: PackedRows, row: number] | null {
    if (index < 0 || index >= this.length) return null
    let low = 0
    let high = this.starts.length - 1
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.starts[middle]! <= index) low = middle
      else high = middle - 1
    }
    return [this.pages[low]!, this.first + index - this.starts[low]!]
  }
  textAt(index: number): string {
    const found = this.find(index)
    if (!found) return ''
    const [{ text, ends }, row] = found
    return text.slice(row ? ends[row - 1] : 0, ends[row])
  }
  isWrapped(index: number): boolean {
    const found = this.find(index)
    return found !== null && found[0].wrapped[found[1]] === 1
  }
  at(index: number): BlockRow | null {
    const found = this.find(index)
    if (!found) return null
    const [{ runs, runEnds }, row] = found
    const own: StyledRun[] = []
    for (let run = row ? runEnds[row - 1]! : 0; run < runEnds[row]!; run++) {
      const [start, end, fg, bg] = runs.subarray(run * 4, run * 4 + 4) as unknown as [
        number,
        number,
        number,
        number,
      ]
      own.push({ start, end, fg, bg })
    }
    return { text: this.textAt(index), runs: own, wrapped: this.isWrapped(index) }
  }
}

export const NO_ROWS = new BlockRows([])

/** The printed text: the rows of a wrapped line are joined. */
export function blockRowsText(rows: BlockRows): string {
  const parts: string[] = []
  for (let row = 0; row < rows.length; row++) {
    if (row && !rows.isWrapped(row)) parts.push('\n')
    parts.push(rows.textAt(row))
  }
  return parts.join('')
}
