// Matches escape sequences. Titles and shell marks end with a bell or `ESC \`, all others with a letter.
const SEQUENCES = /\u001B(?:[\]PX^_][^\u0007\u001B]*(?:\u0007|\u001B\\)?|[[(#)][0-?]*[ -/]*[@-~]?|.)/g

/** The readable text of an output: without escape sequences, and with the final state of overwritten lines. */
export function plainTerminalOutput(output: Uint8Array): string {
  return new TextDecoder()
    .decode(output)
    .replace(SEQUENCES, '')
    .split(/\r*\n/)
    .map(line => line.slice(line.lastIndexOf('\r') + 1).replace(/[^\t\P{Cc}]/gu, ''))
    .join('\n')
    .trimEnd()
}
