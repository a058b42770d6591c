import { stripVTControlCharacters } from 'node:util'

/** Sequences after which a line is written again: return to its beginning, or deletion of the whole line. */
const ANEW = new RegExp(`\\r(?!$)|\\u001b\\[(?:1?G|2K)`)

/** The text that a terminal shows, without colours and the like. Lines may be megabytes long. */
export function plainOutput(output: string): string {
  const lines = output.replaceAll(/(?<!\r)\r+\n/g, '\n').split('\n')
  // Of a line that is written again and again, as by a spinner, only the last version is shown.
  return stripVTControlCharacters(lines.map(line => line.split(ANEW).at(-1)).join('\n'))
}
