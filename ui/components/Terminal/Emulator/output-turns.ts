import type { Terminal } from '@xterm/xterm'
import { endsWithinSequence, shortenOutput } from '@shared/terminals/shorten-output.ts'
import { drawInTurn } from '@/platform/drawing-turns.ts'
import { frameDrawn, nextTask } from '@/platform/frame-drawn.ts'

/** Output up to this size may be a program's reply to a key, and is drawn at once. */
const ECHO = 1024
const MIN_PIECE = 4 * 1024
const MAX_PIECE = 256 * 1024
/** `PIECE_MS` is the drawing time for one piece of a terminal's output, `ROUND_MS` that for all terminals in one frame. */
const PIECE_MS = 3
const ROUND_MS = 6
/** Drawing time in each frame if only one terminal has output. */
const ALONE_MS = 12
const MAX_OTHERS = 3
/** A terminal widget that hasn't answered for this time no longer delays the others. */
const STALL_MS = 500
/** Lines to skip are searched only in at least this much pending output. */
const MIN_LOOK = 16 * 1024
const NOTHING = new Uint8Array()

export interface OutputQueue {
  /** `done` is called when the widget has processed the bytes. */
  write: (bytes: Uint8Array, done: () => void) => void
  clear: () => void
  leave: () => void
}

const queues = new Set<Turns>()
let isRunning = false

/** Draws the output of all terminals in turns, because they share one thread. The focused terminal never waits for others. */
async function takeTurns(): Promise<void> {
  for (;;) {
    const ready = listReady()
    if (!ready.length) break
    if (ready.length > 1) await drawInTurn(drawSome)
    else if (ready[0]!.hasUnskippable) {
      await ready[0]!.draw(4)
      await nextTask()
    } else {
      const started = performance.now()
      do await ready[0]!.draw()
      while (ready[0]!.isReady && performance.now() - started < ALONE_MS)
      await frameDrawn()
    }
  }
  isRunning = false
}
const listReady = () => [...queues].filter(({ isReady }) => isReady)
async function drawSome(): Promise<void> {
  const started = performance.now()
  const order = listReady().toSorted(
    (a, b) => Number(b.isFocused) - Number(a.isFocused) || a.servedAt - b.servedAt,
  )
  for (const queue of order.slice(0, 1 + MAX_OTHERS)) {
    await queue.draw()
    if (performance.now() - started > ROUND_MS) break
  }
}
function wake(): void {
  if (isRunning) return
  isRunning = true
  void takeTurns()
}

class Turns implements OutputQueue {
  servedAt = 0
  hasUnskippable = false
  private waiting: { bytes: Uint8Array; done: () => void }[] = []
  private size = 0
  /** Number of bytes that must be written before lines to skip are searched again. */
  private bytesToSearch = 0
  private isWriting = false
  private isWithinSequence = false
  private hasMargins = false
  /** Ends the current wait for the terminal widget. */
  private goOn = () => {}
  /** Drawing speed in bytes per millisecond, from which the size of the next piece is calculated. */
  private speed = MIN_PIECE

  constructor(private readonly terminal: Terminal) {
    terminal.parser.registerCsiHandler({ final: 'r' }, params => {
      this.hasMargins = params.some(row => Number(row) > 0)
      return false
    })
    terminal.parser.registerEscHandler({ final: 'c' }, () => (this.hasMargins = false))
  }

  get isReady(): boolean {
    return this.waiting.length > 0 && !this.isWriting
  }
  get isFocused(): boolean {
    return document.activeElement !== null && document.activeElement === this.terminal.textarea
  }

  write(bytes: Uint8Array, done: () => void): void {
    if (!bytes.length && !this.waiting.length) return done()
    if (bytes.length <= ECHO && !this.waiting.length && !this.isWriting && this.isFocused) {
      this.isWithinSequence = endsWithinSequence(bytes, this.isWithinSequence)
      return this.terminal.write(bytes, done)
    }
    // A full reset removes all earlier content, so pending output is dropped and the new content is shown at once.
    if (bytes[0] === 27 && bytes[1] === 99) {
      const { waiting } = this
      this.clear()
      for (const passed of waiting) passed.done()
      this.isWithinSequence = endsWithinSequence(bytes, false)
      return this.terminal.write(bytes, done)
    }
    this.waiting.push({ bytes, done })
    this.size += bytes.length
    queues.add(this)
    wake()
  }
  clear(): void {
    this.waiting = []
    this.size = 0
    this.bytesToSearch = 0
    this.hasUnskippable = false
    this.isWithinSequence = false
  }
  leave(): void {
    this.clear()
    queues.delete(this)
    this.goOn()
  }

  /** Writes one or several pieces to the widget, and waits until it has processed them. */
  async draw(count = 1): Promise<void> {
    this.servedAt = performance.now()
    this.shorten()
    const usual = Math.min(MAX_PIECE, Math.max(MIN_PIECE, Math.trunc(this.speed * PIECE_MS)))
    const size = count > 1 ? MAX_PIECE : usual
    const pieces = Array.from({ length: count }, () => this.take(size)).filter(({ bytes }) => bytes.length)
    if (!pieces.length) return
    this.isWriting = true
    const written = new Promise<void>(resolve => {
      const timer = setTimeout(resolve, STALL_MS)
      this.goOn = () => {
        clearTimeout(timer)
        resolve()
      }
      let began = 0
      this.terminal.write(NOTHING, () => (began = performance.now()))
      for (const [index, { bytes, done }] of pieces.entries()) {
        this.isWithinSequence = endsWithinSequence(bytes, this.isWithinSequence)
        this.terminal.write(bytes, () => {
          done()
          if (index < pieces.length - 1) return
          const bytesDrawn = pieces.reduce((sum, piece) => sum + piece.bytes.length, 0)
          this.speed = (this.speed + bytesDrawn / Math.max(0.1, performance.now() - began)) / 2
          this.isWriting = false
          this.goOn()
          if (this.waiting.length) wake()
        })
      }
    })
    await written
    await nextTask()
  }

  /** Joins at most `size` bytes of the pending output, because the widget might draw after each small piece. */
  private take(size: number): { bytes: Uint8Array; done: () => void } {
    const parts: Uint8Array[] = []
    const ended: (() => void)[] = []
    let left = size
    for (let first = this.waiting[0]; first && (left > 0 || !first.bytes.length); first = this.waiting[0]) {
      const part = first.bytes.subarray(0, left)
      parts.push(part)
      left -= part.length
      if (part.length < first.bytes.length) first.bytes = first.bytes.subarray(part.length)
      else ended.push(this.waiting.shift()!.done)
    }
    this.size -= size - left
    this.bytesToSearch -= size - left
    return { bytes: join(parts), done: () => ended.forEach(done => done()) }
  }

  /** Removes pending lines that would scroll out of the terminal's memory at once. */
  private shorten(): void {
    if (this.size < MIN_LOOK) this.hasUnskippable = false
    const { buffer, options, rows } = this.terminal
    if (this.size < MIN_LOOK || this.bytesToSearch > 0 || buffer.active.type === 'alternate') return
    if (this.hasMargins || this.isWithinSequence) return
    const shortened = shortenOutput(join(this.waiting.map(({ bytes }) => bytes)), options.scrollback! + rows)
    this.hasUnskippable = shortened.blockedAt !== null
    // The search takes time, too, so the next one waits for more output.
    this.bytesToSearch = Math.max(shortened.blockedAt ?? 0, this.size / 2)
    let { cut } = shortened
    if (!cut) return
    this.size += shortened.standIn.length - cut
    this.bytesToSearch = this.size / 2
    while (cut >= this.waiting[0]!.bytes.length) {
      const { bytes, done } = this.waiting.shift()!
      cut -= bytes.length
      done()
    }
    const first = this.waiting[0]!
    first.bytes = join([shortened.standIn, first.bytes.subarray(cut)])
  }
}

function join(parts: readonly Uint8Array[]): Uint8Array {
  if (parts.length === 1) return parts[0]!
  const whole = new Uint8Array(parts.reduce((size, part) => size + part.length, 0))
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}

export const createOutputQueue = (terminal: Terminal): OutputQueue => new Turns(terminal)
