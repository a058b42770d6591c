import { stripVTControlCharacters } from 'node:util'

const REWRITTEN = new RegExp(`[^\\n]*(?:\\r(?=[^\\n])|\\u001b\\[(?:1?G|2K))`, 'g')

/** What a terminal shows of its output, without colours and the like. */
export function plainOutput(output: string): string {
  // A line that is written anew, as by a spinner, shows what was written last.
  return stripVTControlCharacters(output.replaceAll(/\r+\n/g, '\n').replaceAll(REWRITTEN, ''))
}
