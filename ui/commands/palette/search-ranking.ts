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
 * Subtracted from the score of a setting, because people mostly look for commands. A setting must match clearly better to come
 * first, not just have the same name.
 */
const SETTING_PENALTY = 40
/** Subtracted from the score of a setting for a shortcut. Its command has the same name, and is more likely to be meant. */
const KEYS_PENALTY = 40
/**
 * Subtracted from items with `onlyFor` if none of those words was typed, and from those that change another project than the active
 * one. They then come last.
 */
const UNSAID_PENALTY = 1000
const DEFAULT_LIMIT = 24

export interface RankedItem {
  item: CommandPaletteItem
  /** Matched parts of the displayed texts, to highlight them. */
  ranges: Record<ShownKey, TextRange[]>
  /** Whether the item changes another project than the active one, and that project's name wasn't typed. */
  isElsewhere?: boolean
}

const WHOLE_BONUS = 25
const IN_ORDER_BONUS = 15

interface PaletteMatch {
  item: CommandPaletteItem
  /** The matches in displayed texts, from which the highlighted parts are computed. */
  marks: { key: ShownKey; text: NormalizedPaletteText; word: string; match: TextMatch }[]
  score: number
  labelMatches: number
  isExact: boolean
  isLoose: boolean
  hasTypo: boolean
  isElsewhere?: boolean
  index: number
}
interface PaletteSearchField {
  key: PaletteFieldKey
  text: NormalizedPaletteText
}
/**
 * An item with the texts in which it is searched. The most important text comes first, so that the others can often be skipped.
 */
interface SearchedItem {
  item: CommandPaletteItem
  fields: readonly PaletteSearchField[]
  /**
   * The word that this item didn't match last time. It is usually still there at the next key press, so the item can be skipped.
   */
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
/** A list of items that was prepared for a search, and can be searched again quickly. */
interface SearchedList {
  items: readonly CommandPaletteItem[]
  /** Search data of each item. It is created when the item is compared for the first time. */
  searched: (SearchedItem | undefined)[]
  /** First character of each label, or 0 for a setting. If only one letter was typed, most items can be skipped by this alone. */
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

/**
 * Whether the match is in brackets, where a label only explains something: "stage" doesn't mean "Undo last commit (keep staged)".
 */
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
      // The long hidden text contains something similar to any word. Only exact matches count there.
      if (!match || (key === 'detail' && match.kind !== 'plain')) continue
      const isLabel = key === 'label'
      // Letters with others between them are found in any long text. They only count in names.
      const isGuess = match.kind === 'scattered' && !isLabel
      if (isGuess && key !== 'project') continue
      // Matches in the label count most. Letters with others between them in a project's name only count if nothing else matches.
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
  /** Whether the label begins with the words that were typed. */
  let isBegun = false
  /** Whether the label begins with the words that were typed, of which the last may be incomplete. */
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
    // A command and the setting of its shortcut have the same name. The command must come first.
    isExact: isExact && !isSetting,
    isLoose,
    hasTypo,
    index,
  }
}

function isElsewhere(
  { kind, paneOpen, search }: CommandPaletteItem,
  words: readonly AskedWord[],
  activeId: string | null,
): boolean {
  const changesProject = !paneOpen && (kind === 'git' || search?.isFromMenu)
  if (!activeId || !changesProject || !search?.projectId || search.projectId === activeId) return false
  const names = [search.fields?.project ?? search.fields?.description].flat()
  return !names.some(
    name => name && words.some(word => matchText(word, 0, cachedSearchText(name))?.kind === 'plain'),
  )
}

/** Whether the text contains a word that was typed. Single letters don't count. */
export function holdsWordOf(query: string, text: string): boolean {
  const searched = cachedSearchText(text)
  return takeSearchWords(cachedSearchText(query)).some((word, place) => {
    const match = matchText(word, place, searched)
    return match !== null && match.kind !== 'scattered' && word.text.length > 1
  })
}

/**
 * A text for a trial search. It runs most of the search code: beginnings of words, typos, and letters with others between them.
 */
const TRIAL = 'te rnu oe'
const TRIED_ITEMS = 2000
const PREPARED_AT_ONCE = 20

/**
 * Prepares items while the browser is idle, so that the first key press isn't delayed. A trial search makes the browser optimise
 * the search code.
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

/** Joins highlighted parts that are next to each other, and drops single letters. */
function mergeRanges(ranges: readonly TextRange[]): TextRange[] {
  const merged: TextRange[] = []
  for (const { start, end } of ranges.toSorted((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && start <= last.end) last.end = Math.max(last.end, end)
    else merged.push({ start, end })
  }
  return merged.filter(({ start, end }) => end - start > 1)
}

/** Inserts a match into the list of the best ones, which is sorted. Drops the last one if there are too many. */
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

/**
 * Returns the items that match all typed words, the best first. Equally good ones keep their order. The prepared lists are
 * cached.
 */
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
    // The command comes before the setting of its shortcut, which has the same name.
    Number(a.item.kind === 'setting') - Number(b.item.kind === 'setting') ||
    b.labelMatches - a.labelMatches ||
    Number(projectPriorityMatch(b)) - Number(projectPriorityMatch(a)) ||
    Number(!!b.item.pinned) - Number(!!a.item.pinned) ||
    a.item.label.length - b.item.label.length ||
    a.index - b.index
  // Only the best matches are kept, as sorting thousands would take longer than finding them.
  const settings: PaletteMatch[] = []
  const others: PaletteMatch[] = []
  /** The typed word, if there is only one. Once enough labels begin with it, the remaining items needn't be compared. */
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
      if (isElsewhere(searched.item, words, projectId))
        Object.assign(scored, { isElsewhere: true, isExact: false, score: scored.score - UNSAID_PENALTY })
      const isSetting = searched.item.kind === 'setting'
      if (isSetting) keepBest(settings, scored, MAX_SETTINGS, comparePaletteMatches)
      else keepBest(others, scored, limit, comparePaletteMatches)
      hasEnough = only !== null && (others[limit - 1]?.score ?? 0) >= beginning
    }
  const ranked = [...others, ...settings].toSorted(comparePaletteMatches)
  // Matches in which the letters aren't together are only shown if there is nothing better.
  const good = ranked.filter(({ isLoose }) => !isLoose)
  // Matches with typos are only shown if no label matches without one.
  const isNamed = good.some(({ hasTypo, labelMatches }) => !hasTypo && labelMatches === text.words.length)
  const sure = isNamed ? good.filter(({ hasTypo }) => !hasTypo) : good
  return (good.length ? sure : ranked).slice(0, limit).map(({ item, marks, isElsewhere }) => {
    // If the searched text differs from the displayed one, its positions don't fit, so nothing is highlighted.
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
      isElsewhere,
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
