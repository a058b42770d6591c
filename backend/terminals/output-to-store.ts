import { blankOut, noteModes, type TerminalModes, writeModes } from './kept-modes.ts'
import type { TerminalSession } from './terminal-session.ts'

/** Sequences that erase the terminal with all lines above its screen, as `clear` and `reset` print them. */
const ERASERS = ['\x1b[3J', '\x1bc']
/** Matches these sequences, the borders of a shell's commands, and the beginning and end of full-screen programs. */
const STEPS = /\x1b(?:\[3J|c|\]633;[CD][^\x07]*\x07|\[\?1049[hl])/g
const SCREEN_ERASED = /\x1b\[2J|\x1b\[H\x1b\[J/
const RUN_MARK = '\x1b]633;C'
const PROMPT_MARK = '\x1b]633;P'
/** Matches a window title at the beginning of a command's output. Some shells put the command there. */
const TITLE = /^(?:\x1b\[[\d;?]*[a-z])*\x1b\][012];[^\x07\x1b]*(?:\x07|\x1b\\)/i
const MAX_TITLE = 2000
const LINE_FEED = 10
const BELL = 7

/** Returns up to where an eraser at `at` has emptied the terminal. The lines above the screen are gone, but the screen may be left. */
function findErasedEnd(output: Buffer, at: number, rows: number): number {
  const around = output.toString('latin1', Math.max(0, at - 12), at + 12)
  if (around.includes('\x1bc') || SCREEN_ERASED.test(around)) return at
  let end = at
  for (let row = 0; row < rows && end > 0; row++) end = output.subarray(0, end).lastIndexOf(LINE_FEED)
  return Math.max(0, end)
}
/**
 * Blanks out what programs have erased from the terminal. In a shell, the blocks of earlier commands are still shown, so only a
 * command's own output goes.
 */
function blankErased(output: Buffer, rows: number): void {
  if (!ERASERS.some(eraser => output.includes(eraser))) return
  let from = 0
  let erasedAt = 0
  let isFullScreen = false
  const blank = () => blankWithModes(output, from, findErasedEnd(output, erasedAt, rows))
  for (const { 0: step, index } of output.toString('latin1').matchAll(STEPS)) {
    if (step.startsWith('\x1b]')) {
      if (erasedAt > from) blank()
      from = index + step.length
      isFullScreen = false
    } else if (step.startsWith('\x1b[?')) isFullScreen = step.endsWith('h')
    // A full-screen program has a screen of its own, and can't erase the lines of the other one.
    else if (!isFullScreen || step === '\x1bc') erasedAt = index
  }
  if (erasedAt > from) blank()
}
/** Blanks out a part of the output, except for the terminal modes that it has set. */
function blankWithModes(output: Buffer, from: number, to: number): void {
  if (to <= from) return
  const modes: TerminalModes = new Map()
  noteModes(modes, output.subarray(from, to))
  blankOut(output, from, to, writeModes(modes))
}

/**
 * Returns a terminal's output as it is stored: without what was cleared from the terminal, and without the commands of a shell that
 * aren't kept. Positions in it count from its end, because the blanks at its beginning are left out.
 */
export function outputToStore({ blocks, ring }: Pick<TerminalSession, 'blocks' | 'ring'>): Buffer {
  const output = Buffer.from(ring.seed())
  /** Returns the place of an offset of the stream. Of output before `ring.start`, only the lines are left, which have no offsets. */
  const placeOf = (offset: number) => output.length - (ring.endOffset - Math.max(offset, ring.start))
  if (blocks && blocks.clearedUpTo > ring.start) blankWithModes(output, 0, placeOf(blocks.clearedUpTo))
  for (const { from, to } of blocks?.listUnkeptLines() ?? []) {
    if (to <= ring.start) continue
    const run = output.subarray(0, placeOf(to)).lastIndexOf(RUN_MARK)
    const prompt = output.subarray(0, run).lastIndexOf(PROMPT_MARK)
    const start = Math.max(placeOf(from), prompt < 0 ? 0 : output.indexOf(BELL, prompt) + 1)
    if (start < run) blankOut(output, start, run, '\r\n')
    const begin = placeOf(to)
    const title = TITLE.exec(output.toString('latin1', begin, begin + MAX_TITLE))
    if (title) blankWithModes(output, begin, begin + title[0].length)
  }
  blankErased(output, ring.terminalSize().rows)
  let start = 0
  while (output[start] === 0) start++
  return output.subarray(start)
}
