/*
 * Checks that a copy of a session view, kept up to date by patches alone, stays equal to the view
 * that takes the events. The random test plays both sides: it diffs the changed view against its
 * last snapshot, sends the patch through JSON and applies it to the held copy. The other tests pin
 * how small the patches are for common changes, and what is answered for patches and views that
 * don't follow on from the held one.
 */
import { expect, test } from 'vitest'
import { createAiSession } from './create-session.ts'
import { createSessionView } from './create-view.ts'
import { reduceSessionEvent } from './reduce-session-event.ts'
import type { AiSessionEvent } from './session-events.ts'
import type { AiSessionView } from './session-records.ts'
import {
  type AiViewPatch,
  applyPatchToView,
  diffSessionViews,
  shouldReplaceSessionView,
  snapshotView,
} from './view-patches.ts'

const startView = (): AiSessionView => createSessionView(createAiSession('agent', '/p', 'Thread', 't'))
const question: AiSessionEvent = {
  kind: 'question-request',
  requestId: 'q',
  questions: [{ question: 'Which?' }],
}
const permission: AiSessionEvent = {
  kind: 'permission-request',
  requestId: 'p',
  toolTitle: 'Edit',
  toolKind: 'edit',
  options: [],
}
/**
 * The random test picks from these by index, so a completion may come before its start. The size
 * test relies on the prompt being first.
 */
const EVENTS: AiSessionEvent[] = [
  { kind: 'user-prompt', text: 'do it', submittedAtMs: 1, attachments: [] },
  { kind: 'text-delta', text: 'Some ' },
  { kind: 'text-delta', text: 'more.' },
  { kind: 'text-complete', text: 'Some more.' },
  { kind: 'reasoning-delta', text: 'hm ' },
  { kind: 'reasoning-complete', text: 'hm hm' },
  { kind: 'tool-start', toolId: 'a', toolName: 'Edit', input: '{}' },
  { kind: 'tool-start', toolId: 'b', toolName: 'Read', output: 'part' },
  { kind: 'tool-complete', toolId: 'a', output: 'ok', success: true },
  question,
  permission,
  { kind: 'pending-input-resolved', inputKind: 'question', requestId: 'q', reason: 'accepted' },
  { kind: 'context-compacted', eventId: 'c', source: 'agent' },
  { kind: 'plan-update', entries: [{ content: 'x', status: 'completed' }] },
  { kind: 'usage-update', usedTokens: 5 },
  { kind: 'turn-complete', inputTokens: 1, outputTokens: 2, costUsd: 0 },
  { kind: 'done', reason: 'end_turn' },
]

test('applying the patches always gives the same view, however events are grouped', () => {
  let seed = 7
  // A fixed seed repeats the same sequence on each run of the test. The first call gives 7 * 48271
  // = 337897, and 337897 % 5 = 2, so the first patch covers two events.
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  for (let run = 0; run < 200; run++) {
    const view = startView()
    let sent = snapshotView(view)
    // Shares no turn with `view`, unlike `sent`, whose shared turns let the diff recognise what
    // hasn't changed.
    let held = structuredClone(view)
    for (let step = 0; step < 40; step++) {
      for (let left = random(5); left > 0; left--) reduceSessionEvent(view, EVENTS[random(EVENTS.length)]!)
      // Now and then cuts the conversation to a random length, possibly zero, which no event in
      // the list is asked to do.
      if (random(12) === 0) view.turns.length = random(view.turns.length + 1)
      // Read before the increment, because a patch is accepted only if its base is the revision
      // that is held.
      const { revision } = view
      view.revision++
      const patch: AiViewPatch = {
        threadId: 't',
        viewEpoch: 0,
        baseRevision: revision,
        revision: view.revision,
        ops: diffSessionViews(sent, view),
      }
      sent = snapshotView(view)
      const before = structuredClone(held)
      const next = applyPatchToView(held, JSON.parse(JSON.stringify(patch)) as AiViewPatch)
      expect(next).toEqual(JSON.parse(JSON.stringify(view)))
      // Applying a patch must leave the older view as it was, since it shares turns with the new
      // one.
      expect(held).toEqual(before)
      held = next as AiSessionView
    }
  }
})

test('patches are small: a streamed word, the end of a text, or a single tool call', () => {
  const view = startView()
  reduceSessionEvent(view, EVENTS[0]!)
  // The prompt is turn 0 and these calls are items 0 to 299 of turn 1, so the text after them gets
  // index 300.
  for (let i = 0; i < 300; i++)
    reduceSessionEvent(view, { kind: 'tool-start', toolId: `${i}`, toolName: 'Read' })
  reduceSessionEvent(view, { kind: 'text-delta', text: 'Long '.repeat(1000) })
  let sent = snapshotView(view)
  reduceSessionEvent(view, { kind: 'text-delta', text: 'word' })
  expect(diffSessionViews(sent, view)).toEqual([{ kind: 'appendStreaming', text: 'word', reasoning: '' }])
  sent = snapshotView(view)
  // The reader already has everything up to "word", so only the full stop is sent.
  reduceSessionEvent(view, { kind: 'text-complete', text: `${'Long '.repeat(1000)}word.` })
  expect(diffSessionViews(sent, view)).toMatchObject([
    { kind: 'finishText', turnIndex: 1, index: 300, text: '.' },
    { kind: 'setStreaming', text: '' },
  ])
  sent = snapshotView(view)
  reduceSessionEvent(view, { kind: 'tool-complete', toolId: '7', output: 'x', success: true })
  expect(diffSessionViews(sent, view)).toMatchObject([{ kind: 'upsertItem', turnIndex: 1, index: 7 }])
})

test.each([
  ['needs-full', 5, 0, { baseRevision: 4, revision: 6 }],
  ['needs-full', 5, 1, { baseRevision: 5, revision: 6 }],
  ['needs-full', 5, 0, { baseRevision: 5, revision: 6, ops: [{ kind: 'upsertTurn', index: 1 }] }],
  ['needs-full', 5, 0, { baseRevision: 5, revision: 6, ops: [{ kind: 'fromTheFuture' }] }],
  ['stale', 5, 0, { baseRevision: 4, revision: 5, ops: [{ kind: 'upsertTurn', index: -1 }] }],
])('%s: a view at %i of epoch %i and %j', (expected, revision, viewEpoch, patch) => {
  const held = { ...startView(), revision, viewEpoch }
  const full = { threadId: 't', viewEpoch: 0, ops: [], ...patch } as unknown as AiViewPatch
  // The last row is stale although its index of -1 is invalid: revisions are compared before any
  // operation is tried.
  expect(applyPatchToView(held, full)).toBe(expected)
})

test('a view replaces older ones and those of another epoch', () => {
  const replaces = (held: object | null, incoming: object) => shouldReplaceSessionView(held, incoming)
  expect(replaces({ revision: 5 }, { revision: 5 })).toBe(false)
  expect(replaces({ revision: 5 }, { revision: 6 })).toBe(true)
  // A missing epoch counts as 0, so epoch 1 differs and wins despite its lower revision.
  expect(replaces({ revision: 5 }, { revision: 1, viewEpoch: 1 })).toBe(true)
  expect(replaces({ revision: 5 }, { revision: NaN })).toBe(true)
})
