import { expect, test } from 'vitest'
import { keepPlaces } from './useWorktreeDiffEntries.ts'

const entries = (keys: string) => keys.split(' ').map(key => ({ key }))
test.each([
  [
    'a file that is staged',
    'staged::a unstaged::b unstaged::c',
    'staged::a staged::c unstaged::b',
    'staged::a unstaged::b staged::c',
  ],
  [
    'a part of one',
    'unstaged::a unstaged::b',
    'staged::a unstaged::a unstaged::b',
    'unstaged::a staged::a unstaged::b',
  ],
  [
    'a new one',
    'unstaged::a unstaged::c',
    'unstaged::a unstaged::b unstaged::c',
    'unstaged::a unstaged::b unstaged::c',
  ],
  ['one that is gone', 'staged::a unstaged::b staged::c', 'staged::c unstaged::b', 'unstaged::b staged::c'],
])('%s moves no other', (_, before, now, kept) => {
  expect(keepPlaces(entries(before), entries(now))).toEqual(entries(kept))
})
