import type { TerminalSearchMatch } from '@shared/contract/terminals.ts'
import { buildSearchPattern, type TerminalSearchOptions } from '@shared/terminals/search-pattern.ts'

// Control sequences, texts for the terminal itself, and two-letter escapes.
export const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)?|[ -/]*[0-~])/g

/** What full-screen programs drew: it was gone when they ended. */
const SCREENS = /\x1b\[\?(?:1049|1047|47)h[^]*?(?:\x1b\[\?(?:1049|1047|47)l|$)/g

/** Where a text stands in a terminal's output, the oldest first. Lines are compared as a person reads them. */
export function searchOutput(
  output: Buffer,
  term: string,
  options: TerminalSearchOptions,
): TerminalSearchMatch[] {
  const pattern = buildSearchPattern(term, options)
  if (!pattern) return []
  const matches: TerminalSearchMatch[] = []
  let start = 0
  const text = output.toString('utf8').replace(SCREENS, drawn => '\0'.repeat(drawn.length))
  for (const line of text.split('\n')) {
    const shown = line.replace(ESCAPES, '').replace(/\r+$/, '')
    // A line that was written over again is read in its last form.
    for (const { index } of shown.slice(shown.lastIndexOf('\r') + 1).matchAll(pattern))
      matches.push({ start: start + index })
    start += line.length + 1
  }
  return matches
}
