/*
 * Tests the search over settings rows: how text is folded, how hits become highlight ranges, how
 * matches are ranked and how they are counted past the limit. The small helpers make rows that all
 * lie on the page "general", so a case states only the details it is about.
 */
import { describe, expect, it } from 'vitest'
import type { SettingsSearchEntry } from './entry.ts'
import { findSettingsMatchRanges, foldSearchText, searchSettingsEntries } from './matcher.ts'

const entry = (label: string, more: Partial<SettingsSearchEntry> = {}): SettingsSearchEntry => ({
  id: label,
  tab: 'general',
  section: null,
  label,
  ...more,
})
const search = (entries: SettingsSearchEntry[], query: string) =>
  searchSettingsEntries(entries, query, { tabLabels: { general: 'General' } })

describe('the search over settings', () => {
  it('matches accented and capital letters, and highlights the original text', () => {
    const [match] = search([entry('My Résumé')], 'RESUME').matches
    expect(match!.labelRanges).toEqual([[3, 9]])
    // The emoji takes two positions in a JavaScript string, so the first "a" is at 2. "aa" is
    // found at 2 and at 3, and the overlapping [2, 4] and [3, 5] become one range.
    expect(findSettingsMatchRanges(foldSearchText('😀aaa'), ['aa'])).toEqual([[2, 5]])
  })

  it('ranks matches in labels first', () => {
    const entries = [
      entry('Scroll', { description: 'auto reveal' }),
      entry('Auto scroll', { keywords: ['reveal'] }),
      entry('Auto reveal'),
      entry('Other'),
    ]
    const found = search(entries, ' auto  reveal ').matches.map(match => match.entry.label)
    expect(found).toEqual(['Auto reveal', 'Auto scroll', 'Scroll'])
    expect(search(entries, '  ').total).toBe(0)
  })

  it('ranks settings before shortcuts', () => {
    // With "dark" in its label this row would win on rank alone. Its command puts it after
    // "Colors", which matches only by a keyword.
    const key = entry('Toggle dark theme', {
      command: { id: 'toggleColorScheme' } as SettingsSearchEntry['command'],
    })
    const entries = [key, entry('Colors', { keywords: ['dark mode'] })]
    expect(search(entries, 'dark').matches.map(match => match.entry.label)).toEqual(['Colors', key.label])
  })

  it('counts the matches beyond the limit', () => {
    const many = Array.from({ length: 120 }, (_, index) => entry(`Row ${index}`))
    const { countByTab, matches, total } = search(many, 'row')
    expect([matches.length, total, countByTab.general]).toEqual([50, 120, 120])
  })
})
