import { blankOut, noteModes, type TerminalModes, writeModes } from '../kept-modes.ts'

const LENGTH = 512 * 1024

/** Counts how many lines an output scrolls. A progress bar of several lines goes back up for each state. */
function countScrolled(output: Buffer): number {
  let count = 0
  for (let at = output.indexOf(10); at >= 0; at = output.indexOf(10, at + 1)) count++
  for (const [, up] of output.toString('latin1').matchAll(/\x1b\[(\d*)A/g)) count -= Number(up || 1)
  return count
}

/**
 * Returns the end of a long output, for a view that shows it at once, and needs at least as many lines as it has `rows`. The view
 * reads earlier parts when it needs them. The first, incomplete line is replaced by the terminal modes (such as a hidden cursor)
 * that earlier output has set. The length stays the same, so that offsets are valid.
 */
export function takeEnd(seed: Buffer, rows = 0): Buffer {
  let start = seed.length
  let lines = 0
  do {
    const end = start
    start = Math.max(0, end - LENGTH)
    if (rows) lines += countScrolled(seed.subarray(start, end))
  } while (start > 0 && lines < rows)
  if (!start) return seed
  const modes: TerminalModes = new Map()
  noteModes(modes, seed.subarray(0, start))
  const end = Buffer.from(seed.subarray(start))
  const line = Math.max(0, end.subarray(0, 4096).indexOf(10))
  blankOut(end, 0, line, writeModes(modes))
  return end
}
