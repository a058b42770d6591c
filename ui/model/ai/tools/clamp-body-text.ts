import { cutText } from './cut-text.ts'

const MAX_LENGTH = 4000

/** Shortens a very long text. The view offers to show the whole. */
export function clampBodyText(text: string): { text: string; truncated: boolean } {
  const cut = cutText(text, MAX_LENGTH)
  return { text: cut, truncated: cut !== text }
}
