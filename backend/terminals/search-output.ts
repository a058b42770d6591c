import type { TerminalSearchMatch } from '@shared/contract/terminals.ts'
import { buildSearchPattern, type TerminalSearchOptions } from '@shared/terminals/search-pattern.ts'

// Matches escape sequences: control sequences, texts such as titles, and escapes of two characters.
export const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)?|[ -/]*[0-~])/g

/** Matches the output of full-screen programs, which is no longer visible after they have ended. */
const SCREENS = /\x1b\[\?(?:1049|1047|47)h[^]*?(?:\x1b\[\?(?:1049|1047|47)l|$)/g

/** Finds a text in a terminal's output. Returns its positions, the oldest first. Escape sequences within a line are ignored. */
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
    // If a line was overwritten, only its last version is searched.
    for (const { index } of shown.slice(shown.lastIndexOf('\r') + 1).matchAll(pattern))
      matches.push({ start: start + index })
    start += line.length + 1
  }
  return matches
}
