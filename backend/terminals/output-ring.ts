import { closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs'
import { noteModes, type TerminalModes, writeModes } from './kept-modes.ts'

const LIMIT = 2 * 1024 * 1024
const ESCAPE = 0x1b

/**
 * The end of a terminal's raw output. Offsets count every byte since the stream began, so a view can join what it
 * holds with what comes next.
 */
export class OutputRing {
  private chunks: Buffer[] = []
  private size = 0
  /** Of what was dropped: each mode's last state. */
  private readonly modes: TerminalModes = new Map()
  /** Where all of it lies when nothing more comes: then it is held only while somebody looks at it. */
  private file: string | null = null
  private lastRead: WeakRef<Buffer> | undefined
  endOffset = 0

  constructor(seed?: Buffer, endOffset = seed?.length ?? 0) {
    if (seed?.length) {
      this.chunks = [seed]
      this.size = seed.length
    }
    this.endOffset = endOffset
  }

  /** What was stored before, `size` bytes of it. */
  static stored(file: string, size: number): OutputRing {
    const ring = new OutputRing()
    ring.endOffset = ring.size = size
    if (size) ring.file = file
    return ring
  }
  get storedIn(): string | null {
    return this.file
  }
  /** A file holds the seed as it was at this offset, and spares the memory if that is still all. */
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
        bytes = Buffer.alloc(0) // Somebody has removed it.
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
   * What a new view replays, or what `cut` leaves of it. Questions that programs once asked the terminal are blanked out, else the view
   * would answer them again, into the shell. Offsets stay true: nothing changes its length. It may be what is held here: to be read only.
   */
  seed(cut = (output: Buffer) => output): Buffer {
    const { held } = this
    const isCutOff = this.endOffset > this.size && !this.file
    const seed = held.length === 1 && !isCutOff ? held[0]! : Buffer.concat(held)
    if (isCutOff) {
      // Begin on a new line, and put the modes of what is gone where the cut line was.
      const line = Math.max(0, seed.subarray(0, 4096).indexOf(10))
      const modes = writeModes(this.modes)
      seed.fill(0, 0, line)
      if (modes.length <= line) seed.write(modes, 0, 'latin1')
    }
    return blankQuestions(cut(seed))
  }
  /** The bytes from an offset on, at most so many; null when they are gone. */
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

// Device attributes, status and cursor reports, mode and colour questions, terminal names.
const QUESTION =
  /^\x1b(?:\[(?:[>=?]?[\d;]*c|\??[56]n|\?[\d;]*\$p|>[\d;]*q|1[48]t)|\][\d;]*\?(?:\x07|\x1b\\)|P[+$]q[^\x1b]*\x1b\\)/
/** What follows the numbers in one of them. */
const LETTERS = new Set(Buffer.from('cnpqt\x07\x1b'))

/** A copy, if there is anything to be blanked. Most sequences only set colours, and are known by their letter. */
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
