/*
 * Checks the two ways the stored inbox state gets smaller: reading it drops invalid values and
 * surplus entries, and pruning drops marks of items that are gone. The pruning test feeds its
 * input through the reader first, so its fixtures must be valid stored values.
 */
import { expect, test } from 'vitest'
import { normalizeInboxTriage, pruneInboxTriage } from './triage-state.ts'

/**
 * It is 15:00 local time, so an hour ago is still today, while 16 or 20 hours ago is the day
 * before. Moving this time changes which marks count as today's.
 */
const now = new Date(2026, 5, 17, 15).getTime()
const hours = (count: number) => now - count * 3_600_000

test('invalid stored values are dropped', () => {
  const snooze = { occurrence: '1', untilMs: now + 1, untilChange: false }
  const resolution = {
    occurrence: '1',
    kind: 'aiPlan',
    title: '',
    projectId: null,
    reason: 'allowed',
    atMs: now,
  }
  const triage = normalizeInboxTriage(
    {
      open: 'yes',
      filter: 'nonsense',
      kindFilter: ['aiPlan', 'toString', 'aiPlan', 3],
      seen: { a: '1', b: 2 },
      done: { gone: { occurrence: '', atMs: 5 }, bad: { occurrence: '1', atMs: -1 } },
      firstSeen: { a: { occurrence: '', atMs: 5 } },
      snoozed: { a: snooze, never: { ...snooze, untilMs: null }, broken: { ...snooze, untilMs: NaN } },
      resolved: {
        a: resolution,
        yesterday: { ...resolution, atMs: hours(16) },
        odd: { ...resolution, reason: 'constructor' },
      },
    },
    now,
  )
  // Only a literal `true` opens the inbox, so 'yes' doesn't. 'toString' is refused because kinds
  // are looked up as own properties, and the repeated kind is kept once.
  expect(triage).toMatchObject({ open: false, filter: 'needsYou', kindFilter: ['aiPlan'], firstSeen: {} })
  expect(triage.seen).toEqual({ a: '1' })
  expect(triage.done).toEqual({ gone: { occurrence: '', atMs: 5 } })
  expect(Object.keys(triage.snoozed)).toEqual(['a'])
  expect(Object.keys(triage.resolved)).toEqual(['a'])
  expect(normalizeInboxTriage(null, now)).toMatchObject({ groupBy: 'urgency', sort: 'newest', done: {} })
})

test('the lists have a maximum length, and the oldest entries are dropped first', () => {
  const marks = (from: number, to: number) =>
    Object.fromEntries(Array.from({ length: to - from }, (_, i) => [`k${from + i}`, from + i]))
  const firstSeen = Object.fromEntries(
    Object.entries(marks(1, 601)).map(([key, atMs]) => [key, { occurrence: '1', atMs }]),
  )
  // These entries carry no time of their own, so their rank comes from `firstSeen`: of k1 to k600,
  // the 100 oldest, k1 to k100, must go.
  const seen = Object.fromEntries(Object.keys(firstSeen).map(key => [key, '1']))
  const triage = normalizeInboxTriage({ firstSeen, seen }, now)
  expect(Object.keys(triage.seen)).toHaveLength(500)
  expect(triage.seen).not.toHaveProperty('k100')
  expect(triage.firstSeen).toHaveProperty('k101')
})

test('marks of removed items are dropped, except for unloaded ones and items done today', () => {
  const mark = (atMs: number, occurrence = '1') => ({ occurrence, atMs })
  const before = normalizeInboxTriage(
    {
      done: {
        here: mark(5),
        unknown: mark(5),
        today: mark(hours(1)),
        yesterday: mark(hours(20)),
        emptied: mark(hours(20), ''),
      },
      seen: { here: '1', unknown: '1', today: '1' },
    },
    now,
  )
  const after = pruneInboxTriage(before, {
    isPresent: key => key === 'here',
    isLoaded: key => key !== 'unknown',
    nowMs: now,
  })
  // `today` is gone but was done an hour ago, so its mark stays with an emptied occurrence.
  // `unknown` stays because its source isn't loaded. The exception for today applies to `done`
  // alone, so `seen` loses that key.
  expect(after.done).toEqual({ here: mark(5), unknown: mark(5), today: mark(hours(1), '') })
  expect(after.seen).toEqual({ here: '1', unknown: '1' })
})
