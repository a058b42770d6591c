/*
 * Checks how threads, failed scripts and usage windows become inbox items. The focus is on the
 * occurrence, which has to change when a subject needs attention again, and on the cases that must
 * give no item. Small builders fill in the fields that a case doesn't care about, so each row
 * shows just what matters for its result.
 */
import type { AiThreadSummary, PendingSummary } from '@shared/ai/thread-summary.ts'
import { expect, test } from 'vitest'
import { buildScriptFailedItem } from './script-items.ts'
import { buildThreadInboxItems } from './thread-items.ts'
import { buildUsageLimitItems } from './usage-items.ts'

/**
 * The key is itself a JSON text. A thread's occurrence is a JSON list of such keys, which is why
 * the expected strings contain escaped quotes.
 */
const pending = (kind: string, requestId: string) =>
  ({ kind, requestId, key: JSON.stringify([kind, requestId]), preview: '', createdAtMs: 0 }) as PendingSummary
/**
 * By default the thread has nothing to report. `more` is spread last so that a row can replace
 * defaults such as `archived` or `pending`.
 */
const thread = (more: object) =>
  ({
    threadId: 't',
    title: 'Mend it',
    purpose: 'default',
    archived: false,
    pending: [],
    ...more,
  }) as unknown as AiThreadSummary
const describeItems = (more: object) =>
  buildThreadInboxItems(thread(more), () => 'shop').map(({ kind, occurrence, bucket }) => [
    kind,
    occurrence,
    bucket,
  ])

// In the first row, the permission wins although the question came earlier, both keys appear in
// sorted order, and the agent call is left out. Without a turn id and a time, a completion falls
// back to the thread id 't'. The last two threads do have something to report but are excluded as
// a whole.
test.each([
  [
    { pending: [pending('question', 'q'), pending('permission', 'p'), pending('agentCall', 'c')] },
    [['aiPermission', String.raw`["[\"permission\",\"p\"]","[\"question\",\"q\"]"]`, 'needsYou']],
  ],
  [{ pending: [pending('agentCall', 'c')] }, []],
  [{ pending: [pending('nextStep', 'n')] }, [['aiNextStep', 'n', 'needsYou']]],
  [
    { unreadBadge: 'completion', lastTurnId: 'a9', lastTurnCompletedAtMs: 7 },
    [['aiCompletion', 'a9', 'update']],
  ],
  [
    { unreadBadge: 'completion', lastTurnId: null, lastTurnCompletedAtMs: null },
    [['aiCompletion', 't', 'update']],
  ],
  [
    { agentNotification: { id: 'n1', title: 'Look', urgency: 'high', createdAtMs: 7 } },
    [['aiNotification', 'n1', 'needsYou']],
  ],
  [{ unreadBadge: 'completion', archived: true }, []],
  [{ pending: [pending('question', 'q')], link: { kind: 'gitCommitSplit' } }, []],
])('a thread with %j has the items %j', (more, expected) => expect(describeItems(more)).toEqual(expected))

test('a new failure of a script is a new occurrence, and a failure without a time has no inbox item yet', () => {
  const item = (...times: string[]) =>
    buildScriptFailedItem({
      leafId: 's',
      label: 'test',
      projectId: 'shop',
      statuses: times.map((updatedAt, i) => ({
        key: `s${i}`,
        source: 'terminal',
        displayStatus: 'failed',
        detail: null,
        updatedAt,
      })),
    })
  expect(item('2026-06-17T10:00:00Z', '2026-06-17T11:00:00Z')).toMatchObject({
    key: 'script:s',
    occurrence: '[["s0","2026-06-17T10:00:00Z"],["s1","2026-06-17T11:00:00Z"]]',
    atMs: Date.parse('2026-06-17T11:00:00Z'),
  })
  // A lone failure without a time holds the item back, but beside a dated failure it is merely
  // left out. With no failed status at all, the item still exists and takes the leaf id as its
  // occurrence.
  expect(item('')).toBeNull()
  expect(item('2026-06-17T10:00:00Z', '')?.occurrence).toBe('[["s0","2026-06-17T10:00:00Z"]]')
  expect(item()).toMatchObject({ occurrence: 's' })
})

// The limit itself doesn't count: 85% used leaves exactly 15% and gives no item, while 85.5%
// leaves 14.5%, shown as 15%. The clock stands at 0, so 9,000,000 ms is 2 h 30 m ahead, and a
// reset at 0 has already been reached.
test.each([
  [85, null, []],
  [85.5, null, ['Week at 15% left']],
  [100, 9_000_000, ['Week limit reached · resets in 2 h 30 m']],
  [100, 0, []],
  [null, null, []],
])('%s percent used, reset at %s: %j', (usedPercent, resetsAtMs, expected) => {
  const windows = [{ id: 'w', label: 'Week', kind: 'plan', usedPercent, resetsAtMs }]
  const options = { criticalPercentLeft: 15, nowMs: () => 0, nameOf: (id: string) => id }
  const items = buildUsageLimitItems([{ providerId: 'a', windows }], options)
  expect(items.map(({ subtitle }) => subtitle)).toEqual(expected)
})
