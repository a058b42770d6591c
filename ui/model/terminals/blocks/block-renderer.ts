import { shortenOutput } from '@shared/terminals/shorten-output.ts'
import type { Terminal } from '@xterm/headless'
import type { PackedRows } from './packed-rows.ts'
import { countUsedRows, readRows } from './read-rows.ts'

/** Enough for what is only printed. */
const ROWS = 24
const SCROLLBACK = 100_000
/** A number that no program uses; the handler knows ours by the token, for output may hold anything. */
const END_COMMAND = 7777

interface Job {
  id: number
  cols: number
  rows: number
  output: Uint8Array
}
export interface BlockRenderer {
  /** `rows` is the height of the terminal in which it was printed. */
  render: (id: number, size: { cols: number; rows?: number }, output: Uint8Array) => void
}

const UPWARDS = new Set(Array.from('AFHdf', letter => letter.charCodeAt(0)))
/** Who draws a picture again and again goes back to its first line: in a lower terminal that has left the screen by then. */
function movesUp(output: Uint8Array): boolean {
  for (let at = output.indexOf(27); at >= 0; at = output.indexOf(27, at + 1)) {
    if (output[at + 1] !== 91) continue
    let end = at + 2
    while (output[end]! < 64) end++
    if (UPWARDS.has(output[end]!)) return true
  }
  return false
}

/** Ends open sequences and screens, takes back modes, charsets and links, empties everything, sets the usual tab stops. */
function makeReset(cols: number): string {
  const count = Math.floor((cols - 1) / 8)
  const stops = Array.from({ length: count }, (_, n) => `\x1b[1;${n * 8 + 9}H\x1bH`).join('')
  return `\x18\x1b\\\x1b[?47l\x1b[?1049l\x1b[!p\x1b[20l\x1b[?45l\x1b[?2026l\x1b[?7h\x1b(B\x1b)B\x0f\x1b]8;;\x07\x1b[2J\x1b[3J\x1b[3g${stops}\x1b[H\x1b7`
}

/** Turns the output of ended commands into rows, one after the other in one terminal: to make one each takes ten times as long. */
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
  const token = crypto.randomUUID()
  const end = `\x18\x1b[?1049l\x1b]${END_COMMAND};${token}\x07`
  let reset = ''
  const waiting: Job[] = []
  const written: number[] = []

  terminal.parser.registerOscHandler(END_COMMAND, text => {
    if (text !== token) return false
    done(written.shift()!, readRows(terminal, 0, countUsedRows(terminal)))
    if (!written.length) setTimeout(writeNext)
    return true
  })
  /** All blocks of one width go in at once: to wait for each would cost a timer each time. */
  function writeNext(): void {
    for (let next = waiting[0]; next; next = waiting[0]) {
      if (!reset || next.cols !== terminal.cols || next.rows !== terminal.rows) {
        if (written.length) return
        terminal.resize(next.cols, next.rows)
        reset = makeReset(next.cols)
      }
      waiting.shift()
      written.push(next.id)
      // What is printed next waits no longer for millions of lines that wouldn't be kept anyway.
      const { cut, standIn } = shortenOutput(next.output, SCROLLBACK + next.rows)
      for (const piece of [reset, standIn, next.output.subarray(cut), end]) terminal.write(piece)
    }
  }
  return {
    render(id, { cols, rows = ROWS }, output) {
      waiting.push({ id, cols, rows: movesUp(output) ? rows : ROWS, output })
      writeNext()
    },
  }
}
