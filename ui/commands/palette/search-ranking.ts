import type { CommandPaletteItem, PaletteFieldKey } from './palette-item.ts'
import {
  askFor,
  BEST_PART_SCORE,
  BEST_SCORE,
  matchText,
  rangesOfMatch,
  takeSearchWords,
} from './search-match.ts'
import {
  type AskedWord,
  cachedSearchText,
  initialOf,
  type NormalizedPaletteText,
  type TextMatch,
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
 * People mostly search for commands. A setting ranks first only if it matches clearly better than by having the name of what it
 * configures.
 */
const SETTING_PENALTY = 40
/** Shortcut settings have the same name as their command, which is the more likely target. */
const KEYS_PENALTY = 40
/** Items with `onlyFor` rank last if the query has none of its words. */
const UNSAID_PENALTY = 1000
const DEFAULT_LIMIT = 24

export interface RankedItem {
  item: CommandPaletteItem
  /** Matched ranges of the displayed texts. */
  ranges: Record<ShownKey, TextRange[]>
}

const WHOLE_BONUS = 25
const IN_ORDER_BONUS = 15

interface PaletteMatch {
  item: CommandPaletteItem
  /** Matches in displayed texts, for highlighting. */
  marks: { key: ShownKey; text: NormalizedPaletteText; word: string; match: TextMatch }[]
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
/** An item with its search texts, highest weight first, so that later ones can often be skipped. */
interface SearchedItem {
  item: CommandPaletteItem
  fields: readonly PaletteSearchField[]
  /** The word that last excluded this item. It is usually still part of the query at the next key press. */
  missed: AskedWord | null
}
const searchedItems = new WeakMap<CommandPaletteItem, SearchedItem>()
function toSearchedItem(item: CommandPaletteItem): SearchedItem {
  let known = searchedItems.get(item)
  if (!known) {
    const { label, description, suffix, search } = item
    const all = Object.entries({ label, description, suffix, ...search?.fields }) as [
      PaletteFieldKey,
      string | readonly (string | undefined)[] | undefined,
    ][]
    const fields = all
      .flatMap(([key, texts]) => [texts].flat().map(text => ({ key, text: text?.trim() })))
      .flatMap(({ key, text }) => (text ? [{ key, text: cachedSearchText(text) }] : []))
      .toSorted((a, b) => WEIGHTS[b.key] - WEIGHTS[a.key])
    searchedItems.set(item, (known = { item, fields, missed: null }))
  }
  return known
}
/** A list of items, prepared for repeated searches. */
interface SearchedList {
  items: readonly CommandPaletteItem[]
  /** Search data by item, created when an item is first scored. */
  searched: (SearchedItem | undefined)[]
  /**
   * First character of each label, 0 for a setting. For a single letter this excludes most items without preparing their texts.
   */
  initials: Uint16Array
}
const searchedLists = new WeakMap<readonly CommandPaletteItem[], SearchedList>()
function toSearchedList(items: readonly CommandPaletteItem[]): SearchedList {
  let known = searchedLists.get(items)
  if (!known) {
    const initials = Uint16Array.from(items, ({ kind, label, search }) => {
      const [first = ''] = [search?.fields?.label ?? label].flat()
      return kind === 'setting' ? 0 : initialOf(first)
    })
    searchedLists.set(items, (known = { items, searched: [], initials }))
  }
  return known
}

/** Text in brackets only explains: "stage" doesn't mean "Undo last commit (keep staged)". */
const isAside = ({ normalized }: NormalizedPaletteText, start: number): boolean =>
  normalized.lastIndexOf(' (', start - 1) >= 0
/** Whether a match is at the start of a word: "card" doesn't mean "Discard". */
const beginsWord = ({ words }: NormalizedPaletteText, { kind, start }: TextMatch): boolean =>
  kind !== 'scattered' && kind !== 'compact' && words.some(word => word.start === start)

function scorePaletteItem(
  searched: SearchedItem,
  query: NormalizedPaletteText,
  words: readonly AskedWord[],
  index: number,
): PaletteMatch | null {
  const { fields, item, missed } = searched
  if (missed && words.includes(missed)) return null
  const marks: PaletteMatch['marks'] = []
  const labelStarts: number[] = []
  let total = 0
  let isLoose = false
  let hasTypo = false
  let isCalledSo = false
  for (let place = 0; place < words.length; place++) {
    const word = words[place]!
    let best: { field: PaletteSearchField; match: TextMatch; value: number } | null = null
    for (const field of fields) {
      const { key, text } = field
      const most = text.compact.length === word.text.length ? BEST_SCORE : BEST_PART_SCORE
      if (best && most + WEIGHTS[key] <= best.value) continue
      const match = matchText(word, place, text)
      // Long hidden texts contain something similar to any word, so only exact matches count.
      if (!match || (key === 'detail' && match.kind !== 'plain')) continue
      const isLabel = key === 'label'
      // Scattered letters count only in names, as they are found in any long text.
      const isGuess = match.kind === 'scattered' && !isLabel
      if (isGuess && key !== 'project') continue
      // Labels weigh more than other texts. Scattered letters in a project's name count only if nothing else matches.
      const value = isGuess
        ? 0
        : (key === 'context' ? Math.min(match.score, BEST_PART_SCORE) : match.score) +
          WEIGHTS[isLabel && isAside(text, match.start) ? 'description' : key] +
          (isLabel && match.kind === 'slip' ? 6 : 0)
      if (!best || value > best.value) best = { field, match, value }
    }
    if (!best) {
      searched.missed = word
      return null
    }
    const { field, match, value } = best
    total += value
    isLoose ||= match.kind === 'scattered'
    hasTypo ||= match.kind === 'slip' || match.kind === 'slips'
    if (SHOWN_KEYS.includes(field.key as ShownKey))
      marks.push({ key: field.key as ShownKey, text: field.text, word: word.text, match })
    if (field.key !== 'label' || isAside(field.text, match.start)) continue
    labelStarts.push(match.start)
    isCalledSo ||= beginsWord(field.text, match)
  }
  let isExact = false
  let holdsWhole = false
  /** The label starts with the query's words. */
  let isBegun = false
  /** The label starts with the query's words, of which the last is incomplete. */
  let isBeginning = false
  for (const { key, text } of fields) {
    const isLabel = key === 'label'
    if (!isLabel && (holdsWhole || words.length < 2)) break
    isExact ||= isLabel && text.compact === query.compact
    if (isLabel && words.length > 1) {
      isBegun ||= `${text.normalized} `.startsWith(`${query.normalized} `)
      isBeginning ||= text.normalized.startsWith(query.normalized)
    }
    const whole = query.normalized.length > 1 ? text.normalized.indexOf(query.normalized) : -1
    if (whole < 0) continue
    holdsWhole ||= !isLabel || !isAside(text, whole)
    if (!isLabel) continue
    const { length } = query.normalized
    const match: TextMatch = { kind: 'plain', score: 0, start: whole, length }
    marks.push({ key, text, word: query.normalized, match })
  }
  const { isForKeys, isPage, onlyFor } = item.search ?? {}
  const isSetting = item.kind === 'setting' && !(isPage && (isExact || isBeginning))
  if (isExact && !isSetting) total += 40
  if (holdsWhole) total += WHOLE_BONUS
  const inOrder = labelStarts.every((start, i) => i === 0 || start >= labelStarts[i - 1]!)
  if (labelStarts.length === words.length && inOrder) total += IN_ORDER_BONUS
  if (isSetting) total -= SETTING_PENALTY * words.length
  if (isForKeys) total -= KEYS_PENALTY * words.length
  const isSaid = ({ text }: AskedWord) => text.length > 1 && ` ${onlyFor}`.includes(` ${text}`)
  if (onlyFor && !isBegun && !words.some(isSaid)) {
    if (!isCalledSo) return null
    total -= UNSAID_PENALTY
  }
  return {
    item,
    marks,
    score: total,
    labelMatches: labelStarts.length,
    // The command ranks before the setting of its shortcut.
    isExact: isExact && !isSetting,
    isLoose,
    hasTypo,
    index,
  }
}

/** Whether a word of the query with at least two letters matches this text. */
export function holdsWordOf(query: string, text: string): boolean {
  const searched = cachedSearchText(text)
  return takeSearchWords(cachedSearchText(query)).some((word, place) => {
    const match = matchText(word, place, searched)
    return match !== null && match.kind !== 'scattered' && word.text.length > 1
  })
}

/** A sample query that runs most of the search code: prefixes, typos and scattered letters. */
const TRIAL = 'te rnu oe'
const TRIED_ITEMS = 2000
const PREPARED_AT_ONCE = 20

/**
 * Prepares items while the browser is idle, so that the first key press isn't delayed. The sample query also makes the browser
 * optimize the search code.
 */
export function prepareInIdleTime(lists: readonly (readonly CommandPaletteItem[])[]): () => void {
  const trials = cachedSearchText(TRIAL).words.map(word => ({
    query: cachedSearchText(word.text),
    words: [askFor(word)],
  }))
  const waiting = lists.filter(list => !searchedLists.has(list))
  let [list, next, tried] = [0, 0, 0]
  function prepare(deadline: IdleDeadline): void {
    while (list < waiting.length && deadline.timeRemaining() > 1) {
      const items = waiting[list]!
      for (const item of items.slice(next, next + PREPARED_AT_ONCE)) {
        const isNew = !searchedItems.has(item)
        const searched = toSearchedItem(item)
        if (isNew && ++tried <= TRIED_ITEMS)
          for (const { query, words } of trials) scorePaletteItem(searched, query, words, 0)
      }
      next += PREPARED_AT_ONCE
      if (next < items.length) continue
      toSearchedList(items)
      list++
      next = 0
    }
    if (list < waiting.length) request = requestIdleCallback(prepare)
  }
  let request = waiting.length ? requestIdleCallback(prepare) : 0
  return () => cancelIdleCallback(request)
}

/** Merges adjacent ranges, and drops single letters. */
function mergeRanges(ranges: readonly TextRange[]): TextRange[] {
  const merged: TextRange[] = []
  for (const { start, end } of ranges.toSorted((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && start <= last.end) last.end = Math.max(last.end, end)
    else merged.push({ start, end })
  }
  return merged.filter(({ start, end }) => end - start > 1)
}

/** Inserts a match into the sorted list of the best ones. */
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

/** Items that match all words of the query, best first; equal ones keep their order. Prepared lists are cached. */
export function searchPaletteLists(
  lists: readonly (readonly CommandPaletteItem[])[],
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
    Number(!!a.item.search?.isFromMenu) - Number(!!b.item.search?.isFromMenu) ||
    Number(!!b.item.search?.isInHand) - Number(!!a.item.search?.isInHand) ||
    Number(!!a.item.disabled) - Number(!!b.item.disabled) ||
    // The command ranks before the setting of its shortcut.
    Number(a.item.kind === 'setting') - Number(b.item.kind === 'setting') ||
    b.labelMatches - a.labelMatches ||
    Number(projectPriorityMatch(b)) - Number(projectPriorityMatch(a)) ||
    Number(!!b.item.pinned) - Number(!!a.item.pinned) ||
    a.item.label.length - b.item.label.length ||
    a.index - b.index
  // Only the best matches are kept, as sorting thousands would take longer than finding them.
  const settings: PaletteMatch[] = []
  const others: PaletteMatch[] = []
  /** Set for a query of one word: once enough labels begin with it, other items can't rank among them. */
  const only = text.words.length === 1 ? text.words[0]!.text : null
  const beginning =
    BEST_PART_SCORE + WEIGHTS.label + IN_ORDER_BONUS + (text.normalized.length > 1 ? WHOLE_BONUS : 0)
  const isHopeless = ({ fields, item }: SearchedItem) =>
    item.kind !== 'setting' && !fields[0]?.text.compact.startsWith(only!)
  const words = takeSearchWords(text)
  const initial = only?.charCodeAt(0)
  let hasEnough = false
  let index = 0
  for (const { initials, items, searched: known } of lists.map(toSearchedList))
    for (let at = 0; at < items.length; at++, index++) {
      if (hasEnough && initials[at] && initials[at] !== initial) continue
      const searched = (known[at] ??= toSearchedItem(items[at]!))
      if (hasEnough && isHopeless(searched)) continue
      const scored = scorePaletteItem(searched, text, words, index)
      if (!scored) continue
      const isSetting = searched.item.kind === 'setting'
      if (isSetting) keepBest(settings, scored, MAX_SETTINGS, comparePaletteMatches)
      else keepBest(others, scored, limit, comparePaletteMatches)
      hasEnough = only !== null && (others[limit - 1]?.score ?? 0) >= beginning
    }
  const ranked = [...others, ...settings].toSorted(comparePaletteMatches)
  // Scattered matches are shown only if there is nothing better.
  const good = ranked.filter(({ isLoose }) => !isLoose)
  // Matches with typos are only shown if no label matches exactly.
  const isNamed = good.some(({ hasTypo, labelMatches }) => !hasTypo && labelMatches === text.words.length)
  const sure = isNamed ? good.filter(({ hasTypo }) => !hasTypo) : good
  return (good.length ? sure : ranked).slice(0, limit).map(({ item, marks }) => {
    // Some search texts differ from the displayed text, so their ranges can't be highlighted.
    const rangesOf = (shown: ShownKey) =>
      mergeRanges(
        marks.flatMap(({ key, match, text: found, word }) =>
          key === shown && item[shown]?.trimStart().startsWith(found.original)
            ? rangesOfMatch(match, word, found)
            : [],
        ),
      )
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

export const searchPaletteItems = (
  items: readonly CommandPaletteItem[],
  query: string,
  options?: Parameters<typeof searchPaletteLists>[2],
): RankedItem[] => searchPaletteLists([items], query, options)
