/*
 * Checks the next run after a moment, the wording of a schedule and the search for a missed run.
 * Expected times are local in the first and last tables and UTC in the one on clock changes, which
 * sets the time zone itself.
 */
import { afterEach, expect, it } from 'vitest'
import { findDueRun, nextCronRun } from './cron-schedule.ts'
import { describeCron } from './cron-syntax.ts'

/**
 * Months count from 0, so this is Wednesday, 23 December 2026. The 30 seconds tell 18:00:45 from
 * 18:01.
 */
const after = new Date(2026, 11, 23, 18, 0, 30)
// With both day fields set, either is enough: "13 * FRI" gives Friday the 25th. Dates that cannot
// come, such as 31 February, give null.
it.each([
  ['*/5 * * * *', new Date(2026, 11, 23, 18, 5), 'Every 5 minutes'],
  ['* * * * *', new Date(2026, 11, 23, 18, 1), 'Every minute'],
  ['*/90 * * * *', new Date(2026, 11, 23, 19), 'Every hour'],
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
  // Assigning undefined would store the text "undefined" as the zone.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})
// Berlin skips 2:30 on 29 March, so that run comes at 3:00, which is 01:00Z. In October 2:30
// occurs twice and only the first counts.
it.each([
  ['Europe/Berlin', '30 2 * * *', '2026-03-28T12:00Z', ['2026-03-29T01:00Z', '2026-03-30T00:30Z']],
  ['Europe/Berlin', '30 2 * * *', '2026-10-24T12:00Z', ['2026-10-25T00:30Z', '2026-10-26T01:30Z']],
  ['Europe/Berlin', '0 3 * * *', '2026-10-24T12:00Z', ['2026-10-25T02:00Z', '2026-10-26T02:00Z']],
  ['Europe/Berlin', '0 2,14 * * *', '2026-10-24T13:00Z', ['2026-10-25T00:00Z', '2026-10-25T13:00Z']],
  ['Australia/Lord_Howe', '0 2 * * *', '2026-10-03T12:00Z', ['2026-10-03T15:30Z', '2026-10-04T15:00Z']],
  ['Africa/Cairo', '0 0 * * *', '2026-10-29T12:00Z', ['2026-10-29T22:00Z', '2026-10-30T22:00Z']],
  // A schedule for every hour includes both hours when one is repeated.
  ['Europe/Berlin', '0 * * * *', '2026-10-25T00:00Z', ['2026-10-25T01:00Z', '2026-10-25T02:00Z']],
  ['Europe/Berlin', '0 */1 * * *', '2026-10-25T00:00Z', ['2026-10-25T01:00Z', '2026-10-25T02:00Z']],
  ['Europe/Berlin', '0 0-23 * * *', '2026-10-25T00:00Z', ['2026-10-25T01:00Z', '2026-10-25T02:00Z']],
])('in %s "%s" runs the right number of times when clocks change (%s)', (zoneName, cron, start, expected) => {
  process.env.TZ = zoneName
  const first = nextCronRun(cron, new Date(start))!
  // Searching again from the first result shows that a run is not repeated.
  expect([first, nextCronRun(cron, first)]).toEqual(expected.map(text => new Date(text)))
})

it.each([
  ['30 14 * * *', '14:30'],
  ['*/20 * * * *', '13:20'],
  ['15 30 14 * * ?', '14:30'],
  ['0 13 * * *', undefined],
  ['30 14 * * MON-FRI', undefined],
  ['31 14 * * *', undefined],
])('"%s" has first come on a Sunday between 13:00 and 14:30:20 at %s', (cron, first) => {
  // The start is excluded, so "0 13" finds nothing.
  const [since, now] = [new Date(2026, 2, 1, 13), new Date(2026, 2, 1, 14, 30, 20)]
  expect(findDueRun(cron, since.getTime(), now.getTime())?.toTimeString().slice(0, 5)).toBe(first)
})
