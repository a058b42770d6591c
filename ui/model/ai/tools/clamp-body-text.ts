/*
 * Limits a text to 4000 characters and reports whether it was cut.
 */
import { cutText } from './cut-text.ts'

const MAX_LENGTH = 4000

export function clampBodyText(text: string): { text: string; truncated: boolean } {
  const cut = cutText(text, MAX_LENGTH)
  return { text: cut, truncated: cut !== text }
}
