import { expect, test } from 'vitest'
import { describeLeftOut } from './left-out.ts'

test.each([
  [0, false, ''],
  [1, false, 'fix has 1 commit only on this computer, not in this merge. Push first to take that along.'],
  [
    0,
    true,
    'fix has uncommitted changes only on this computer, not in this merge. Commit and push first to take that along.',
  ],
  [
    2,
    true,
    'fix has 2 commits and uncommitted changes only on this computer, not in this merge. Commit and push first to take that along.',
  ],
])('a merge names what it leaves out: %i commits, uncommitted changes %s', (localAhead, dirty, text) => {
  expect(describeLeftOut([{ branch: 'fix', localAhead, dirty }])).toBe(text)
})
