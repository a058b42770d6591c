import { expect, test } from 'vitest'
import type { PaletteItem } from './palette-item.ts'
import { searchPaletteItems } from './search-ranking.ts'

const item = (label: string, extra: Partial<PaletteItem> = {}): PaletteItem => ({
  id: label,
  icon: '',
  label,
  ...extra,
})
const items = [
  item('Open Settings', { description: 'Open the settings window' }),
  item('Open'),
  item('Theme', { isSetting: true, description: 'Settings › Appearance' }),
  item('Toggle theme', { isSetting: true, isKeySetting: true, description: 'Settings › Keys' }),
  item('Colours', { isSetting: true, fields: { context: 'Settings Appearance theme' } }),
  item('git status', { projectId: 'b' }),
  item('dev', { suffix: 'web-app / frontend', projectId: 'a' }),
  item('dev', { suffix: 'api', projectId: 'b' }),
  item('Café menu'),
]
const find = (query: string, projectId?: string) =>
  searchPaletteItems(items, query, { projectId }).map(({ item: { label, suffix } }) => suffix ?? label)

test.each([
  ['open', ['Open', 'Open Settings']],
  ['opn sett', ['Open Settings']],
  ['stteings', ['Open Settings']],
  ['os', ['Open Settings']],
  ['settings theme', ['Theme', 'Colours', 'Toggle theme']],
  ['gti', ['git status']],
  ['cafe', ['Café menu']],
  ['webapp dev', ['web-app / frontend']],
  ['zzz', []],
])('%s', (query, found) => expect(find(query).slice(0, found.length || 9)).toEqual(found))

test('of equal items the one of the project at hand comes first', () => {
  expect(find('dev', 'b')).toEqual(['api', 'web-app / frontend'])
})
test('what was found is marked in the text that is shown', () => {
  const marked = (query: string) => {
    const { item: found, ranges } = searchPaletteItems(items, query)[0]!
    return ranges.label.map(({ start, end }) => found.label.slice(start, end))
  }
  expect([marked('sett'), marked('café'), marked('os')]).toEqual([['Sett'], ['Café'], ['O', 'S']])
})
