import type { CommandPaletteItem, PaletteFieldKey } from './palette-item.ts'
import {
  boundedTypoDistance,
  cachedSearchText,
  countMissing,
  type NormalizedPaletteText,
  type SearchWord,
  type TextRange,
} from './search-text.ts'

const WEIGHTS: Record<PaletteFieldKey, number> = {
  label: 50,
  context: 50,
  suffix: 30,
  project: 30,
  group: 30,
  description: 15,
  path: 10,
  command: 10,
  cwd: 10,
  detail: 10,
}
const SHOWN_KEYS = ['label', 'description', 'suffix'] as const
type ShownKey = (typeof SHOWN_KEYS)[number]
const MAX_SETTINGS = 8
/**
 * Who types a word wants most often to do something. A setting goes first only if it fits clearly better: that its words
 * stand in its label, in this order, isn't enough.
 */
const SETTING_PENALTY = 40
const DEFAULT_LIMIT = 24

export interface RankedItem {
  item: CommandPaletteItem
  /** The parts of the shown texts that were found. */
  ranges: Record<ShownKey, TextRange[]>
}

interface PaletteFieldMatch {
  score: number
  start: number
  /** The letters are only scattered over the text. */
  isLoose?: true
  /** A word like it, not the word itself. */
  isTypo?: true
  /** Asked only of what is shown. */
  getRanges: () => TextRange[]
}
/** The most that a match can score: with all of the text, and with a part of it. */
const BEST_SCORE = 120
const BEST_PART_SCORE = 95
const LOOSE_SCORE = 25
const WHOLE_BONUS = 25
const IN_ORDER_BONUS = 15

function originalRange(origins: readonly number[], start: number, length: number): TextRange[] {
  const first = origins[start]
  const last = origins[start + length - 1]
  return first === undefined || last === undefined ? [] : [{ start: first, end: last + 1 }]
}
/** How many slips of the finger a word may hold. */
const typoBudget = (word: string) => (word.length < 3 ? 0 : word.length < 6 ? 1 : 2)

/** Of each word of a search to the words it was compared with: many texts are made of few words. */
const knownDistances = new Map<SearchWord, Map<string, number | null>>()

function matchTypo(
  asked: SearchWord,
  searched: NormalizedPaletteText,
  isLabel: boolean,
): PaletteFieldMatch | null {
  const { text: word, letters: wanted } = asked
  const budget = typoBudget(word)
  let best: { distance: number; start: number; length: number } | null = null
  if (!budget) return null
  let known = knownDistances.get(asked)
  if (!known) knownDistances.set(asked, (known = new Map()))
  for (const { text, start, letters } of searched.words) {
    if (Math.abs(text.length - word.length) > budget || countMissing(wanted, letters) > budget) continue
    let distance = known.get(text)
    if (distance === undefined) known.set(text, (distance = boundedTypoDistance(text, word, budget)))
    if (distance !== null && (!best || distance < best.distance))
      best = { distance, start, length: text.length }
  }
  if (!best) return null
  const { distance, start, length } = best
  const bonus = isLabel && distance === 1 ? 6 : 0
  return {
    score: 45 + bonus - 12 * distance - Math.min(start, 8),
    start,
    isTypo: true,
    getRanges: () => originalRange(searched.origins, start, length),
  }
}
/** The characters one after the other, with others between them. */
function matchSubsequence(word: string, text: NormalizedPaletteText): PaletteFieldMatch | null {
  const places: number[] = []
  for (const character of word) {
    const place = text.compact.indexOf(character, (places.at(-1) ?? -1) + 1)
    if (place < 0) return null
    places.push(place)
  }
  const skipped = places.at(-1)! - places[0]! - places.length + 1
  // In a long text any letters can be found.
  if (skipped >= LOOSE_SCORE) return null
  return {
    score: LOOSE_SCORE - skipped,
    start: places[0]!,
    isLoose: true,
    getRanges() {
      const { compactOrigins } = text
      return places.flatMap(place => originalRange(compactOrigins, place, 1))
    },
  }
}
/** How well one word of the query fits a text: the first kind that fits counts. */
function matchPaletteField(
  wanted: SearchWord,
  text: NormalizedPaletteText,
  isLabel: boolean,
): PaletteFieldMatch | null {
  // Only a slip of the finger can ask for a letter that isn't there.
  const word = wanted.text
  const missing = countMissing(wanted.letters, text.letters)
  if (missing) return missing > typoBudget(word) ? null : matchTypo(wanted, text, isLabel)
  const { normalized, compact, words, acronym } = text
  const found = (score: number, start: number, length = word.length) => ({
    score: score - (score < BEST_PART_SCORE ? Math.min(start, 15) : 0),
    start,
    getRanges: () => originalRange(text.origins, start, length),
  })
  if (normalized === word || compact === word) return found(BEST_SCORE, 0, normalized.length)
  if (normalized.startsWith(word)) return found(BEST_PART_SCORE, 0)
  const inCompact = compact.indexOf(word)
  if (inCompact === 0)
    return {
      score: BEST_PART_SCORE,
      start: 0,
      getRanges: () => originalRange(text.compactOrigins, 0, word.length),
    }
  const start = words.find(({ text: own }) => own.startsWith(word))?.start
  if (start !== undefined) return found(80, start)
  const inside = normalized.indexOf(word)
  if (inside >= 0) return found(55, inside)
  if (inCompact > 0)
    return {
      score: 55 - Math.min(inCompact, 15),
      start: inCompact,
      getRanges: () => originalRange(text.compactOrigins, inCompact, word.length),
    }
  const typo = matchTypo(wanted, text, isLabel)
  if (typo) return typo
  const initial = acronym.indexOf(word)
  if (initial >= 0)
    return {
      score: acronym === word ? 60 : 40,
      start: initial,
      getRanges() {
        const { origins } = text
        return words
          .slice(initial, initial + word.length)
          .flatMap(own => originalRange(origins, own.start, 1))
      },
    }
  return matchSubsequence(word, text)
}

interface PaletteMatch {
  item: CommandPaletteItem
  /** Where each word was found in what is shown. */
  marks: { key: ShownKey; match: PaletteFieldMatch }[]
  score: number
  labelMatches: number
  isExact: boolean
  isLoose: boolean
  hasTypo: boolean
  index: number
}
interface PaletteSearchField {
  key: PaletteFieldKey
  text: NormalizedPaletteText
}
/** What counts most goes first: the others then seldom have to be looked at. */
const itemFields = new WeakMap<CommandPaletteItem, PaletteSearchField[]>()
function getItemSearchFields(item: CommandPaletteItem): PaletteSearchField[] {
  let known = itemFields.get(item)
  if (!known) {
    const { label, description, suffix, search } = item
    const all = Object.entries({ label, description, suffix, ...search?.fields }) as [
      PaletteFieldKey,
      string | readonly (string | undefined)[] | undefined,
    ][]
    known = all
      .flatMap(([key, texts]) => [texts].flat().map(text => ({ key, text: text?.trim() })))
      .flatMap(({ key, text }) => (text ? [{ key, text: cachedSearchText(text) }] : []))
      .toSorted((a, b) => WEIGHTS[b.key] - WEIGHTS[a.key])
    itemFields.set(item, known)
  }
  return known
}

function scorePaletteItem(
  item: CommandPaletteItem,
  query: NormalizedPaletteText,
  index: number,
): PaletteMatch | null {
  const fields = getItemSearchFields(item)
  const label = fields[0]?.key === 'label' ? fields[0].text : undefined
  // What stands in brackets only explains: "Undo last commit (keep staged)" isn't what "stage" asks for.
  const bracket = label?.normalized.indexOf(' (') ?? -1
  const isAside = (start: number) => bracket >= 0 && start > bracket
  const marks: PaletteMatch['marks'] = []
  const labelStarts: number[] = []
  let total = 0
  let isLoose = false
  let hasTypo = false
  for (const word of query.words) {
    let best: { key: PaletteFieldKey; match: PaletteFieldMatch; value: number } | null = null
    for (const { key, text } of fields) {
      const most = text.compact.length === word.text.length ? BEST_SCORE : BEST_PART_SCORE
      if (best && most + WEIGHTS[key] <= best.value) continue
      const match = matchPaletteField(word, text, key === 'label')
      const weight = match && key === 'label' && isAside(match.start) ? 'description' : key
      const value = match && match.score + WEIGHTS[weight]
      if (match && value !== null && (!best || value > best.value)) best = { key, match, value }
    }
    if (!best) return null
    total += best.value
    isLoose ||= best.match.isLoose === true
    hasTypo ||= best.match.isTypo === true
    if (SHOWN_KEYS.includes(best.key as ShownKey))
      marks.push({ key: best.key as ShownKey, match: best.match })
    if (best.key === 'label' && !isAside(best.match.start)) labelStarts.push(best.match.start)
  }
  const isExact = label?.normalized === query.normalized || label?.compact === query.compact
  if (isExact) total += 40
  const whole = query.normalized.length > 1 ? (label?.normalized.indexOf(query.normalized) ?? -1) : -1
  if (whole >= 0) {
    if (!isAside(whole)) total += WHOLE_BONUS
    const getRanges = () => originalRange(label!.origins, whole, query.normalized.length)
    marks.push({ key: 'label', match: { score: 0, start: whole, getRanges } })
  }
  const inOrder = labelStarts.every((start, i) => i === 0 || start >= labelStarts[i - 1]!)
  if (labelStarts.length === query.words.length && inOrder) total += IN_ORDER_BONUS
  return {
    item,
    marks,
    score: item.kind === 'setting' ? total - SETTING_PENALTY : total,
    labelMatches: labelStarts.length,
    // Who types a command's name wants it to happen, not to change its keys.
    isExact: isExact && item.kind !== 'setting',
    isLoose,
    hasTypo,
    index,
  }
}

/** Touches most of the search: words that begin alike, a slip of the finger, letters that are scattered. */
const TRIAL = 'te rnu oe'
const TRIED_ITEMS = 2000

/**
 * Prepares the search while nothing else is to do, so that the first key doesn't wait for it: the items, and by trying it
 * on some also the code, which the browser makes fast only once it has run for a while.
 */
export function prepareInIdleTime(items: readonly CommandPaletteItem[]): () => void {
  const trials = cachedSearchText(TRIAL).words.map(({ text }) => cachedSearchText(text))
  let next = 0
  const prepare = (deadline: IdleDeadline) => {
    for (; next < items.length && deadline.timeRemaining() > 1; next++)
      if (next >= TRIED_ITEMS) getItemSearchFields(items[next]!)
      else if (!itemFields.has(items[next]!))
        for (const trial of trials) scorePaletteItem(items[next]!, trial, next)
    if (next < items.length) request = requestIdleCallback(prepare)
  }
  let request = requestIdleCallback(prepare)
  return () => cancelIdleCallback(request)
}

/** Touching parts as one; a single letter says nothing. */
function mergeRanges(ranges: readonly TextRange[]): TextRange[] {
  const merged: TextRange[] = []
  for (const { start, end } of ranges.toSorted((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && start <= last.end) last.end = Math.max(last.end, end)
    else merged.push({ start, end })
  }
  return merged.filter(({ start, end }) => end - start > 1)
}

/** Puts one in its place among the best, of which only so many stay. */
function keepBest(
  best: PaletteMatch[],
  next: PaletteMatch,
  limit: number,
  comparePaletteMatches: (a: PaletteMatch, b: PaletteMatch) => number,
): void {
  let at = best.length
  while (at > 0 && comparePaletteMatches(next, best[at - 1]!) < 0) at--
  if (at === limit) return
  best.splice(at, 0, next)
  best.length = Math.min(best.length, limit)
}

/** The items that fit every word of the query, the best first; among equals the order given. */
export function searchPaletteItems(
  items: readonly CommandPaletteItem[],
  query: string,
  { limit = DEFAULT_LIMIT, projectId = null as string | null } = {},
): RankedItem[] {
  const text = cachedSearchText(query)
  const projectPriorityMatch = ({ item }: PaletteMatch) =>
    projectId !== null && item.search?.projectId === projectId
  const comparePaletteMatches = (a: PaletteMatch, b: PaletteMatch) =>
    Number(b.isExact) - Number(a.isExact) ||
    Number(a.isLoose) - Number(b.isLoose) ||
    b.score - a.score ||
    // A key's own row is called much like its command.
    Number(a.item.kind === 'setting') - Number(b.item.kind === 'setting') ||
    b.labelMatches - a.labelMatches ||
    Number(projectPriorityMatch(b)) - Number(projectPriorityMatch(a)) ||
    Number(!!b.item.pinned) - Number(!!a.item.pinned) ||
    a.item.label.length - b.item.label.length ||
    a.index - b.index
  // Thousands may fit: sorting them all would take longer than finding them.
  const settings: PaletteMatch[] = []
  const others: PaletteMatch[] = []
  /** Where enough labels begin with the only word, nothing else can stand among them. */
  const only = text.words.length === 1 ? text.words[0]!.text : null
  const beginning =
    BEST_PART_SCORE + WEIGHTS.label + IN_ORDER_BONUS + (text.normalized.length > 1 ? WHOLE_BONUS : 0)
  const isHopeless = (item: CommandPaletteItem) =>
    only !== null &&
    item.kind !== 'setting' &&
    (others[limit - 1]?.score ?? 0) >= beginning &&
    !getItemSearchFields(item)[0]?.text.compact.startsWith(only)
  knownDistances.clear()
  items.forEach((item, index) => {
    if (isHopeless(item)) return
    const scored = scorePaletteItem(item, text, index)
    if (scored && item.kind === 'setting') keepBest(settings, scored, MAX_SETTINGS, comparePaletteMatches)
    else if (scored) keepBest(others, scored, limit, comparePaletteMatches)
  })
  const ranked = [...others, ...settings].toSorted(comparePaletteMatches)
  // Scattered letters are a guess, for when there is nothing better.
  const good = ranked.filter(({ isLoose }) => !isLoose)
  // So is a word like the one typed, unless nothing is called by that one.
  const isNamed = good.some(({ hasTypo, labelMatches }) => !hasTypo && labelMatches === text.words.length)
  const sure = isNamed ? good.filter(({ hasTypo }) => !hasTypo) : good
  return (good.length ? sure : ranked).slice(0, limit).map(({ item, marks }) => {
    // What is searched may say more than the text that is shown, and its places mean nothing there.
    const rangesOf = (shown: ShownKey) =>
      item.search?.fields?.[shown] === undefined
        ? mergeRanges(marks.flatMap(({ key, match }) => (key === shown ? match.getRanges() : [])))
        : []
    return {
      item,
      ranges: {
        label: rangesOf('label'),
        description: rangesOf('description'),
        suffix: rangesOf('suffix'),
      },
    }
  })
}
