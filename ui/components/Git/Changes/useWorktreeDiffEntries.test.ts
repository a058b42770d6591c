/*
 * Checks the order that `keepPlaces` gives to diffs when files are staged, added or gone, with
 * keys alone as entries.
 */
import { expect, test } from 'vitest'
import { keepPlaces } from './useWorktreeDiffEntries.ts'

const entries = (keys: string) => keys.split(' ').map(key => ({ key }))
test.each([
  [
    'staging a file',
    'staged::a unstaged::b unstaged::c',
    'staged::a staged::c unstaged::b',
    'staged::a unstaged::b staged::c',
  ],
  [
    'staging a part of a file',
    'unstaged::a unstaged::b',
    'staged::a unstaged::a unstaged::b',
    'unstaged::a staged::a unstaged::b',
  ],
  [
    'a new file',
    'unstaged::a unstaged::c',
    'unstaged::a unstaged::b unstaged::c',
    'unstaged::a unstaged::b unstaged::c',
  ],
  [
    'a file that is gone',
    'staged::a unstaged::b staged::c',
    'staged::c unstaged::b',
    'unstaged::b staged::c',
  ],
])("%s doesn't move the other files", (_, before, now, kept) => {
  // In the first case `staged::c` takes 2.5 from its unstaged entry at 2, so it stays behind
  // `unstaged::b` at 1.
  expect(keepPlaces(entries(before), entries(now))).toEqual(entries(kept))
})
