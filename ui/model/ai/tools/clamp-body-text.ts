import { cutText } from './cut-text.ts'

const MAX_LENGTH = 4000

/** What is shown of a very long text before the whole is asked for. */
export function clampBodyText(text: string): { text: string; truncated: boolean } {
  const cut = cutText(text, MAX_LENGTH)
  return { text: cut, truncated: cut !== text }
}
