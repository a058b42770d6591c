import { noteModes, type TerminalModes, writeModes } from '../kept-modes.ts'

const LENGTH = 512 * 1024

/**
 * Returns the end of a long output, for a view that shows it at once. The view reads earlier parts when it needs them. The first,
 * incomplete line is replaced by the terminal modes (such as a hidden cursor) that earlier output has set. The length stays the
 * same, so that offsets are valid.
 */
export function takeEnd(seed: Buffer): Buffer {
  if (seed.length <= LENGTH) return seed
  const start = seed.length - LENGTH
  const modes: TerminalModes = new Map()
  noteModes(modes, seed.subarray(0, start))
  const end = Buffer.from(seed.subarray(start))
  const line = Math.max(0, end.subarray(0, 4096).indexOf(10))
  const text = writeModes(modes)
  end.fill(0, 0, line)
  if (text.length <= line) end.write(text, 0, 'latin1')
  return end
}
