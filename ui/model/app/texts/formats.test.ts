import { expect, test, vi } from 'vitest'
import {
  formatClockTime,
  formatCompactCount,
  formatDateTime,
  formatDuration,
  formatTimeLeft,
  humanizeIdentifier,
} from './formats.ts'

const MINUTE = 60_000

test.each([
  [-5, '0s'],
  [59_999, '59s'],
  [MINUTE, '1m'],
  [60 * MINUTE - 1000, '59m 59s'],
  [130 * MINUTE, '2h 10m'],
  [1500 * MINUTE, '25h'],
])('%d ms last %s', (ms, text) => expect(formatDuration(ms)).toBe(text))

test.each([
  [MINUTE - 1, '<1m'],
  [-MINUTE, '<1m'],
  [MINUTE + 59_000, '1m'],
  [1439 * MINUTE, '23h 59m'],
  [1440 * MINUTE, '1d'],
  [1500 * MINUTE, '1d 1h'],
])('%d ms away is %s', (ms, text) => expect(formatTimeLeft(ms, 0)).toBe(text))

test.each([
  [999, '999'],
  [1150, '1.2k'],
  [1250, '1.3k'],
  [9999, '10.0k'],
  [12_345, '12k'],
  [3_420_000, '3.4M'],
])('%d counts as %s', (count, text) => expect(formatCompactCount(count)).toBe(text))

test('identifiers become words, and an invalid date is empty', () => {
  expect(humanizeIdentifier('planReady')).toBe('Plan ready')
  expect(formatDateTime('soon')).toBe('')
  expect(formatDateTime(undefined)).toBe('')
})

test('clock times follow the computer to another time zone', () => {
  const noon = Date.UTC(2026, 0, 5, 12)
  const times = ['Asia/Tokyo', 'America/St_Johns'].map(zone => {
    vi.stubEnv('TZ', zone)
    return `${formatClockTime(noon)}, ${formatDateTime(noon)}`
  })
  vi.unstubAllEnvs()
  expect(times.map(text => text.match(/\d+:\d+/g))).toEqual([
    ['9:00', '9:00'],
    ['8:30', '8:30'],
  ])
})
