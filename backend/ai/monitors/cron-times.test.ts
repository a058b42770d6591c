/*
 * Checks cron expressions against one fixed local time.
 */
import { expect, test } from 'vitest'
import { matchesCron } from './cron-times.ts'

// A Sunday, 14:30.
const time = new Date(2026, 2, 1, 14, 30)
// The step of 20 fails because 30 leaves a remainder of 10. The 13th passes because Sunday alone
// is enough.
test.each([
  ['30 14 * * *', true],
  ['*/15 9-17 * * *', true],
  ['*/20 * * * *', false],
  ['0 30 14 * * ?', true],
  ['30 14 * * SUN', true],
  ['30 14 * * 7', true],
  ['30 14 * * MON-FRI', false],
  ['30 14 13 * SUN', true],
  ['30 14 1,15 MAR *', true],
  ['@hourly', false],
])('%s names Sunday, the 1st of March, 14:30: %s', (expression, expected) => {
  expect(matchesCron(expression, time)).toBe(expected)
})
