import { withoutEmphasis } from '@shared/markdown-emphasis.ts'

export function truncateAtWord(text: string, maximum: number): string {
  if (maximum <= 0) return ''
  if (text.length <= maximum) return text
  const cut = text.slice(0, maximum)
  const blank = cut.lastIndexOf(' ')
  return `${(blank > 0 ? cut.slice(0, blank) : cut).replace(/[\s,;:.\-–—]+$/, '')}…`
}

const MARKUP: readonly (readonly [RegExp, string])[] = [
  [/<!--[\s\S]*?(?:-->|$)/g, ' '],
  [/```[\s\S]*?```/g, ' '],
  [/~~~[\s\S]*?~~~/g, ' '],
  [/^ {0,3}(?:-{3,}|\*{3,}|_{3,})[ \t]*$/gm, ' '],
  [/!\[[^\]]*\]\([^)]*\)/g, ' '],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/^ {0,3}>+ ?/gm, ''],
  [/^ {0,3}#{1,6} +/gm, ''],
  [/^[ \t]*(?:[-*+]|\d+[.)])[ \t]+/gm, ''],
  [/~/g, ''],
]
/** Only this many characters are searched for the first words. */
const LOOKED_AT = 20_000

/** The first words of a Markdown text, without markup. */
export function toPlainExcerpt(markdown: string, maximum = 280): string {
  let text = markdown.slice(0, LOOKED_AT)
  for (const [pattern, replacement] of MARKUP) text = text.replace(pattern, replacement)
  return truncateAtWord(withoutEmphasis(text).replaceAll(/\s+/g, ' ').trim(), maximum)
}

export function splitShownItems<T>(items: readonly T[], count: number): { shown: T[]; hidden: number } {
  return { shown: items.slice(0, count), hidden: Math.max(0, items.length - count) }
}

/** Longest line that is read out by screen readers. */
const SPOKEN_LENGTH = 100
/** Describes some lines of code for screen readers: by the first one and the number of the others. */
export function speakLines(what: string, [first = '', ...others]: readonly string[]): string {
  return `${what}: ${truncateAtWord(first.trim(), SPOKEN_LENGTH)}${others.length ? ` and ${others.length} more` : ''}`
}
