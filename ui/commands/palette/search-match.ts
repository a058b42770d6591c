import {
  type AskedWord,
  boundedTypoDistance,
  countMissing,
  type NormalizedPaletteText,
  type SearchWord,
  type TextMatch,
  type TextRange,
} from './search-text.ts'

/** Highest possible scores: for a match of the whole text, and of a part. */
export const BEST_SCORE = 120
export const BEST_PART_SCORE = 95
const LOOSE_SCORE = 25

/** Words that are never matched with typos: "fork" doesn't mean "for". */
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
/** Numbers must match exactly: "#200" doesn't mean "#800". */
const isNumber = (word: string) => /^\W?\d+$/.test(word)
/** How many typos are allowed in a word. */
const typoBudget = (word: string) => (word.length < 3 || isNumber(word) ? 0 : word.length < 6 ? 1 : 2)

export const askFor = (word: SearchWord): AskedWord => ({ ...word, distances: new Map() })
let lastWords: readonly AskedWord[] = []
/** Splits a query into words. Unchanged words keep their object, and with it their cached matches. */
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
      // With two typos the first letter must match: "settings" doesn't mean "getting".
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
/** Positions of the characters in order, with others between them. */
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
  // Any letters can be found in a long text: "sales" doesn't mean "Stop all panes".
  if (skipped > places.length) return null
  return { kind: 'scattered', score: LOOSE_SCORE - skipped, start: places[0]!, length: word.length }
}

function findMatch(wanted: AskedWord, text: NormalizedPaletteText): TextMatch | null {
  // The query has a letter that the text lacks, so only a match with typos is possible.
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
    // "ai" doesn't mean "main".
    if (length < 3) return { kind: 'scattered', score: LOOSE_SCORE, start: inCompact, length }
    const inside = normalized.indexOf(word)
    if (inside >= 0) return { kind: 'plain', score: 55 - Math.min(inside, 15), start: inside, length }
    return { kind: 'compact', score: 55 - Math.min(inCompact, 15), start: inCompact, length }
  }
  if (isNumber(word)) return null
  const typo = matchTypo(wanted, text)
  if (typo) return typo
  // Initials match from the first word on: "api" doesn't mean "Run all panes in active tab".
  if (acronym.startsWith(word))
    return { kind: 'initials', score: acronym === word ? 60 : 40, start: 0, length }
  return matchSubsequence(word, text)
}
/**
 * Matches one word of the query against a text. Kinds of matches are tried from the best to the worst. Many items share their
 * texts, and each key press changes only one word, so a text caches its last result for each word position.
 */
export function matchText(asked: AskedWord, place: number, text: NormalizedPaletteText): TextMatch | null {
  const last = text.answers[place]
  if (last?.asked === asked) return last.match
  // If a word didn't match, a longer one can only match with typos, as it may allow one more.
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
/** The matched ranges of the original text. Computed only for the few displayed items. */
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
