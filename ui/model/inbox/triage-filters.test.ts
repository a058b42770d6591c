/*
 * Pins down when a recorded mark still covers an inbox item, and how that splits items between the
 * active and snoozed lists. The last test checks the kind derived from a thread's pending requests
 * and its unread badge.
 */
import { expect, test } from 'vitest'
import { inboxKindOfThread } from './item-kinds.ts'
import { activeInboxItems, sameOccurrence, snoozedInboxItems } from './triage-filters.ts'

test.each([
  ['["a"]', '["a","b"]', true],
  ['["a","c"]', '["a","b"]', false],
  ['[]', '["a"]', false],
  ['[]', '[]', true],
  ['13', '12', false],
  ['12', '12', true],
  ['12', undefined, false],
])('%s is covered by the recorded %s: %s', (current, recorded, same) =>
  expect(sameOccurrence(current, recorded)).toBe(same),
)

test('an item is active unless it is done or currently snoozed', () => {
  const keys = ['new', 'done', 'later', 'past', 'untilChange', 'never']
  const items = keys.map(key => ({ key, occurrence: '1' }))
  const snooze = (untilMs: number | null, untilChange = false) => ({ occurrence: '1', untilMs, untilChange })
  // The mark on `new` records occurrence 0 while the item is at 1, so it no longer hides the item.
  // The snooze `never` has neither a time nor a change to wait for, so it doesn't count. `done`
  // also has a running snooze, but being done keeps it out of both lists.
  const triage = {
    done: { done: { occurrence: '1' }, new: { occurrence: '0' } },
    snoozed: {
      done: snooze(20),
      later: snooze(20),
      past: snooze(5),
      untilChange: snooze(null, true),
      never: snooze(null),
    },
  }
  const named = (list: { key: string }[]) => list.map(({ key }) => key)
  expect(named(activeInboxItems(items, triage, 10))).toEqual(['new', 'past', 'never'])
  expect(named(snoozedInboxItems(items, triage, 10))).toEqual(['later', 'untilChange'])
})

test('the item of a thread shows its most urgent request', () => {
  const pending = (...kinds: string[]) => ({
    pending: kinds.map(kind => ({ kind })),
    unreadBadge: 'completion',
  })
  expect(inboxKindOfThread(pending('plan', 'question'))).toBe('aiQuestion')
  expect(inboxKindOfThread(pending('agentCall'))).toBe('aiCompletion')
  expect(inboxKindOfThread({ pending: [], unreadBadge: null })).toBeNull()
})
