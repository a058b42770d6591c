/*
 * Checks which snooze times are offered at different moments of a week and how the end of a snooze
 * is worded. Moments are built and shown in local time, so the cases name no time zone.
 */
import { expect, test } from 'vitest'
import { buildSnoozePresets, formatSnoozeUntil } from './snooze-presets.ts'

/**
 * Months count from 0, so 11 is December.
 */
const at = (day: number, hour: number) => new Date(2025, 11, day, hour).getTime()
const labels = (now: number, kind: 'aiPlan' | 'prMerged' = 'prMerged') =>
  buildSnoozePresets({ kind }, now).map(({ timeLabel }) => timeLabel)

// At 18:00 sharp the evening has already begun, so tomorrow's is offered instead. On a Sunday,
// tomorrow and next week are the same Monday and both stay. At 23:00, one hour ahead is another
// day and needs a date.
test.each([
  ['a Wednesday noon', at(17, 12), ['13:00', '18:00', 'Thu 18 Dec · 09:00', 'Mon 22 Dec · 09:00']],
  ['six sharp', at(17, 18), ['19:00', 'Thu 18 Dec · 09:00', 'Thu 18 Dec · 18:00', 'Mon 22 Dec · 09:00']],
  ['a Sunday', at(21, 12), ['13:00', '18:00', 'Mon 22 Dec · 09:00', 'Mon 22 Dec · 09:00']],
  ['a Monday', at(22, 8), ['09:00', '18:00', 'Tue 23 Dec · 09:00', 'Mon 29 Dec · 09:00']],
  [
    'late at night',
    at(17, 23),
    ['Thu 18 Dec · 00:00', 'Thu 18 Dec · 09:00', 'Thu 18 Dec · 18:00', 'Mon 22 Dec · 09:00'],
  ],
])('on %s, the presets are in the future and in order', (_, now, expected) =>
  expect(labels(now)).toEqual(expected),
)

test('only items of threads can be snoozed until the next reply, and the row shows the end', () => {
  expect(buildSnoozePresets({ kind: 'aiPlan' }, at(17, 12)).at(-1)).toEqual({
    label: 'Next reply',
    options: { untilChange: true },
  })
  const until = (untilMs: number | null) =>
    formatSnoozeUntil({ occurrence: '1', untilMs, untilChange: !untilMs }, at(17, 12))
  expect([until(null), until(at(17, 18)), until(at(18, 9))]).toEqual([
    'Until it changes',
    '18:00',
    'Thu 09:00',
  ])
})
