import { leaveModes } from './kept-modes.ts'

/** Draws nothing. */
const NEXT_RUN = '\x1b]633;R\x07'

/** Leaves what a script printed before above the screen, behind a line that says when it began anew. */
export function printNextRun(former: Buffer): string {
  const time = new Date().toTimeString().slice(0, 8)
  return `${leaveModes(former)}\x1b[0m\r\n\x1b[2m── Run again at ${time} ──\x1b[0m\x1b[r\x1b[2J${NEXT_RUN}`
}
export function takeLastRun(output: Buffer): Buffer {
  const start = output.lastIndexOf(NEXT_RUN)
  return start < 0 ? output : output.subarray(start + NEXT_RUN.length)
}
