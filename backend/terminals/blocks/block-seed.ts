import { noteModes, type TerminalModes, writeModes } from '../kept-modes.ts'

const LENGTH = 512 * 1024

/**
 * The end of an output; views read earlier parts when they need them. The modes that are on replace the first, incomplete line,
 * so that offsets stay valid.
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
