import { createRequire } from 'node:module'
import type { TerminalSize } from '@shared/contract/terminals.ts'
import type { IMarker } from '@xterm/headless'
import { limitCounts } from '@shared/terminals/limit-counts.ts'
import { movesUp, readLastColors, shortenOutput } from '@shared/terminals/shorten-output.ts'
import { type TerminalModes, writeModes } from './kept-modes.ts'
import { BEGIN_RUN } from './script-runs.ts'

const LINES = 5000
/** Size of the pieces in which the hidden terminal reads output. The backend answers other requests in between. */
const PIECE = 64 * 1024
const LINE_FEED = 10
/** Mark with which the output of a shell's next command begins. */
const NEXT_COMMAND = '\x1b]633;C'
const CLEAR = '\x1b[2J\x1b[3J\x1b[H'
/** No margins, the usual characters, and no inserting. */
const USUAL = '\x1b[r\x1b(B\x0f\x1b[4l'
/** Modes that the serializer leaves out: a hidden cursor, and the form of reports about the mouse. */
const OTHER_MODES = ['25', '1006']

const require = createRequire(import.meta.url)
/** Loads the terminal without a view. Loaded late, because few programs print so much that it is needed. */
function openTerminal() {
  const { Terminal } = require('@xterm/headless') as typeof import('@xterm/headless')
  const { SerializeAddon } = require('@xterm/addon-serialize') as typeof import('@xterm/addon-serialize')
  // As in the views, what a script's next run clears from the screen can still be scrolled to.
  const terminal = new Terminal({
    scrollback: LINES,
    scrollOnEraseInDisplay: true,
    allowProposedApi: true,
    // Binary output has thousands of wrong sequences. Each would be described on twenty lines of Orvo's own log.
    logLevel: 'off',
  })
  limitCounts(terminal)
  const serializer = new SerializeAddon()
  terminal.loadAddon(serializer)
  return { terminal, serializer }
}

/** Counts the lines that an output scrolls through a terminal, up to `LINES`. */
function countLines(output: readonly Buffer[]): number {
  let count = 0
  for (const chunk of output.toReversed()) {
    let from = chunk.length
    while (count < LINES && from > 0 && (from = chunk.lastIndexOf(LINE_FEED, from - 1)) >= 0) count++
    if (movesUp(chunk.subarray(Math.max(0, from)))) return 0
    if (count === LINES) break
  }
  return count
}

/**
 * Keeps the lines of output that is too old to be kept byte by byte, as they stand in a terminal. So a line that was overwritten,
 * as by a progress bar, takes no room. Of a shell's output, only that of the latest command is kept.
 */
export class PastOutput {
  private readonly terminal
  private readonly serializer
  /** Modes that are set at the end of the output. */
  modes: TerminalModes = new Map()
  private beginning = ''
  /** Output that the terminal hasn't read yet. It is about to read the first piece. */
  private waiting: { bytes: Buffer; size: TerminalSize }[] = []
  private whenIdle: (() => void)[] = []
  /** First line of the script's latest run. */
  private nextRun: IMarker | undefined
  private text: Buffer | null = null

  constructor() {
    const { serializer, terminal } = openTerminal()
    this.terminal = terminal
    this.serializer = serializer
    terminal.parser.registerOscHandler(633, mark => {
      if (mark === 'R') this.nextRun = terminal.registerMarker(0)
      return false
    })
  }

  get isReading(): boolean {
    return this.waiting.length > 0
  }

  /**
   * Adds output that was printed in a terminal of a certain size. `modes` are set at its end, and `next` is output that follows it.
   */
  push(output: Buffer, size: TerminalSize, modes: TerminalModes, next: readonly Buffer[] = []): void {
    let added = output
    const at = output.lastIndexOf(NEXT_COMMAND)
    if (at >= 0) {
      const end = output.indexOf(7, at) + 1 || output.length
      this.beginning = output.toString('latin1', at, end)
      added = Buffer.concat([Buffer.from('\x1bc'), output.subarray(end)])
    }
    const rest = this.leaveOut(added, modes, countLines(next))
    this.modes = new Map(modes)
    const isIdle = !this.waiting.length
    for (let from = 0; from < rest.length; from += PIECE)
      this.waiting.push({ bytes: rest.subarray(from, from + PIECE), size })
    if (isIdle) this.readNext()
  }
  /** Leaves out lines that later output scrolls out of the terminal. There are many if a program prints without end. */
  private leaveOut(added: Buffer, modes: TerminalModes, later: number): Buffer {
    if (later === LINES) {
      const changed = [...modes].filter(([mode, on]) => this.modes.get(mode) !== on)
      return Buffer.from(writeModes(new Map(changed)) + USUAL + CLEAR + readLastColors(added))
    }
    const { cut, standIn } = shortenOutput(added, LINES - later)
    return cut ? Buffer.concat([Buffer.from(CLEAR), standIn, added.subarray(cut)]) : added
  }
  private readNext(): void {
    const [piece] = this.waiting
    if (!piece) return this.whenIdle.splice(0).forEach(tell => tell())
    this.fit(piece.size)
    this.terminal.write(piece.bytes, () => {
      this.waiting.shift()
      this.text = null
      this.readNext()
    })
  }
  /** Resolves when all output has been read. */
  async whenRead(): Promise<void> {
    if (this.isReading) await new Promise<void>(done => this.whenIdle.push(done))
  }
  private fit({ cols, rows }: TerminalSize): void {
    if (this.terminal.cols === cols && this.terminal.rows === rows) return
    this.terminal.resize(cols, rows)
    this.text = null
  }

  /** Returns output that draws the kept lines in a terminal of this size, and leaves that as the original output would. */
  read(size: TerminalSize): Buffer {
    if (!this.waiting.length) this.fit(size)
    const modes = new Map([...this.modes].filter(([mode]) => OTHER_MODES.includes(mode)))
    this.text ??= Buffer.from(this.beginning + this.serialize() + writeModes(modes))
    return Buffer.concat([this.text, ...this.waiting.map(({ bytes }) => bytes)])
  }
  private serialize(): string {
    const start = this.nextRun?.line ?? -1
    if (start < 1 || start > this.terminal.buffer.normal.baseY) return this.serializeFrom(0)
    return `${this.serializeLines(0, start)}\x1b[0m${BEGIN_RUN}${this.serializeFrom(start)}`
  }
  /** Only the latest run can have a full-screen program on the screen, so that is left out of earlier lines. */
  private serializeLines(start: number, end: number): string {
    const range = { start, end: end - 1 }
    return this.serializer.serialize({ range, excludeModes: true, excludeAltBuffer: true })
  }
  private serializeFrom(start: number): string {
    const { serializer, terminal } = this
    const { baseY, cursorY, length } = terminal.buffer.normal
    const lineAt = (row: number) => terminal.buffer.normal.getLine(row)!
    // After a program has cleared the screen, as development servers do, the rows below its new lines are empty. As line feeds, they
    // would scroll these lines out of a lower terminal.
    const isCleared =
      baseY > start &&
      cursorY < terminal.rows - 1 &&
      !lineAt(length - 1).translateToString(true) &&
      !lineAt(baseY).isWrapped
    if (!isCleared) return serializer.serialize({ scrollback: baseY - start })
    return `${this.serializeLines(start, baseY)}\x1b[0m\x1b[2J\x1b[H${serializer.serialize({ scrollback: 0 })}`
  }
}
