import type { Terminal } from '@xterm/headless'
import { limitCounts } from '@shared/terminals/limit-counts.ts'
import { overwritesLines } from '@shared/terminals/shorten-output.ts'
import type { DrawnSize, LiveScreen } from './block-worker-messages.ts'
import { joinPages, type PackedRows } from './packed-rows.ts'
import { countUsedRows, readLeftScreen, readRows } from './read-rows.ts'

/** Rows that scroll off the screen are read from here, at the latest after `HARVEST` rows. */
const SCROLLBACK = 1000
const HARVEST = 960
const MOST_ROWS = 100_000
const MAX_PAGES = 105
/** Number of rows that are searched for the last line with text. */
const LOOK_BACK = 500

/** Internal field of xterm with the top of the scroll region, which its API doesn't offer. */
interface ScrollCore {
  _core: { _bufferService: { buffer: { scrollTop: number } } }
}

interface LiveNews {
  rows: PackedRows
  isErased: boolean
  page: PackedRows
  screen: LiveScreen
}

/** Follows a running command in the worker, and reads the rows that scroll off its screen. */
export class LiveMirror {
  private readonly terminal: Terminal
  /** Rows that scrolled off the screen since the last `harvest`. */
  private scrolled = 0
  private harvestAt = HARVEST
  private count = 0
  private isErased = false
  private pages: PackedRows[] = []

  constructor(
    TerminalClass: typeof Terminal,
    { cols, rows }: { cols: number; rows: number },
    private readonly tell: (news: LiveNews) => void,
  ) {
    const options = { cols, rows, scrollback: SCROLLBACK, allowProposedApi: true, logLevel: 'off' } as const
    this.terminal = new TerminalClass(options)
    limitCounts(this.terminal)
    // If the scroll region begins below the first row, scrolling moves no row off the screen.
    const { _bufferService } = (this.terminal as unknown as ScrollCore)._core
    const scrollTop = () => _bufferService.buffer.scrollTop
    // `onScroll` fires while bytes are parsed, so that no row is lost, however many arrive at once.
    this.terminal.onScroll(() => {
      if (this.terminal.buffer.active.type === 'normal' && !scrollTop() && ++this.scrolled >= this.harvestAt)
        this.harvest()
    })
    this.terminal.parser.registerCsiHandler({ final: 'J' }, ([what]) => {
      if (what === 3) this.erase()
      return false
    })
    this.terminal.parser.registerEscHandler({ final: 'c' }, () => {
      this.erase()
      return false
    })
  }

  private harvest(): void {
    const { baseY } = this.terminal.buffer.normal
    const count = Math.min(this.scrolled, baseY)
    this.scrolled = 0
    if (!count) return
    this.count += count
    this.pages.push(readRows(this.terminal, baseY - count, baseY))
    // Drops the oldest rows. Between two reports, a flood of output may bring more of them than the list can show.
    if (this.pages.length > MAX_PAGES) this.pages.shift()
  }
  private erase(): void {
    this.scrolled = this.count = 0
    this.pages = []
    this.isErased = true
  }

  write(chunks: readonly Uint8Array[], { cols, rows }: DrawnSize = {}): void {
    const { terminal } = this
    const now = { cols: terminal.cols, rows: terminal.rows }
    const isOther = cols && cols !== now.cols && chunks.some(overwritesLines)
    if (isOther) this.fit({ cols, rows: rows ?? now.rows }, MOST_ROWS)
    for (const chunk of chunks) terminal.write(chunk)
    terminal.write('', () => {
      if (isOther) this.fit(now, SCROLLBACK)
      this.report()
    })
  }
  /**
   * Reads earlier output in its original size, and then changes the width, as when a window is made narrower. Otherwise, each state
   * of a progress bar would be wrapped, and stay. All rows have to be held meanwhile, because the change may divide them.
   */
  private fit({ cols, rows }: { cols: number; rows: number }, held: number): void {
    const { terminal } = this
    this.harvestAt = held === SCROLLBACK ? HARVEST : Infinity
    if (held > SCROLLBACK) terminal.options.scrollback = held
    terminal.resize(cols, rows)
    if (held > SCROLLBACK) return
    this.scrolled = terminal.buffer.normal.baseY
    this.harvest()
    terminal.options.scrollback = held
  }
  private takeRows(): PackedRows {
    this.harvest()
    const { pages } = this
    this.pages = []
    return joinPages(pages)
  }
  private report(): void {
    const rows = this.takeRows()
    const { isErased } = this
    this.isErased = false
    const screen = this.describe()
    const { baseY } = this.terminal.buffer.normal
    const page = readRows(this.terminal, baseY, baseY + (screen.alternate ? 0 : screen.usedRows))
    this.tell({ rows, isErased, page, screen })
  }
  private describe(): LiveScreen {
    const { buffer, rows } = this.terminal
    const { active } = buffer
    const textOf = (row: number) => active.getLine(row)?.translateToString(true).trim() ?? ''
    const isAlternate = active.type === 'alternate'
    let last = active.baseY + (isAlternate ? active.cursorY : rows - 1)
    const first = Math.max(0, last - LOOK_BACK)
    while (last > first && !textOf(last)) last--
    const lastLine = textOf(last)
    const lastRow = Math.max(-1, lastLine ? last - active.baseY : -1)
    return {
      usedRows: isAlternate ? rows : Math.max(active.cursorY, lastRow) + 1,
      alternate: isAlternate,
      lastLine,
      lineCount: this.count + Math.max(0, lastRow + 1),
    }
  }
  /** Reads the remaining rows, including the screen, after everything was parsed. */
  end(done: (rows: PackedRows) => void): void {
    let left: PackedRows[] = []
    this.terminal.write('\x18', () => (left = readLeftScreen(this.terminal)))
    this.terminal.write('\x1b[?1049l', () => {
      const rows = this.takeRows()
      const { baseY } = this.terminal.buffer.normal
      const used = countUsedRows(this.terminal)
      done(joinPages([rows, readRows(this.terminal, baseY, Math.max(baseY, used)), ...left]))
    })
  }
  dispose(): void {
    this.terminal.dispose()
  }
}
