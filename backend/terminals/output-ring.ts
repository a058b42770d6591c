import { closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs'
import { noteModes, type TerminalModes, writeModes } from './kept-modes.ts'

const LIMIT = 2 * 1024 * 1024
const ESCAPE = 0x1b

/**
 * Keeps the latest output of a terminal, as the program has printed it. Offsets count every byte since the beginning, so that a
 * view can tell which output follows the part that it has.
 */
export class OutputRing {
  private chunks: Buffer[] = []
  private size = 0
  /** The modes that were set by output which is no longer kept. */
  private readonly modes: TerminalModes = new Map()
  /** File with all output of a program that has ended. Its content is in memory only while it is being used. */
  private file: string | null = null
  private lastRead: WeakRef<Buffer> | undefined
  endOffset = 0

  constructor(seed?: Buffer) {
    if (!seed?.length) return
    this.chunks = [seed]
    this.size = this.endOffset = seed.length
  }

  /** Returns a ring whose output is in a file of `size` bytes. */
  static stored(file: string, size: number): OutputRing {
    const ring = new OutputRing()
    ring.endOffset = ring.size = size
    if (size) ring.file = file
    return ring
  }
  get storedIn(): string | null {
    return this.file
  }
  /**
   * Frees the memory, because the output is in a file. Does nothing if more was printed after the file was written at
   * `endOffset`.
   */
  leaveTo(file: string, endOffset: number): void {
    if (!this.size || this.endOffset !== endOffset) return
    this.file = file
    this.lastRead = undefined
    this.chunks = []
  }
  private get held(): readonly Buffer[] {
    if (!this.file) return this.chunks
    let bytes = this.lastRead?.deref()
    if (!bytes) {
      try {
        bytes = readFileSync(this.file)
      } catch {
        bytes = Buffer.alloc(0) // The file was removed.
      }
      this.lastRead = new WeakRef(bytes)
    }
    return [bytes]
  }

  push(bytes: Buffer): void {
    if (this.file) {
      this.chunks = [...this.held]
      this.file = null
    }
    this.chunks.push(bytes)
    this.size += bytes.length
    this.endOffset += bytes.length
    while (this.size - this.chunks[0]!.length >= LIMIT) {
      const dropped = this.chunks.shift()!
      this.size -= dropped.length
      noteModes(this.modes, dropped)
    }
  }

  /**
   * Returns the output that a new view draws first, or the part of it that `cut` returns. Queries to the terminal are blanked
   * out, because the view would answer them again, and the shell would take the answer for typed text. The length stays the same,
   * so that offsets are valid. Don't write to the result: it may be the ring's own memory.
   */
  seed(cut = (output: Buffer) => output): Buffer {
    const { held } = this
    const isCutOff = this.endOffset > this.size && !this.file
    const seed = held.length === 1 && !isCutOff ? held[0]! : Buffer.concat(held)
    if (isCutOff) {
      // Begins with a complete line. The incomplete one before it is replaced by the modes that earlier output has set.
      const line = Math.max(0, seed.subarray(0, 4096).indexOf(10))
      const modes = writeModes(this.modes)
      seed.fill(0, 0, line)
      if (modes.length <= line) seed.write(modes, 0, 'latin1')
    }
    return blankQuestions(cut(seed))
  }
  /** Returns up to `limit` bytes from `offset` on. Null if this output is no longer kept. */
  read(offset: number, limit: number): Buffer | null {
    const chunks = this.held
    let index = chunks.length
    let start = this.endOffset
    while (start > offset && index > 0) start -= chunks[--index]!.length
    if (start > offset) return null
    const pieces: Buffer[] = []
    let missing = limit + offset - start
    for (; missing > 0 && index < chunks.length; index++) {
      pieces.push(chunks[index]!)
      missing -= chunks[index]!.length
    }
    return Buffer.concat(pieces).subarray(offset - start, offset - start + limit)
  }
  tail(bytes: number): Buffer {
    if (this.file && !this.lastRead?.deref()) return readEnd(this.file, bytes)
    const chunks = this.held
    const pieces: Buffer[] = []
    let missing = bytes
    for (let index = chunks.length - 1; missing > 0 && index >= 0; index--) {
      const piece = chunks[index]!.subarray(-missing)
      missing -= piece.length
      pieces.push(piece)
    }
    return Buffer.concat(pieces.reverse())
  }
}

function readEnd(path: string, bytes: number): Buffer {
  try {
    const file = openSync(path, 'r')
    try {
      const { size } = fstatSync(file)
      const end = Buffer.alloc(Math.min(bytes, size))
      readSync(file, end, 0, end.length, size - end.length)
      return end
    } finally {
      closeSync(file)
    }
  } catch {
    return Buffer.alloc(0)
  }
}

// Matches queries to the terminal: about device attributes, status and cursor, modes, colours, and names.
const QUESTION =
  /^\x1b(?:\[(?:[>=?]?[\d;]*c|\??[56]n|\?[\d;]*\$p|>[\d;]*q|1[48]t)|\][\d;]*\?(?:\x07|\x1b\\)|P[+$]q[^\x1b]*\x1b\\)/
/** Bytes that can follow the parameters of such a query. */
const LETTERS = new Set(Buffer.from('cnpqt\x07\x1b'))

/**
 * Replaces queries to the terminal by zeros. Returns a copy if there were any. Most escape sequences only set colours, and can be
 * skipped by their letter.
 */
export function blankQuestions(bytes: Buffer): Buffer {
  let blanked = bytes
  for (let at = bytes.indexOf(ESCAPE), next; at >= 0; at = next) {
    next = bytes.indexOf(ESCAPE, at + 1)
    let letter = at + 2
    while (bytes[letter]! >= 0x20 && bytes[letter]! < 0x40) letter++
    if (!LETTERS.has(bytes[letter]!)) continue
    const found = QUESTION.exec(bytes.toString('latin1', at, next < 0 ? bytes.length : next + 2))
    if (!found) continue
    if (blanked === bytes) blanked = Buffer.from(bytes)
    blanked.fill(0, at, at + found[0].length)
  }
  return blanked
}
