import type { TerminalLink, TerminalSize } from '@shared/contract/terminals.ts'
import type { StoredBlocks } from './blocks/block-tracker.ts'
import { hasOpenLine, hasVisibleText } from './blocks/printed-text.ts'
import type { ShellBlocks } from './blocks/shell-blocks.ts'
import { leaveModes, MOUSE_MODES } from './kept-modes.ts'
import { OutputFrames } from './output-frames.ts'
import { OutputLinks } from './output-links.ts'
import { OutputRing } from './output-ring.ts'
import { blankQuestions } from './terminal-questions.ts'
import { type PrintedSize, redrawCommands } from './redrawn-output.ts'
import { printNextRun } from './script-runs.ts'
import type { ShellMark } from './shell-marks.ts'

const PROMPT_MARK = '\x1b]633;P;'
/** Mark within the text of the prompt. The shell prints it again whenever it draws its prompt anew. */
const DRAWN_PROMPT_MARK = '\x1b]633;A'
const RUN_MARK = '\x1b]633;C'
const DRAWN_PROMPT = /\x1b\]633;A[^]*?\x1b\]633;B\x07/g
/** Tells if lines were printed behind a prompt, for example by a background job. The prompt itself may have been drawn several times. */
function hasLinesBehind(output: Buffer, prompt: number): boolean {
  const printed = output.toString('latin1', prompt).replace(DRAWN_PROMPT, '')
  return hasVisibleText(printed.slice(0, printed.lastIndexOf('\n') + 1))
}

/**
 * The output of a terminal, as its views get it. For each run and after each clearing, a new stream begins, which may contain the
 * end of the last one.
 */
export class TerminalStream {
  /** Number of the stream. By a new one, the views notice that they have to load their content again. */
  epoch = 1
  ring = this.fitted(new OutputRing())
  size: TerminalSize = { cols: 80, rows: 24 }
  /** Former sizes, each with the offset up to which output was printed in it. */
  private formerSizes: PrintedSize[] = []
  private frames = this.newFrames()
  private readonly found = new OutputLinks()

  constructor(
    readonly blocks: ShellBlocks | null,
    private readonly send: (offset: number, bytes: Buffer) => void,
  ) {}

  get links(): TerminalLink[] {
    return this.found.of(this.ring)
  }
  private fitted(ring: OutputRing): OutputRing {
    ring.terminalSize = () => this.size
    return ring
  }
  private newFrames(): OutputFrames {
    let offset = this.ring.endOffset
    return new OutputFrames(bytes => {
      this.send(offset, bytes)
      offset += bytes.length
    })
  }
  private begin(
    seed: Buffer = Buffer.alloc(0),
    from = this.ring.endOffset - seed.length,
    keepsBlocks = false,
  ): void {
    this.frames.flush()
    this.epoch++
    this.ring = this.fitted(new OutputRing(seed))
    this.formerSizes = []
    this.blocks?.move(from, seed, keepsBlocks)
    this.frames = this.newFrames()
  }
  /** Adds text at the beginning of a new stream, before any output is sent to views. */
  private printFirst(text: string): void {
    const bytes = Buffer.from(text)
    if (!bytes.length) return
    this.ring.push(bytes)
    this.blocks?.take(bytes, [])
    this.frames = this.newFrames()
  }
  /** Keeps the output of the previous shell above the first prompt of the new one. `loss` tells that a command was cut off. */
  beginAfterFormer(loss: string | null): void {
    const seed = this.ring.seed()
    // Drops the last prompt if no command was entered at it. It tells nothing, and was drawn for the former width of the
    // terminal.
    const prompt = seed.lastIndexOf(PROMPT_MARK)
    const isIdle = prompt >= 0 && seed.indexOf(RUN_MARK, prompt) < 0
    // Without a command, the shell has lost no work, so there is no notice about that.
    const notice = loss && seed.length && !isIdle ? `\x1b[2m${loss}\x1b[0m\r\n` : ''
    const kept = isIdle && !hasLinesBehind(seed, prompt) ? seed.subarray(0, prompt) : seed
    this.begin(kept, this.ring.endOffset - seed.length)
    // Adds the mark for a command's end, because the last command ended with its shell and its block is still open.
    const ended = (isIdle ? '' : '\x1b]633;D\x07') + (kept === seed && hasOpenLine(kept) ? '\r\n' : '')
    const modes = kept.length ? `${leaveModes(kept)}\x1b[0m${ended}` : ''
    this.printFirst(`${modes}${notice}`)
    this.found.forget()
  }
  /** Clears the screen for the next run of a script. If `keepsFormer` is true, the output of earlier runs can be scrolled to. */
  beginNextRun(keepsFormer: boolean): void {
    const former = keepsFormer ? this.ring.seed() : Buffer.alloc(0)
    this.begin(former)
    if (former.length) this.printFirst(printNextRun(former))
    this.found.forget()
  }
  /**
   * Brings back the beginning of a command's long output for a new view. Only its lines are kept, which are shorter than what the
   * command has printed, so they begin a new stream.
   */
  bringBackLines(): void {
    if (!this.blocks?.hasLostStart(this.ring)) return
    const seed = this.ring.seed()
    this.begin(seed, this.ring.endOffset - seed.length, true)
  }
  /** Clears the output. The current line of a running program stays, or the whole prompt if that has several lines. */
  clear({ isAtPrompt, isAtWork, isRunning }: Record<'isAtPrompt' | 'isAtWork' | 'isRunning', boolean>): void {
    if (isRunning && isAtWork) this.found.keep(this.ring)
    else this.found.forget()
    const tail = this.ring.tail(16 * 1024)
    const prompt = isAtPrompt ? tail.lastIndexOf(DRAWN_PROMPT_MARK) : -1
    const line = prompt < 0 ? tail.lastIndexOf(10) + 1 : prompt
    this.blocks?.clear()
    this.begin(isRunning ? Buffer.from(tail.subarray(line)) : undefined)
  }

  take(bytes: Buffer, marks: readonly ShellMark[]): void {
    this.blocks?.take(bytes, marks)
    this.ring.push(bytes)
    this.frames.push(bytes)
    // Sends the output without delay if it contains a mark, because the page shows the beginning or end of a command only when
    // the mark arrives.
    if (marks.length) this.frames.flush()
  }
  flush(): void {
    this.frames.flush()
  }
  /**
   * Gives the mouse back after a script that has ended without doing so, as by a crash. Otherwise, nobody could select the reason.
   * The screen stays as it is, also that of a full-screen program, because the reason stands there.
   */
  releaseMouse(): void {
    const modes = leaveModes(this.ring.seed(), MOUSE_MODES)
    if (modes) this.take(Buffer.from(modes), [])
  }
  /** Reads a script's output for its lines. That of a shell is kept byte by byte, because it is divided into commands. */
  settle(): Promise<void> {
    if (!this.blocks) this.ring.settle()
    return this.ring.whenSettled()
  }
  resize(size: TerminalSize): void {
    if (this.size.cols !== size.cols) {
      void this.settle()
      this.noteSize()
    }
    this.size = size
    this.blocks?.noteResize(size)
  }
  private noteSize(): void {
    const { endOffset: end, start } = this.ring
    // Nothing may have been printed since the last change, as while a border is dragged.
    if (this.formerSizes.at(-1)?.end === end) return
    this.formerSizes = [...this.formerSizes.filter(size => size.end > start), { ...this.size, end }]
  }
  /** Returns a shell's output for a new plain view. Null if all of it was printed in a terminal of the present width. */
  async readRedrawn(): Promise<Buffer | null> {
    const { formerSizes, ring, size } = this
    const isSame = formerSizes.every(({ cols, end }) => cols === size.cols || end <= ring.start)
    if (!this.blocks || isSame) return null
    const { endOffset } = ring
    const seed = ring.seed()
    const start = endOffset - seed.length
    const sizes = [...formerSizes, { ...size, end: endOffset }].map(one => ({ ...one, end: one.end - start }))
    const redrawn = await redrawCommands(seed, sizes)
    const rest = ring === this.ring ? ring.read(endOffset, Infinity) : null
    return rest && Buffer.concat([redrawn, blankQuestions(rest)])
  }
  /** Restores the output after a restart. `printedSince` is how many bytes were printed after `stored` was written. */
  restore(
    stored: { epoch: number; blocks?: StoredBlocks; links?: TerminalLink[] },
    output: OutputRing | null,
    printedSince: number,
  ): void {
    this.epoch = stored.epoch
    if (output) this.ring = this.fitted(output)
    this.blocks?.restore(stored.blocks, this.ring, printedSince)
    this.found.restore(this.ring, printedSince ? undefined : stored.links)
    this.frames = this.newFrames()
  }
}
