import { stripVTControlCharacters } from 'node:util'

/** Back to the beginning of the line, or all of it deleted. */
const ANEW = new RegExp(`\\r(?!$)|\\u001b\\[(?:1?G|2K)`)

/** What a terminal shows of its output, without colours and the like. Lines may be megabytes long. */
export function plainOutput(output: string): string {
  const lines = output.replaceAll(/(?<!\r)\r+\n/g, '\n').split('\n')
  // A line that is written anew, as by a spinner, shows what was written last.
  return stripVTControlCharacters(lines.map(line => line.split(ANEW).at(-1)).join('\n'))
}
