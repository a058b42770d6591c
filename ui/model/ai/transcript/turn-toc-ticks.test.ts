/*
 * Checks the cut, fading and width of the ticks with fixed numbers.
 */
import { expect, it } from 'vitest'
import { shownTicks, tocMarkOpacity, tickWidth } from './turn-toc-ticks.ts'

it('shows the latest turns that fit, and fades out at the top when older ones are left out', () => {
  const turns = Array.from({ length: 12 }, (_, i) => i)
  expect(shownTicks(turns, 95)).toEqual(turns.slice(-9))
  expect(shownTicks(turns, 0)).toEqual(turns)
  expect([0, 1, 2, 3, 4].map(i => tocMarkOpacity(i, true))).toEqual([0.2, 0.4, 0.6, 0.8, 1])
  expect(tocMarkOpacity(0, false)).toBe(1)
})

it('grows the ticks near the pointer', () => {
  // The pointer at 2.5 is the centre of tick 2, which gets 8 + 10. Tick 3 is 1 away: 8 + 10 ×
  // 0.71² rounds to 13.
  expect([2, 3, 6].map(i => tickWidth(i, false, 2.5))).toEqual([18, 13, 8])
  expect(tickWidth(0, true, null)).toBe(13)
})
