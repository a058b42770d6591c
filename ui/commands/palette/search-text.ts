export interface SearchWord {
  text: string
  start: number
  letters: number
}
export interface AskedWord extends SearchWord {
  /** Caches how many typos this word is away from others, because many texts contain the same words. */
  distances: Map<string, number | null>
}
/**
 * How a word was found: exactly, across spaces, by initials, with one typo ("slip") or two, or with other letters between its
 * own.
 */
type MatchKind = 'plain' | 'compact' | 'initials' | 'slip' | 'slips' | 'scattered'
export interface TextMatch {
  kind: MatchKind
  score: number
  start: number
  length: number
}
export interface TextRange {
  start: number
  end: number
}

/** Returns a bit mask of the letters that a text contains. All other characters share a few bits. */
function lettersOf(text: string): number {
  let letters = 0
  for (let at = 0; at < text.length; at++) {
    const letter = text.charCodeAt(at) - 97
    letters |= 1 << (letter >= 0 && letter < 26 ? letter : 26 + (Math.abs(letter) % 6))
  }
  return letters
}
/** Counts the letters that a word has and a text lacks. There may be more, as the masks don't count repeated letters. */
export function countMissing(wanted: number, present: number): number {
  let count = 0
  for (let missing = wanted & ~present; missing; missing &= missing - 1) count++
  return count
}

/** Characters that separate words. The dot "·" in names of tabs is one, because nobody types it. */
const SEPARATOR = /[\s/\\._:·-]/

/** Converts a character to lower case and removes its accent. Separators become a space. */
function simplify(character: string): string {
  if (SEPARATOR.test(character)) return ' '
  const lower = character.toLowerCase()
  return character < '\u0080' ? lower : lower.normalize('NFD').replace(/[\u0300-\u036f]/g, '')
}
/** The results of `simplify` for ASCII characters, computed in advance. */
const SIMPLE = Array.from({ length: 128 }, (_, code) => simplify(String.fromCharCode(code)))

const isCapital = (code: number) => code >= 65 && code <= 90
const isSmallOrDigit = (code: number) => (code >= 97 && code <= 122) || (code >= 48 && code <= 57)

/** Normalizes a text for searching. If `origins` is given, it gets the original position of each character. */
function simplifyText(original: string, origins?: number[]): string {
  let simple = ''
  let isParted = true
  for (let at = 0; at < original.length; at++) {
    const code = original.charCodeAt(at)
    if (!isParted && isCapital(code) && isSmallOrDigit(original.charCodeAt(at - 1))) {
      simple += ' '
      origins?.push(at)
      isParted = true
    }
    const plain = SIMPLE[code] ?? simplify(original[at]!)
    if (!plain || (isParted && plain === ' ')) continue
    simple += plain
    isParted = plain === ' '
    if (origins) for (let i = 0; i < plain.length; i++) origins.push(at)
  }
  return simple.trimEnd()
}
/** Returns the code of the first character after normalizing, or 0 if there is none. */
export function initialOf(original: string): number {
  for (let at = 0; at < original.length; at++) {
    const plain = SIMPLE[original.charCodeAt(at)] ?? simplify(original[at]!)
    if (plain && plain !== ' ') return plain.charCodeAt(0)
  }
  return 0
}
function splitWords(normalized: string): SearchWord[] {
  const words: SearchWord[] = []
  let start = 0
  for (const text of normalized ? normalized.split(' ') : []) {
    words.push({ text, start, letters: lettersOf(text) })
    start += text.length + 1
  }
  return words
}
/** A text as it is searched. "openSettings", "open-settings" and "Öpen settings" are equal. */
export class NormalizedPaletteText {
  readonly normalized: string
  /** The normalized text without spaces. */
  readonly compact: string
  readonly words: readonly SearchWord[]
  readonly letters: number
  readonly acronym: string
  /** Last matches of the text, for the first typed word, the second one, and so on. */
  readonly answers: { asked: AskedWord; match: TextMatch | null }[] = []

  constructor(readonly original: string) {
    this.normalized = simplifyText(original)
    this.words = splitWords(this.normalized)
    this.compact = this.words.length > 1 ? this.normalized.replaceAll(' ', '') : this.normalized
    let acronym = ''
    let letters = 0
    for (const word of this.words) {
      acronym += word.text[0]!
      letters |= word.letters
    }
    this.acronym = acronym
    this.letters = letters | (this.words.length > 1 ? lettersOf(' ') : 0)
  }

  /**
   * The original position of each normalized character. Computed when needed, which is only for the few items that are displayed.
   */
  get origins(): number[] {
    const origins: number[] = []
    simplifyText(this.original, origins)
    return origins
  }
  get compactOrigins(): number[] {
    return this.origins.filter((_, i) => i < this.normalized.length && this.normalized[i] !== ' ')
  }
}

const CACHE_LIMIT = 20_000
const paletteTextCache = new Map<string, NormalizedPaletteText>()
export function cachedSearchText(text: string): NormalizedPaletteText {
  let known = paletteTextCache.get(text)
  if (!known) {
    if (paletteTextCache.size >= CACHE_LIMIT) paletteTextCache.clear()
    paletteTextCache.set(text, (known = new NormalizedPaletteText(text)))
  }
  return known
}

/**
 * Counts the typos between two words: letters that were added, left out, changed or swapped. Null if there are more than `limit`.
 */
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
