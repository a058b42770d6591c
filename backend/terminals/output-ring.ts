import { closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs'
import type { TerminalSize } from '@shared/contract/terminals.ts'
import { completeLength, overwritesLines } from '@shared/terminals/shorten-output.ts'
import { blankOut, noteModes, type TerminalModes, writeModes } from './kept-modes.ts'
import { PastOutput } from './past-output.ts'
import { blankQuestions } from './terminal-questions.ts'

const LIMIT = 2 * 1024 * 1024
/** How much output is handed on at once when there is more than `LIMIT`. */
const HANDED_ON = 1024 * 1024

/**
 * Keeps the latest output of a terminal, as the program has printed it, and the lines of earlier output. Offsets count every byte
 * since the beginning, so that a view can tell which output follows the part that it has.
 */
export class OutputRing {
  private chunks: Buffer[] = []
  private size = 0
  /** The modes that were set by output which is no longer kept. */
  private readonly modes: TerminalModes = new Map()
  /** File with all output of a program that has ended. Its content is in memory only while it is being used. */
  private file: string | null = null
  private lastRead: WeakRef<Buffer> | undefined
  private past: PastOutput | null = null
  /** Offset up to which `past` has the output. */
  private settled = 0
  endOffset = 0
  /** Returns the size of the terminal in which the program prints. */
  terminalSize = (): TerminalSize => ({ cols: 80, rows: 24 })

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
    this.past = null
  }
  /** Takes the output back into memory, because its file is to be written anew. */
  takeBack(): void {
    if (!this.file) return
    this.chunks = [...this.held]
    this.size = this.chunks[0]!.length
    this.file = null
  }
  /** Offset from which on every byte is kept. */
  get start(): number {
    return this.endOffset - this.size
  }
  /**
   * Reads all output for its lines if the program has overwritten some. Done before the terminal gets another width, in which each
   * state of such a line would be wrapped, and stay.
   */
  settle(): void {
    const from = Math.max(this.settled, this.start)
    const printed = this.file ? null : this.read(from, Infinity)
    if (!printed || !overwritesLines(printed)) return
    const fresh = printed.subarray(0, completeLength(printed))
    this.past ??= new PastOutput()
    const modes = new Map(this.settled > this.start ? this.past.modes : this.modes)
    noteModes(modes, fresh)
    this.past.push(fresh, this.terminalSize(), modes)
    this.settled = from + fresh.length
  }
  /** Resolves when the lines of the output are known. */
  async whenSettled(): Promise<void> {
    await this.past?.whenRead()
  }
  /** True while earlier output is still being read for its lines. */
  get isBehind(): boolean {
    return this.past?.isReading ?? false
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
    this.takeBack()
    this.chunks.push(bytes)
    this.size += bytes.length
    this.endOffset += bytes.length
    if (this.size >= LIMIT + HANDED_ON) this.handOn()
  }
  private handOn(): void {
    let count = 0
    const { start } = this
    while (this.size - this.chunks[count]!.length >= LIMIT) this.size -= this.chunks[count++]!.length
    if (!count) return
    const dropped = Buffer.concat(this.chunks.splice(0, count))
    const old = dropped.subarray(0, completeLength(dropped))
    if (old.length < dropped.length) {
      this.chunks.unshift(Buffer.from(dropped.subarray(old.length)))
      this.size += dropped.length - old.length
    }
    noteModes(this.modes, old)
    if (this.settled >= this.start) return
    this.past ??= new PastOutput()
    this.past.push(
      old.subarray(Math.max(0, this.settled - start)),
      this.terminalSize(),
      this.modes,
      this.chunks,
    )
    this.settled = this.start
  }

  /**
   * Returns the output that a new view draws first, or the part of it that `cut` returns. Queries to the terminal are blanked
   * out, because the view would answer them again, and the shell would take the answer for typed text. Don't write to the result:
   * it may be the ring's own memory.
   */
  seed(cut = (output: Buffer) => output): Buffer {
    const { held, past } = this
    if (!past) return blankQuestions(cut(held.length === 1 ? held[0]! : Buffer.concat(held)))
    const lines = () => {
      const rest = this.read(this.settled, Infinity)!
      return blankQuestions(cut(Buffer.concat([past.read(this.terminalSize()), rest])))
    }
    if (this.settled > this.start) return lines()
    const latest = Buffer.concat(held)
    // Begins with a complete line. The incomplete one before it is replaced by the modes that earlier output has set. The length
    // stays the same, so that offsets are valid.
    const line = Math.max(0, latest.subarray(0, 4096).indexOf(10))
    blankOut(latest, 0, line, writeModes(this.modes))
    const end = cut(latest)
    // Reading the earlier lines takes time, so it is done only for a part that contains them.
    return end === latest ? lines() : blankQuestions(end)
  }
  /** Returns up to `limit` bytes from `offset` on. Null if this output is no longer kept. Don't write to the result. */
  read(offset: number, limit: number): Buffer | null {
    const pieces = this.readPieces(offset, limit)
    return pieces?.length === 1 ? pieces[0]! : pieces && Buffer.concat(pieces)
  }
  /** Like `read`, but returns the output in pieces, which saves copying it. */
  readPieces(offset: number, limit: number): Buffer[] | null {
    if (offset < this.start) return null
    const chunks = this.held
    let index = chunks.length
    let start = this.endOffset
    while (start > offset && index > 0) start -= chunks[--index]!.length
    if (start > offset) return null
    const pieces: Buffer[] = []
    for (
      let from = offset - start, missing = limit;
      missing > 0 && index < chunks.length;
      index++, from = 0
    ) {
      const piece = chunks[index]!.subarray(from, from + missing)
      pieces.push(piece)
      missing -= piece.length
    }
    return pieces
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
