/*
 * Checks how equal names are told apart: by a detail where one differs, otherwise by a number.
 * Expected names are listed in the order in which the result map received its keys.
 */
import { expect, test } from 'vitest'
import { distinctNames } from './distinct-names.ts'

test.each<[string, [key: string, name: string, ...details: string[]][], string[]]>([
  ['one of a kind', [['a', 'dev', 'web']], ['dev']],
  [
    'the same thing twice',
    [
      ['a', 'dev', 'web'],
      ['a', 'dev', 'web'],
    ],
    ['dev'],
  ],
  [
    'scripts of two packages',
    [
      ['a', 'dev', 'web'],
      ['b', 'dev', 'api'],
      ['c', 'test', 'api'],
    ],
    ['dev · web', 'dev · api', 'test'],
  ],
  [
    'a script also in a worktree',
    [
      ['a', 'dev', 'web', ''],
      ['b', 'dev', 'web', 'fix'],
    ],
    ['dev', 'dev · fix'],
  ],
  [
    'terminals at one place',
    [
      ['a', 'Shop'],
      ['b', 'Shop'],
      ['c', 'Shop'],
    ],
    ['Shop', 'Shop 2', 'Shop 3'],
  ],
])('names %s', (_, things, names) => {
  // In the worktree case both share the detail `web`, so it is passed over. The next one is empty
  // for the first script, which keeps its plain name, and `fix` for the second.
  const list = things.map(([key, name, ...details]) => ({ key, name, details }))
  expect([...distinctNames(list).values()]).toEqual(names)
})

test('names keep their numbers, and a new one gets the first free number', () => {
  const shop = (key: string) => ({ key, name: 'Shop', details: [] })
  const before = distinctNames(['a', 'b', 'c'].map(shop))
  const after = distinctNames(['a', 'c'].map(shop), before)
  expect([...after.values()]).toEqual(['Shop', 'Shop 3'])
  // `d` tries `Shop`, which `a` holds, and then gets `Shop 2`, free since `b` went away.
  expect(distinctNames(['a', 'c', 'd'].map(shop), after).get('d')).toBe('Shop 2')
})

test('names are numbered separately for each kind', () => {
  const things = ['git', 'terminal', 'terminal'].map((kind, key) => ({
    key: `${key}`,
    kind,
    name: 'Shop',
    details: [],
  }))
  expect([...distinctNames(things).values()]).toEqual(['Shop', 'Shop', 'Shop 2'])
})
