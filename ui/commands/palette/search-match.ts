import {
  type AskedWord,
  boundedTypoDistance,
  countMissing,
  type NormalizedPaletteText,
  type SearchWord,
  type TextMatch,
  type TextRange,
} from './search-text.ts'

/** The highest possible scores: if a word matches a whole text, and if it matches a part. */
export const BEST_SCORE = 120
export const BEST_PART_SCORE = 95
const LOOSE_SCORE = 25

/** Words that must be typed without typos: "fork" doesn't mean "for". */
const SMALL_WORDS = new Set([
  'and',
  'for',
  'from',
  'into',
  'not',
  'that',
  'the',
  'their',
  'this',
  'when',
  'with',
  'your',
])
/** Whether a word is a number, which must be typed exactly: "#200" doesn't mean "#800". */
const isNumber = (word: string) => /^\W?\d+$/.test(word)
/** Returns how many typos are allowed in a word. */
const typoBudget = (word: string) => (word.length < 3 || isNumber(word) ? 0 : word.length < 6 ? 1 : 2)

export const askFor = (word: SearchWord): AskedWord => ({ ...word, distances: new Map() })
let lastWords: readonly AskedWord[] = []
/** Splits the typed text into words. A word that hasn't changed keeps its object, which caches what it matches. */
export function takeSearchWords({ words }: NormalizedPaletteText): readonly AskedWord[] {
  lastWords = words.map((word, at) => (lastWords[at]?.text === word.text ? lastWords[at] : askFor(word)))
  return lastWords
}

function matchTypo(asked: AskedWord, searched: NormalizedPaletteText): TextMatch | null {
  const { distances, text: word, letters: wanted } = asked
  const budget = typoBudget(word)
  if (!budget || countMissing(wanted, searched.letters) > budget) return null
  let best: { distance: number; start: number; length: number } | null = null
  for (const { text, start, letters } of searched.words) {
    if (Math.abs(text.length - word.length) > budget || countMissing(wanted, letters) > budget) continue
    let distance = distances.get(text)
    if (distance === undefined) {
      // If two typos are allowed, the first letter must be right: "settings" doesn't mean "getting".
      const most = text[0] === word[0] ? budget : 1
      distance = SMALL_WORDS.has(text) ? null : boundedTypoDistance(text, word, most)
      distances.set(text, distance)
    }
    if (distance !== null && (!best || distance < best.distance))
      best = { distance, start, length: text.length }
  }
  if (!best) return null
  const { distance, start, length } = best
  const score = 45 - 12 * distance - Math.min(start, 8)
  return { kind: distance === 1 ? 'slip' : 'slips', score, start, length }
}
/** Finds all letters of a word in the right order, even if there are others between them. Returns their positions. */
function findScattered(word: string, compact: string): number[] | null {
  const places: number[] = []
  let place = -1
  for (const character of word) {
    place = compact.indexOf(character, place + 1)
    if (place < 0) return null
    places.push(place)
  }
  return places
}
function matchSubsequence(word: string, { compact }: NormalizedPaletteText): TextMatch | null {
  const places = findScattered(word, compact)
  if (!places) return null
  const skipped = places.at(-1)! - places[0]! - places.length + 1
  // In a long text, any letters can be found somewhere: "sales" doesn't mean "Stop all panes". So only a few others may be
  // between them.
  if (skipped > places.length) return null
  return { kind: 'scattered', score: LOOSE_SCORE - skipped, start: places[0]!, length: word.length }
}

function findMatch(wanted: AskedWord, text: NormalizedPaletteText): TextMatch | null {
  // The typed word has a letter that the text lacks. It can then only match with typos.
  const word = wanted.text
  if (wanted.letters & ~text.letters) return matchTypo(wanted, text)
  const { acronym, compact, normalized, words } = text
  const { length } = word
  const inCompact = compact.indexOf(word)
  if (inCompact >= 0) {
    if (compact.length === length)
      return { kind: 'plain', score: BEST_SCORE, start: 0, length: normalized.length }
    if (normalized.startsWith(word)) return { kind: 'plain', score: BEST_PART_SCORE, start: 0, length }
    if (inCompact === 0) return { kind: 'compact', score: BEST_PART_SCORE, start: 0, length }
    const whole = isNumber(word) ? words.find(({ text: own }) => own === word)?.start : undefined
    if (whole !== undefined) return { kind: 'plain', score: BEST_PART_SCORE, start: whole, length }
    const start = words.find(({ text: own }) => own.startsWith(word))?.start
    if (start !== undefined) return { kind: 'plain', score: 80 - Math.min(start, 15), start, length }
    // Two letters inside a word count little: "ai" doesn't mean "main".
    if (length < 3) return { kind: 'scattered', score: LOOSE_SCORE, start: inCompact, length }
    const inside = normalized.indexOf(word)
    if (inside >= 0) return { kind: 'plain', score: 55 - Math.min(inside, 15), start: inside, length }
    return { kind: 'compact', score: 55 - Math.min(inCompact, 15), start: inCompact, length }
  }
  if (isNumber(word)) return null
  const typo = matchTypo(wanted, text)
  if (typo) return typo
  // If the letters are initials, the first word must be included: "api" doesn't mean "Run all panes in active tab".
  if (acronym.startsWith(word))
    return { kind: 'initials', score: acronym === word ? 60 : 40, start: 0, length }
  return matchSubsequence(word, text)
}
/**
 * Finds a typed word in a text, and tries the best kind of match first. Many items have the same texts, and each key press
 * changes only one word. So each text remembers its last result for the first word, the second word, and so on.
 */
export function matchText(asked: AskedWord, place: number, text: NormalizedPaletteText): TextMatch | null {
  const last = text.answers[place]
  if (last?.asked === asked) return last.match
  // If a word didn't match, it doesn't match either with more letters, except with typos: longer words may have more of them.
  const cannotFit = last?.match === null && asked.text.startsWith(last.asked.text)
  const match = cannotFit ? matchTypo(asked, text) : findMatch(asked, text)
  if (last) {
    last.asked = asked
    last.match = match
  } else text.answers[place] = { asked, match }
  return match
}

const originalRange = (origins: readonly number[], start: number, length: number): TextRange[] => {
  const first = origins[start]
  const last = origins[start + length - 1]
  return first === undefined || last === undefined ? [] : [{ start: first, end: last + 1 }]
}
/** Returns which parts of the original text have matched, to highlight them. Only needed for the few items that are displayed. */
export function rangesOfMatch(
  { kind, length, start }: TextMatch,
  word: string,
  text: NormalizedPaletteText,
): TextRange[] {
  if (kind === 'compact') return originalRange(text.compactOrigins, start, length)
  if (kind === 'scattered') {
    const { compactOrigins } = text
    return (findScattered(word, text.compact) ?? []).flatMap(place => originalRange(compactOrigins, place, 1))
  }
  const { origins } = text
  if (kind !== 'initials') return originalRange(origins, start, length)
  return text.words.slice(start, start + length).flatMap(own => originalRange(origins, own.start, 1))
}
