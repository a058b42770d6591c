import { leaveModes } from './kept-modes.ts'

/** Marks in the output where a run of a script begins. Terminals ignore this sequence. */
const NEXT_RUN = '\x1b]633;R\x07'
/** Clears the screen for a script's next run. Earlier output can still be scrolled to. */
export const BEGIN_RUN = `\x1b[r\x1b[2J${NEXT_RUN}`

/** Returns what is printed before a script runs again. The earlier output ends with a line that has the time of the new run. */
export function printNextRun(former: Buffer): string {
  const time = new Date().toTimeString().slice(0, 8)
  return `${leaveModes(former)}\x1b[0m\r\n\x1b[2m── Run again at ${time} ──\x1b[0m${BEGIN_RUN}`
}
export function takeLastRun(output: Buffer): Buffer {
  const start = output.lastIndexOf(NEXT_RUN)
  return start < 0 ? output : output.subarray(start + NEXT_RUN.length)
}
