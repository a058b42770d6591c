/*
 * Checks how two edits of the same draft are merged, given the text they both started from.
 */
import { expect, test } from 'vitest'
import { mergeDraftTexts } from './merge-drafts.ts'

// Insertions at the same place are both kept, with `own` first: 'alpha' and 'one' give 'alphaone'.
// An identical insertion on both sides is taken once, as with 'aaa'. If `other` was emptied, only
// what `own` added remains.
test.each([
  { before: 'say ', own: 'say alpha', other: 'say one', both: 'say alphaone' },
  { before: 'say one', own: 'say one two', other: 'say alphaone', both: 'say alphaone two' },
  {
    before: 'say alphaone',
    own: 'say alpha betaone',
    other: 'say alphaone two',
    both: 'say alpha betaone two',
  },
  {
    before: 'Fix the prices',
    own: 'Fix prices',
    other: 'Fix the prices and the tax',
    both: 'Fix prices and the tax',
  },
  { before: 'Fix the prices', own: 'Fix the taxes', other: 'Fix the totals', both: 'Fix the taxtotals' },
  { before: 'sent', own: 'sent and more', other: '', both: ' and more' },
  { before: 'aa', own: 'aaa', other: 'aaa', both: 'aaa' },
])('“$before”, edited to “$own” and “$other”, is merged to “$both”', ({ before, both, other, own }) => {
  expect(mergeDraftTexts(before, own, other)).toBe(both)
})
