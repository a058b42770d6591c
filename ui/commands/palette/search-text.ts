export interface SearchWord {
  text: string
  start: number
  letters: number
}
/** A text as it is compared, with the place in the original of each of its characters. */
export interface SearchText {
  normalized: string
  /** Without blanks. */
  compact: string
  words: SearchWord[]
  letters: number
  acronym: string
  /** From a place in `normalized` to one in the original. */
  origins: number[]
  compactOrigins: number[]
}
export interface TextRange {
  start: number
  end: number
}

/** A bit for each letter that stands in the text, and a few that other characters share. */
function lettersOf(text: string): number {
  let letters = 0
  for (let at = 0; at < text.length; at++) {
    const letter = text.charCodeAt(at) - 97
    letters |= 1 << (letter >= 0 && letter < 26 ? letter : 26 + (Math.abs(letter) % 6))
  }
  return letters
}
/** How many letters of one text another lacks, at least. */
export function countMissing(wanted: number, present: number): number {
  let count = 0
  for (let missing = wanted & ~present; missing; missing &= missing - 1) count++
  return count
}

const SEPARATOR = /[\s/\\._:-]/

/** How a character is compared: without its case and accents, and blank if it parts words. */
function simplify(character: string): string {
  if (SEPARATOR.test(character)) return ' '
  const lower = character.toLowerCase()
  return character < '\u0080' ? lower : lower.normalize('NFD').replace(/[\u0300-\u036f]/g, '')
}
/** "openSettings", "open-settings" and "Öpen settings" are the same words. */
export function normalizeSearchText(original: string): SearchText {
  let normalized = ''
  const origins: number[] = []
  const add = (character: string, origin: number) => {
    if (character === ' ' && (!normalized || normalized.endsWith(' '))) return
    normalized += character
    for (let i = 0; i < character.length; i++) origins.push(origin)
  }
  for (let at = 0; at < original.length; at++) {
    const character = original[at]!
    if (character >= 'A' && character <= 'Z' && /[a-z0-9]/.test(original[at - 1] ?? '')) add(' ', at)
    const plain = simplify(character)
    if (plain) add(plain, at)
  }
  normalized = normalized.trimEnd()
  const words = [...normalized.matchAll(/\S+/g)].map(({ 0: text, index }) => ({
    text,
    start: index,
    letters: lettersOf(text),
  }))
  return {
    normalized,
    compact: normalized.replaceAll(' ', ''),
    words,
    letters: lettersOf(normalized),
    acronym: words.map(({ text }) => text[0]).join(''),
    origins,
    compactOrigins: origins.filter((_, i) => i < normalized.length && normalized[i] !== ' '),
  }
}

const CACHE_LIMIT = 20_000
const cache = new Map<string, SearchText>()
export function cachedSearchText(text: string): SearchText {
  let known = cache.get(text)
  if (!known) {
    if (cache.size >= CACHE_LIMIT) cache.clear()
    cache.set(text, (known = normalizeSearchText(text)))
  }
  return known
}

/** Letters added, left out, changed or swapped with their neighbour; null when there are more than the limit. */
export function boundedTypoDistance(a: string, b: string, limit: number): number | null {
  if (Math.abs(a.length - b.length) > limit) return null
  let beforeLast: number[] = []
  let last = Array.from({ length: b.length + 1 }, (_, i) => i)
  for (let i = 1; i <= a.length; i++) {
    const row = [i]
    for (let j = 1; j <= b.length; j++) {
      const same = a[i - 1] === b[j - 1]
      let cost = Math.min(last[j]! + 1, row[j - 1]! + 1, last[j - 1]! + (same ? 0 : 1))
      if (i > 1 && j > 1 && a[i - 1] === b[j - 2] && a[i - 2] === b[j - 1])
        cost = Math.min(cost, beforeLast[j - 2]! + 1)
      row.push(cost)
    }
    if (Math.min(...row) > limit) return null
    ;[beforeLast, last] = [last, row]
  }
  return last[b.length]! <= limit ? last[b.length]! : null
}
