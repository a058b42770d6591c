import { movesUp } from '@shared/terminals/shorten-output.ts'
import { noteModes, type TerminalModes, writeModes } from './kept-modes.ts'

const LINE_FEED = 10

/**
 * Returns the last lines of a long output, preceded by the terminal modes that the rest has set. Drawing lines that scroll out of
 * sight at once would only take time.
 */
export function keepLastLines(output: Buffer, lines: number): Buffer {
  let start = output.length
  for (let n = 0; n <= lines && start > 0; n++) start = output.lastIndexOf(LINE_FEED, start - 1)
  if (start <= 0 || movesUp(output.subarray(start))) return output
  const modes: TerminalModes = new Map()
  noteModes(modes, output.subarray(0, start))
  return Buffer.concat([Buffer.from(writeModes(modes)), output.subarray(start + 1)])
}
