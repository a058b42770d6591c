import { createRequire } from 'node:module'
import type { TerminalSize } from '@shared/contract/terminals.ts'
import { movesUp, shortenOutput } from '@shared/terminals/shorten-output.ts'
import { noteModes, type TerminalModes, writeModes } from './kept-modes.ts'

const LINES = 5000
/** Size of the pieces in which the hidden terminal reads output. The backend answers other requests in between. */
const PIECE = 64 * 1024
const LINE_FEED = 10
/** Marks with which a script's next run, or a shell's next command, begins. */
const BEGINNINGS = ['\x1b]633;R', '\x1b]633;C']
const CLEAR = '\x1b[2J\x1b[3J\x1b[H'
/** Modes that the serializer leaves out: a hidden cursor, and the form of reports about the mouse. */
const OTHER_MODES = ['25', '1006']

const require = createRequire(import.meta.url)
/** Loads the terminal without a view. Loaded late, because few programs print so much that it is needed. */
function openTerminal() {
  const { Terminal } = require('@xterm/headless') as typeof import('@xterm/headless')
  const { SerializeAddon } = require('@xterm/addon-serialize') as typeof import('@xterm/addon-serialize')
  const terminal = new Terminal({ scrollback: LINES, allowProposedApi: true })
  const serializer = new SerializeAddon()
  terminal.loadAddon(serializer)
  return { terminal, serializer }
}

/** Counts the lines that an output scrolls through a terminal, up to `LINES`. */
function countLines(output: Buffer): number {
  let count = 0
  let from = output.length
  for (; count < LINES && from > 0; count++) if ((from = output.lastIndexOf(LINE_FEED, from - 1)) < 0) break
  return movesUp(output.subarray(Math.max(0, from))) ? 0 : count
}

/**
 * Keeps the lines of output that is too old to be kept byte by byte, as they stand in a terminal. So a line that was overwritten,
 * as by a progress bar, takes no room. Only the output of the latest run or command is kept.
 */
export class PastOutput {
  private readonly terminal
  private readonly serializer
  private readonly modes: TerminalModes = new Map()
  private beginning = ''
  /** Output that the terminal hasn't read yet. It is about to read the first piece. */
  private waiting: Buffer[] = []
  private text: Buffer | null = null

  constructor(private readonly terminalSize: () => TerminalSize) {
    const { serializer, terminal } = openTerminal()
    this.terminal = terminal
    this.serializer = serializer
  }

  get isReading(): boolean {
    return this.waiting.length > 0
  }

  /** Adds output that is followed by `next`, which is still kept byte by byte. */
  push(output: Buffer, next: Buffer): void {
    let added = output
    const at = Math.max(...BEGINNINGS.map(mark => output.lastIndexOf(mark)))
    if (at >= 0) {
      const end = output.indexOf(7, at) + 1 || output.length
      this.beginning = output.toString('latin1', at, end)
      added = Buffer.concat([Buffer.from(`\x1bc`), output.subarray(end)])
    }
    noteModes(this.modes, added)
    const [current, ...others] = this.waiting
    const late = Buffer.concat([...others, added])
    // Lines that `next` scrolls out of the terminal needn't be read. There are many if a program prints without end.
    const { cut, standIn } = shortenOutput(late, LINES - countLines(next))
    const rest = cut ? Buffer.concat([Buffer.from(CLEAR), standIn, late.subarray(cut)]) : late
    this.waiting = current ? [current] : []
    for (let from = 0; from < rest.length; from += PIECE) this.waiting.push(rest.subarray(from, from + PIECE))
    if (!current) this.readNext()
  }
  private readNext(): void {
    const [piece] = this.waiting
    if (!piece) return
    this.fit()
    this.terminal.write(piece, () => {
      this.waiting.shift()
      this.text = null
      this.readNext()
    })
  }
  private fit(): void {
    const { cols, rows } = this.terminalSize()
    if (this.terminal.cols === cols && this.terminal.rows === rows) return
    this.terminal.resize(cols, rows)
    this.text = null
  }

  /** Returns output that draws the kept lines, and leaves a terminal as the original output would. */
  read(): Buffer {
    this.fit()
    const modes = new Map([...this.modes].filter(([mode]) => OTHER_MODES.includes(mode)))
    this.text ??= Buffer.from(this.beginning + this.serializer.serialize() + writeModes(modes))
    return Buffer.concat([this.text, ...this.waiting])
  }
}
