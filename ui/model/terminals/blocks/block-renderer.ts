import { limitCounts } from '@shared/terminals/limit-counts.ts'
import { shortenOutput } from '@shared/terminals/shorten-output.ts'
import type { Terminal } from '@xterm/headless'
import type { DrawnSize } from './block-worker-messages.ts'
import { joinPages, type PackedRows } from './packed-rows.ts'
import { countUsedRows, readLeftScreen, readRows } from './read-rows.ts'

/** Screen height for output that doesn't depend on the terminal's size. */
const ROWS = 24
const SCROLLBACK = 100_000
/** Number of the OSC sequence after each command's output. The output may contain one too, so a random token identifies ours. */
const END_COMMAND = 7777

interface Job {
  id: number
  cols: number
  /** The terminal size for which the output was printed. Set only if the output depends on it. */
  drawn: Required<DrawnSize> | null
  output: Uint8Array
}
export interface BlockRenderer {
  render: (id: number, cols: number, output: Uint8Array, drawn?: DrawnSize) => void
}

/** Sequences that move the cursor up. In a smaller terminal, the lines above would already have scrolled off the screen. */
const UPWARDS = 'AFHdf'
/** Sequences that move the cursor within a line. In a terminal of another width, the line breaks elsewhere. */
const SIDEWAYS = 'CDG'
function holdsSequence(output: Uint8Array, letters: string): boolean {
  for (let at = output.indexOf(27); at >= 0; at = output.indexOf(27, at + 1)) {
    if (output[at + 1] !== 91) continue
    let end = at + 2
    while (output[end]! < 64) end++
    if (letters.includes(String.fromCharCode(output[end]!))) return true
  }
  return false
}
/** Whether the output goes back to the start of a line and writes there again, as progress bars and line editors do. */
function overwritesLine(output: Uint8Array): boolean {
  for (let at = output.indexOf(13); at >= 0; at = output.indexOf(13, at + 1))
    if (output[at + 1]! > 13) return true
  return false
}

/**
 * Ends open sequences, leaves the alternate screen, resets modes, charsets and links, clears everything and sets the default tab
 * stops.
 */
function makeReset(cols: number): string {
  const count = Math.floor((cols - 1) / 8)
  const stops = Array.from({ length: count }, (_, n) => `\x1b[1;${n * 8 + 9}H\x1bH`).join('')
  return `\x18\x1b\\\x1b[?47l\x1b[?1049l\x1b[!p\x1b[20l\x1b[?45l\x1b[?2026l\x1b[?7h\x1b(B\x1b)B\x0f\x1b]8;;\x07\x1b[2J\x1b[3J\x1b[3g${stops}\x1b[H\x1b7`
}

/**
 * Renders the output of finished commands to rows. All share one terminal, because creating one for each takes ten times as long.
 */
export function createBlockRenderer(
  TerminalClass: typeof Terminal,
  done: (id: number, rows: PackedRows) => void,
): BlockRenderer {
  const terminal = new TerminalClass({
    cols: 80,
    rows: ROWS,
    scrollback: SCROLLBACK,
    allowProposedApi: true,
    logLevel: 'off',
  })
  limitCounts(terminal)
  const token = crypto.randomUUID()
  const end = `\x18\x1b]${END_COMMAND};${token}\x07`
  let reset = ''
  const waiting: Job[] = []
  const written: number[] = []

  terminal.parser.registerOscHandler(END_COMMAND, text => {
    if (text !== token) return false
    done(written.shift()!, joinPages([readEnded(), ...readLeftScreen(terminal)]))
    if (!written.length) setTimeout(writeNext)
    return true
  })
  const readEnded = () => readRows(terminal, 0, countUsedRows(terminal), true)
  let isDrawing = false
  /** Renders output in its original terminal size and then changes the width, as when a window is made narrower. */
  function draw({ cols, id, output }: Job, size: Required<DrawnSize>): void {
    waiting.shift()
    isDrawing = true
    terminal.resize(size.cols, size.rows)
    const { cut, standIn } = shortenOutput(output, SCROLLBACK + size.rows)
    for (const piece of [makeReset(size.cols), standIn, output.subarray(cut)]) terminal.write(piece)
    let left: PackedRows[] = []
    terminal.write('\x18', () => (left = readLeftScreen(terminal, cols)))
    // Resizing drops rows below the cursor, so the cursor goes to the last row first.
    terminal.write('\x1b[?1049l\x1b[r\x1b[999H', () => {
      terminal.resize(cols, size.rows)
      done(id, joinPages([readEnded(), ...left]))
      isDrawing = false
      reset = ''
      writeNext()
    })
  }
  /** Writes all blocks of one width without waiting in between, which would cost a timer each. */
  function writeNext(): void {
    for (let next = waiting[0]; next; next = waiting[0]) {
      if (isDrawing) return
      if (next.drawn) {
        if (!written.length) draw(next, next.drawn)
        return
      }
      if (!reset || next.cols !== terminal.cols) {
        if (written.length) return
        terminal.resize(next.cols, ROWS)
        reset = makeReset(next.cols)
      }
      waiting.shift()
      written.push(next.id)
      // Lines beyond the scrollback are cut off beforehand, so that the next blocks don't wait for millions of them.
      const { cut, standIn } = shortenOutput(next.output, SCROLLBACK + ROWS)
      for (const piece of [reset, standIn, next.output.subarray(cut), end]) terminal.write(piece)
    }
  }
  return {
    render(id, cols, output, { cols: drawnCols = cols, rows = ROWS } = {}) {
      const needsSize =
        holdsSequence(output, UPWARDS) ||
        (cols !== drawnCols && (holdsSequence(output, SIDEWAYS) || overwritesLine(output)))
      waiting.push({ id, cols, drawn: needsSize ? { cols: drawnCols, rows } : null, output })
      writeNext()
    },
  }
}
