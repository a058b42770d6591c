import { stripVTControlCharacters } from 'node:util'

/** Matches sequences after which a line is written anew: a return to its beginning, or the deletion of the whole line. */
const ANEW = new RegExp(`\\r(?!$)|\\u001b\\[(?:1?G|2K)`)

/** Returns the text that a terminal shows for an output, without colours and the like. A line may be megabytes long. */
export function plainOutput(output: string): string {
  const lines = output.replaceAll(/(?<!\r)\r+\n/g, '\n').split('\n')
  // Some lines are written again and again, for example by a progress bar. Only the last version is shown.
  return stripVTControlCharacters(lines.map(line => line.split(ANEW).at(-1)).join('\n'))
}
