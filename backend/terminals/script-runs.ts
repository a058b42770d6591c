import { leaveModes } from './kept-modes.ts'

/** Marks where a run begins. Terminals ignore it. */
const NEXT_RUN = '\x1b]633;R\x07'

/** Clears the screen for the next run. Earlier output stays above it, followed by a line with the time of the new run. */
export function printNextRun(former: Buffer): string {
  const time = new Date().toTimeString().slice(0, 8)
  return `${leaveModes(former)}\x1b[0m\r\n\x1b[2m── Run again at ${time} ──\x1b[0m\x1b[r\x1b[2J${NEXT_RUN}`
}
export function takeLastRun(output: Buffer): Buffer {
  const start = output.lastIndexOf(NEXT_RUN)
  return start < 0 ? output : output.subarray(start + NEXT_RUN.length)
}
