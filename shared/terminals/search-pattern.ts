import { escapePattern } from '../escape-pattern.ts'

export interface TerminalSearchOptions {
  caseSensitive: boolean
  wholeWord: boolean
}

/** Matches the term literally; null for an empty one. */
export function buildSearchPattern(term: string, options: TerminalSearchOptions): RegExp | null {
  if (!term) return null
  const text = escapePattern(term)
  const word = options.wholeWord ? `(?<![\\p{L}\\p{N}_])${text}(?![\\p{L}\\p{N}_])` : text
  return new RegExp(word, options.caseSensitive ? 'gu' : 'giu')
}
