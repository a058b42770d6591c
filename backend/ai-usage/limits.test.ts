import { expect, test } from 'vitest'
import { keepResetTimes } from './limits.ts'

test('a slightly different reset time counts as the same, and a new one replaces it', () => {
  const week = (resetsAtMs: number | null) => [
    { id: 'primary', label: 'Weekly', kind: 'plan' as const, usedPercent: 97, resetsAtMs },
  ]
  const told = (known: number | null, now: number | null) =>
    keepResetTimes(week(known), week(now))[0]!.resetsAtMs
  expect(told(9_000_000, 9_000_731)).toBe(9_000_000)
  expect(told(9_000_000, 27_000_000)).toBe(27_000_000)
  expect(told(null, 9_000_000)).toBe(9_000_000)
})
