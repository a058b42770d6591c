/** Modes that a program switched on and that a fresh view must know of, though the bytes that did it are gone. */
const KEPT_MODES = new Set(['1', '7', '25', '1000', '1002', '1003', '1004', '1006', '1047', '1049', '2004'])

export type TerminalModes = Map<string, boolean>

/** Notes the last state of each mode that `output`, read byte by byte, sets. */
export function noteModes(modes: TerminalModes, output: string): void {
  for (const [, numbers, end] of output.matchAll(/\x1b\[\?([\d;]+)([hl])/g))
    for (const mode of numbers!.split(';')) if (KEPT_MODES.has(mode)) modes.set(mode, end === 'h')
}
export function writeModes(modes: TerminalModes): string {
  return [...modes].map(([mode, on]) => `\x1b[?${mode}${on ? 'h' : 'l'}`).join('')
}

/** On in a new terminal. */
const USUAL_MODES = new Set(['7', '25'])

/** Leads back from the modes in which a program left the terminal when it was ended. */
export function leaveModes(output: string): string {
  const modes: TerminalModes = new Map()
  noteModes(modes, output)
  const changed = [...modes].filter(([mode, on]) => on !== USUAL_MODES.has(mode))
  return writeModes(new Map(changed.map(([mode, on]) => [mode, !on])))
}
