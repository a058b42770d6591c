/*
 * Checks which moment, if any, readLimitReset takes from an agent's error, against a clock that
 * stands still.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readLimitReset } from './usage-limit.ts'

beforeEach(() => void vi.useFakeTimers({ now: new Date(2027, 0, 31, 22, 30, 20) }))
afterEach(() => void vi.useRealTimers())

const CODEX = 'You’ve hit your usage limit. Upgrade to Pro (https://chatgpt.com/explore/pro) or try again at'

// Clock times are expected one minute later, in local time even if a zone is named; durations are
// added exactly: 22:30:20 plus 5h23m14s is 03:53:34. At 22:30:20, "10:30 PM" still means today,
// but "1:20 PM" has passed and means tomorrow. Null is expected without a reset time, or when the
// wait isn't about a limit.
test.each<[string, Date | null]>([
  ["You've hit your 5-hour limit · resets 11:20pm (UTC)", new Date(2027, 0, 31, 23, 21)],
  ["You've hit your session limit · resets 12am (Asia/Tokyo)", new Date(2027, 1, 1, 0, 1)],
  ["You've hit your weekly limit · resets Feb 2, 9am (UTC)", new Date(2027, 1, 2, 9, 1)],
  // Within the named minute, the limit may still hold.
  [`${CODEX} 10:30 PM.`, new Date(2027, 0, 31, 22, 31)],
  [`${CODEX} 1:20 PM.`, new Date(2027, 1, 1, 13, 21)],
  [`${CODEX} Feb 3rd, 2027 1:20 PM.`, new Date(2027, 1, 3, 13, 21)],
  ['Your quota will reset after 5h23m14s.', new Date(2027, 1, 1, 3, 53, 34)],
  ['Weekly usage limit reached. It will reset in 2 days 3 hours.', new Date(2027, 1, 3, 1, 30, 20)],
  ["You've hit your monthly spend limit · add funds to continue", null],
  ['Request rejected (429) · This request would exceed your rate limit. Please try again later.', null],
  ['The server is restarted. Try again in 5 minutes.', null],
])('%s', (message, time) => {
  expect(readLimitReset({ message, data: undefined })).toBe(time?.getTime() ?? null)
})

test('the time that an agent tells in the field for it counts, whatever the message says', () => {
  const data = { resetsAt: '2027-02-01T09:00:00.000Z' }
  // No minute is added to a time from the field.
  expect(readLimitReset({ message: 'Quota exceeded, resets 3pm', data })).toBe(Date.parse(data.resetsAt))
})
