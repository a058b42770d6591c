/** Terminal modes, such as a hidden cursor, that a new view has to know. The output that turned them on may no longer be kept. */
const KEPT_MODES = new Set(['1', '7', '25', '1000', '1002', '1003', '1004', '1006', '1047', '1049', '2004'])
const START = '\x1b[?'
const MAX_LENGTH = 200

export type TerminalModes = Map<string, boolean>

/** Notes which modes an output turns on or off. Only decodes places where a mode can be, because the output can be long. */
export function noteModes(modes: TerminalModes, output: Buffer): void {
  for (let at = output.indexOf(START); at >= 0; at = output.indexOf(START, at + START.length)) {
    const found = /^\x1b\[\?([\d;]+)([hl])/.exec(output.toString('latin1', at, at + MAX_LENGTH))
    for (const mode of found?.[1]!.split(';') ?? [])
      if (KEPT_MODES.has(mode)) modes.set(mode, found![2] === 'h')
  }
}
export function writeModes(modes: TerminalModes): string {
  return [...modes].map(([mode, on]) => `\x1b[?${mode}${on ? 'h' : 'l'}`).join('')
}
/**
 * Replaces a part of the output by zeros, which terminals ignore, so that the offsets of the rest stay valid. `text` is written
 * there if it fits.
 */
export function blankOut(output: Buffer, from: number, to: number, text: string): void {
  output.fill(0, from, to)
  if (text.length <= to - from) output.write(text, from, 'latin1')
}

/** Modes that are on in every new terminal. */
const USUAL_MODES = new Set(['7', '25'])

/** Modes in which the mouse belongs to the program. */
export const MOUSE_MODES: ReadonlySet<string> = new Set(['1000', '1002', '1003'])

/** Returns the sequences that reset the terminal's modes after a program has ended without doing so. */
export function leaveModes(output: Buffer, among: ReadonlySet<string> = KEPT_MODES): string {
  const modes: TerminalModes = new Map()
  noteModes(modes, output)
  const changed = [...modes].filter(([mode, on]) => among.has(mode) && on !== USUAL_MODES.has(mode))
  return writeModes(new Map(changed.map(([mode, on]) => [mode, !on])))
}
