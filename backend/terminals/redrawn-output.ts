import type { TerminalSize } from '@shared/contract/terminals.ts'
import { completeLength, overwritesLines } from '@shared/terminals/shorten-output.ts'
import { noteModes, type TerminalModes } from './kept-modes.ts'
import { PastOutput } from './past-output.ts'

const BEGIN_COMMAND = '\x1b]633;C'
const END_COMMAND = '\x1b]633;D'
const BELL = 7

/** The size of the terminal in which output was printed, and the place in that output where the next size begins. */
export interface PrintedSize extends TerminalSize {
  end: number
}

async function readLines(output: Buffer, from: number, sizes: readonly PrintedSize[]): Promise<Buffer> {
  const past = new PastOutput()
  const modes: TerminalModes = new Map()
  const whole = completeLength(output)
  let at = 0
  for (const size of sizes) {
    const printed = output.subarray(at, Math.max(at, Math.min(size.end - from, whole)))
    noteModes(modes, printed)
    if (printed.length) past.push(printed, size, modes)
    at += printed.length
  }
  await past.whenRead()
  return Buffer.concat([past.read(sizes.at(-1)!), output.subarray(whole)])
}

/**
 * Returns a shell's output as a terminal of the last size would show it. Lines that a command has overwritten in a wider terminal, as by a
 * progress bar, would otherwise be wrapped there, and each of their states would stay.
 */
export async function redrawCommands(output: Buffer, sizes: readonly PrintedSize[]): Promise<Buffer> {
  const parts: Buffer[] = []
  // A shell without marks doesn't tell where its commands begin.
  const isMarked = output.includes(BEGIN_COMMAND)
  for (let at = 0; at < output.length;) {
    const begin = isMarked ? output.indexOf(BEGIN_COMMAND, at) : at
    const from = isMarked && begin >= 0 ? output.indexOf(BELL, begin) + 1 : begin
    if (begin < 0 || (isMarked && !from)) return Buffer.concat([...parts, output.subarray(at)])
    const end = output.indexOf(END_COMMAND, from)
    const to = end < 0 ? output.length : end
    const printed = output.subarray(from, to)
    parts.push(output.subarray(at, from))
    parts.push(overwritesLines(printed) ? await readLines(printed, from, sizes) : printed)
    at = to
  }
  return Buffer.concat(parts)
}
