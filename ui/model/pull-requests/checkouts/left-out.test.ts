/*
 * Pins the exact sentence for one place with local work: empty text when nothing is local,
 * singular or plural commits, and a remedy that mentions committing only when there are
 * uncommitted changes.
 */
import { expect, test } from 'vitest'
import { describeLeftOut } from './left-out.ts'

test.each([
  [0, false, ''],
  [
    1,
    false,
    'Only this computer has 1 commit of fix, which the merge leaves out. Push first to take that along.',
  ],
  [
    0,
    true,
    'Only this computer has uncommitted changes of fix, which the merge leaves out. Commit and push first to take that along.',
  ],
  [
    2,
    true,
    'Only this computer has 2 commits and uncommitted changes of fix, which the merge leaves out. Commit and push first to take that along.',
  ],
])(
  'names the local work that a merge leaves out: %i commits, uncommitted changes %s',
  (localAhead, dirty, text) => {
    expect(describeLeftOut([{ branch: 'fix', localAhead, dirty }])).toBe(text)
  },
)
