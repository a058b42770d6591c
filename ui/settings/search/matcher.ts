/*
 * Finds the settings rows that contain every word of a query, ignoring accents and capitals, and
 * orders them by how well their labels match. The texts of a row are folded once and kept in a
 * module-wide cache, while the query is folded by the same function on each search, so both sides
 * compare alike. Hits are found in the folded text and translated back to positions in the
 * original, which highlighting needs. The resulting list can then be split by page and section.
 */
import type { SettingsSearchEntry } from './entry.ts'

/** A text without accents and capitals. For each character, it knows the position in the original text. */
export interface FoldedText {
  text: string
  /**
   * `starts` and `ends` hold one number for each position in `text`, so the three must grow
   * together.
   */
  starts: number[]
  ends: number[]
}
/** A part of a text. `end` is the position after its last character. */
export type MatchRange = readonly [start: number, end: number]
export interface SettingsSearchMatch {
  entry: SettingsSearchEntry
  labelRanges: readonly MatchRange[]
  descriptionRanges: readonly MatchRange[]
}
export interface SettingsSearchResult {
  matches: readonly SettingsSearchMatch[]
  /** Number of all matches, even those that aren't listed. */
  total: number
  countByTab: Readonly<Record<string, number>>
}
export interface SettingsSearchGroup {
  tab: string
  section: string | null
  matches: SettingsSearchMatch[]
}
export const EMPTY_SEARCH_RESULT: SettingsSearchResult = { matches: [], total: 0, countByTab: {} }

/** Removes accents and capitals from a text. */
export function foldSearchText(original: string): FoldedText {
  const folded: FoldedText = { text: '', starts: [], ends: [] }
  let start = 0
  for (const character of original) {
    const end = start + character.length
    // NFD splits "é" into "e" and a mark, which is then dropped. The result can differ in length
    // from the character, and a lone mark leaves nothing, so positions are noted per folded unit.
    const plain = character.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()
    folded.text += plain
    for (let unit = 0; unit < plain.length; unit++) {
      folded.starts.push(start)
      folded.ends.push(end)
    }
    start = end
  }
  return folded
}
function settingsSearchTerms(query: string): string[] {
  return foldSearchText(query.trim()).text.split(/\s+/).filter(Boolean)
}

/**
 * Returns sorted ranges that neither overlap nor touch. Terms must not be empty: `indexOf` finds
 * an empty text everywhere, so the loop would not end.
 */
export function findSettingsMatchRanges(folded: FoldedText, terms: readonly string[]): MatchRange[] {
  const found: MatchRange[] = []
  for (const term of terms)
    for (let at = folded.text.indexOf(term); at >= 0; at = folded.text.indexOf(term, at + 1))
      found.push([folded.starts[at]!, folded.ends[at + term.length - 1]!])
  const merged: [number, number][] = []
  for (const [start, end] of found.toSorted((a, b) => a[0] - b[0] || a[1] - b[1])) {
    const last = merged.at(-1)
    // `<=` also joins ranges that only touch: "auto" and "matic" in "Automatic" give [0, 4] and
    // [4, 9], which become [0, 9].
    if (last && start <= last[1]) last[1] = Math.max(last[1], end)
    else merged.push([start, end])
  }
  return merged
}

interface FoldedEntry {
  label: FoldedText
  description: FoldedText
  rest: string
}
const foldedEntries = new WeakMap<SettingsSearchEntry, FoldedEntry>()

/** Prepares a settings row for searching. The result is cached, because a row with another text is a new object. */
function foldEntry(entry: SettingsSearchEntry, tabLabel: string): FoldedEntry {
  const known = foldedEntries.get(entry)
  if (known) return known
  const { description = '', keywords = [], label, options = [], section } = entry
  // Terms contain no white space, so joining these texts with line breaks keeps a term from
  // matching across the end of one and the start of the next.
  const texts = [section ?? '', description, ...keywords, ...options.map(option => option.label), tabLabel]
  const folded = {
    label: foldSearchText(label),
    description: foldSearchText(description),
    rest: foldSearchText(texts.join('\n')).text,
  }
  foldedEntries.set(entry, folded)
  return folded
}

export function searchSettingsEntries(
  entries: readonly SettingsSearchEntry[],
  query: string,
  { tabLabels, limit = 50 }: { tabLabels: Readonly<Record<string, string>>; limit?: number },
): SettingsSearchResult {
  const terms = settingsSearchTerms(query)
  if (!terms.length) return EMPTY_SEARCH_RESULT
  const byRank: [SettingsSearchMatch[], SettingsSearchMatch[], SettingsSearchMatch[]] = [[], [], []]
  /** Rows for shortcuts are listed after the others: "dark" means the color scheme, not its shortcut. */
  const keysByRank: typeof byRank = [[], [], []]
  const countByTab: Record<string, number> = {}
  for (const entry of entries) {
    const { description, label, rest } = foldEntry(entry, tabLabels[entry.tab] ?? '')
    if (!terms.every(term => label.text.includes(term) || rest.includes(term))) continue
    const inLabel = terms.filter(term => label.text.includes(term)).length
    // With "auto reveal", the label "Auto reveal" gets 0, "Auto scroll" gets 1 if "reveal" is in
    // its other texts, and "Scroll" gets 2 if both words are only there.
    const rank = inLabel === terms.length ? 0 : inLabel > 0 ? 1 : 2
    ;(entry.command ? keysByRank : byRank)[rank].push({
      entry,
      labelRanges: findSettingsMatchRanges(label, terms),
      descriptionRanges: findSettingsMatchRanges(description, terms),
    })
    countByTab[entry.tab] = (countByTab[entry.tab] ?? 0) + 1
  }
  // Rows of equal rank keep the order of `entries`. The limit is applied after this, so a late row
  // with a good rank isn't cut off and `total` stays complete.
  const matches = [...byRank, ...keysByRank].flat()
  return { matches: matches.slice(0, limit), total: matches.length, countByTab }
}

/**
 * Groups come in the order of their first match, so the best match leads. Rows of one section end
 * up together even if rows of other sections lie between them.
 */
export function groupSettingsMatches(matches: readonly SettingsSearchMatch[]): SettingsSearchGroup[] {
  const groups = new Map<string, SettingsSearchGroup>()
  for (const match of matches) {
    const { section, tab } = match.entry
    const key = `${tab}\n${section ?? ''}`
    const group = groups.get(key)
    if (group) group.matches.push(match)
    else groups.set(key, { tab, section, matches: [match] })
  }
  return [...groups.values()]
}
