import { afterEach, expect, it } from 'vitest'
import { describeCron, nextCronRun } from './cron-schedule.ts'

const after = new Date(2026, 11, 23, 18, 0, 30)
it.each([
  ['*/5 * * * *', new Date(2026, 11, 23, 18, 5), 'Every 5 minutes'],
  ['0 9 * * MON-FRI', new Date(2026, 11, 24, 9), 'At 9:00 on Monday, Tuesday, Wednesday, Thursday, Friday'],
  ['0 9 * * 7', new Date(2026, 11, 27, 9), 'At 9:00 on Sunday'],
  ['@monthly', new Date(2027, 0, 1), 'At 0:00 on day 1 of the month'],
  ['15 10 29 2 *', new Date(2028, 1, 29, 10, 15), null],
  ['0 0 13 * FRI', new Date(2026, 11, 25), null],
  ['45 * * * * *', new Date(2026, 11, 23, 18, 0, 45), null],
  ['0 0 0 1 1 ? 2020', null, null],
  ['0 0 31 2 *', null, null],
])('%s', (cron, next, words) => {
  expect(nextCronRun(cron, after)).toEqual(next)
  expect(describeCron(cron)).toBe(words)
})

const zone = process.env.TZ
afterEach(() => {
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})
it.each([
  ['30 2 * * *', '2026-03-28T12:00Z', ['2026-03-29T01:00Z', '2026-03-30T00:30Z']],
  ['30 2 * * *', '2026-10-24T12:00Z', ['2026-10-25T00:30Z', '2026-10-26T01:30Z']],
  ['0 * * * *', '2026-10-25T00:00Z', ['2026-10-25T01:00Z', '2026-10-25T02:00Z']],
])('%s is due once a day, and every hour, when clocks change (%s)', (cron, start, expected) => {
  process.env.TZ = 'Europe/Berlin'
  const first = nextCronRun(cron, new Date(start))!
  expect([first, nextCronRun(cron, first)]).toEqual(expected.map(text => new Date(text)))
})
