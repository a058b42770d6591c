// Titles and marks end with a bell or a backslash, all other sequences with a letter.
const SEQUENCES = /\u001B(?:[\]PX^_][^\u0007\u001B]*(?:\u0007|\u001B\\)?|[[(#)][0-?]*[ -/]*[@-~]?|.)/g

/** What a person would read of an output: without colours and marks, and of a line written over only what it became. */
export function plainTerminalOutput(output: Uint8Array): string {
  return new TextDecoder()
    .decode(output)
    .replace(SEQUENCES, '')
    .split(/\r*\n/)
    .map(line => line.slice(line.lastIndexOf('\r') + 1).replace(/[^\t\P{Cc}]/gu, ''))
    .join('\n')
    .trimEnd()
}
