import { fstatSync, readSync } from 'node:fs'

export type StoredValue = null | number | bigint | string | Buffer
/** A row as SQLite stores it: without the columns that were added to its table later. */
export interface StoredRow {
  rowid: number
  values: StoredValue[]
}

/** The first byte of a page tells what its cells hold: rows, or only the way to further pages. */
const KINDS = {
  2: { isInner: true, hasRows: true, isTable: false },
  5: { isInner: true, hasRows: false, isTable: true },
  10: { isInner: false, hasRows: true, isTable: false },
  13: { isInner: false, hasRows: true, isTable: true },
} as const

class Damage extends Error {}

/** Reads one value after the other. Throws at the end of the page, where damaged lengths lead. */
class Cursor {
  constructor(
    readonly bytes: Buffer,
    public at: number,
  ) {}
  /** A number of one to nine bytes. Each has seven bits of it, and tells with the eighth if another byte follows. */
  varint(): number {
    let value = 0
    for (let n = 0; n < 8; n++) {
      const byte = this.bytes.readUInt8(this.at++)
      value = value * 128 + (byte & 127)
      if (byte < 128) return value
    }
    return value * 256 + this.bytes.readUInt8(this.at++)
  }
  take(length: number): Buffer {
    this.at += length
    if (this.at > this.bytes.length) throw new Damage()
    return this.bytes.subarray(this.at - length, this.at)
  }
}

const INTEGER_BYTES = [0, 1, 2, 3, 4, 6, 8]
function readValue(type: number, body: Cursor): StoredValue {
  if (type === 0) return null
  if (type === 7) return body.take(8).readDoubleBE()
  if (type === 8 || type === 9) return type - 8
  const size = INTEGER_BYTES[type]
  if (size === 8) return body.take(8).readBigInt64BE()
  if (size) return body.take(size).readIntBE(0, size)
  if (type < 12) throw new Damage()
  const bytes = body.take((type - (type % 2 ? 13 : 12)) / 2)
  return type % 2 ? bytes.toString() : Buffer.from(bytes)
}

function readRecord(payload: Buffer): StoredValue[] {
  const head = new Cursor(payload, 0)
  const end = head.varint()
  const body = new Cursor(payload, end)
  const values: StoredValue[] = []
  while (head.at < end) values.push(readValue(head.varint(), body))
  // Bytes that are no record hardly ever have lengths that add up.
  if (head.at !== end || body.at !== payload.length) throw new Damage()
  return values
}

/**
 * Reads the rows of a damaged SQLite database page by page, as https://sqlite.org/fileformat2.html describes the file. SQLite itself
 * ends at the first damaged page, and so loses all rows behind it.
 */
export class DatabasePages {
  readonly #size: number
  /** Bytes of a page that SQLite uses. */
  readonly #usable: number
  readonly #seen = new Set<number>()

  constructor(readonly file: number) {
    // In a file that is no database, the numbers of this header lead to no rows.
    const header = Buffer.alloc(100)
    readSync(file, header, 0, header.length, 0)
    // Two bytes can't hold 65,536, so SQLite writes 1 for pages of that size.
    this.#size = header.readUInt16BE(16) === 1 ? 65_536 : header.readUInt16BE(16)
    this.#usable = this.#size - header.readUInt8(20)
  }

  #read(start: number, length: number): Buffer {
    const bytes = Buffer.alloc(length)
    if (readSync(this.file, bytes, 0, length, start) < length) throw new Damage()
    return bytes
  }
  #page(number: number): Buffer {
    return this.#read((number - 1) * this.#size, this.#size)
  }

  /** Joins what a page has of a row with the pages on which a long row goes on. */
  #payload(cell: Cursor, length: number, isTable: boolean): Buffer {
    const usable = this.#usable
    const most = isTable ? usable - 35 : Math.floor(((usable - 12) * 64) / 255) - 23
    if (length <= most) return cell.take(length)
    // A damaged length could lead through pages without end.
    if (length > fstatSync(this.file).size) throw new Damage()
    const least = Math.floor(((usable - 12) * 32) / 255) - 23
    const fitting = least + ((length - least) % (usable - 4))
    const parts = [cell.take(fitting <= most ? fitting : least)]
    let missing = length - parts[0]!.length
    for (let next = cell.take(4).readUInt32BE(); missing > 0;) {
      const page = this.#page(next)
      const part = page.subarray(4, Math.min(4 + missing, usable))
      parts.push(part)
      missing -= part.length
      next = page.readUInt32BE()
    }
    return Buffer.concat(parts)
  }

  /** Lists all readable rows below a page, in their order. Steps over each damaged page and row. */
  *rows(number: number, isTable?: boolean): Generator<StoredRow> {
    let page: Buffer
    try {
      page = this.#page(number)
    } catch {
      return
    }
    const start = number === 1 ? 100 : 0
    const kind = KINDS[page[start] as keyof typeof KINDS]
    // A damaged page may lead back to one that was read already.
    if (!kind || this.#seen.has(number) || (isTable ?? kind.isTable) !== kind.isTable) return
    this.#seen.add(number)
    const cells = start + (kind.isInner ? 12 : 8)
    const count = Math.min(page.readUInt16BE(start + 3), (this.#size - cells) / 2)
    for (let n = 0; n < count; n++) {
      const cell = new Cursor(page, page.readUInt16BE(cells + 2 * n))
      try {
        if (kind.isInner) yield* this.rows(cell.take(4).readUInt32BE(), kind.isTable)
        if (!kind.hasRows) continue
        const length = cell.varint()
        const rowid = kind.isTable ? cell.varint() : 0
        yield { rowid, values: readRecord(this.#payload(cell, length, kind.isTable)) }
      } catch (error) {
        if (!(error instanceof Damage || error instanceof RangeError)) throw error
      }
    }
    if (kind.isInner) yield* this.rows(page.readUInt32BE(start + 8), kind.isTable)
  }
}
