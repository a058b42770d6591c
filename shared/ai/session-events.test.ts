/*
 * Checks how a session's state follows from a stream of agent events, by feeding events to the
 * reducer and comparing the turns, status, unread badge and pending questions it leaves behind.
 * The reducer changes the session object in place, so a test can go on sending events to the same
 * session and their order matters. Helpers that work on a finished turn, a permission request or
 * two pieces of text are tested on their results alone.
 */
import { expect, test } from 'vitest'
import { createAiSession } from './create-session.ts'
import { looksLikePlanApproval } from './plan-approval.ts'
import { joinStreamedText, reduceSessionEvent } from './reduce-session-event.ts'
import type { AiSessionEvent } from './session-events.ts'
import { turnFileChanges } from './turn-file-changes.ts'

/**
 * Sends the prompt first, so `turns[0]` is the user's turn and whatever the given events produce
 * begins at `turns[1]`.
 */
function run(...events: AiSessionEvent[]) {
  const session = createAiSession('agent', '/p', 'Thread', 't')
  reduceSessionEvent(session, { kind: 'user-prompt', text: 'go', attachments: [] })
  for (const event of events) reduceSessionEvent(session, event)
  return session
}
/**
 * The request id is the same in each call, so a second request counts as a repeat of the first.
 * Only the type and default of question `b` vary.
 */
const ask = (type: 'text' | 'single-select', defaultValue: string): AiSessionEvent => ({
  kind: 'question-request',
  requestId: 'q',
  questions: [
    { id: 'a', question: 'A', type: 'text' },
    { id: 'b', question: 'B', type, defaultValue },
  ],
})

test('answers are kept when a question is repeated, unless its type changed', () => {
  const session = run(ask('text', 'x'))
  session.pendingQuestions[0]!.answers = { a: 'typed', b: 'typed too' }
  // `b` turns from text into a selection, so "typed too" gives way to the default "new", while `a`
  // keeps its answer.
  reduceSessionEvent(session, ask('single-select', 'new'))
  expect(session.pendingQuestions).toHaveLength(1)
  expect(session.pendingQuestions[0]!.answers).toEqual({ a: 'typed', b: 'new' })
  // The end of the turn doesn't drop an open question: the session still waits for input.
  reduceSessionEvent(session, { kind: 'done', reason: 'end_turn' })
  expect([session.status, session.unreadBadge]).toEqual(['awaiting-input', 'question'])
  // The tool id equals the question's request id, which is how this completion removes the
  // question. The turn has already ended, so the status becomes "ready".
  reduceSessionEvent(session, { kind: 'tool-complete', toolId: 'q', output: null, success: true })
  expect([session.status, session.pendingQuestions]).toEqual(['ready', []])
})

test('an accepted plan continues; a failed turn is marked as unread, a cancelled one is not', () => {
  const permission = { requestId: 'p', toolTitle: 'Ready to code?', toolKind: 'other', options: [] }
  const session = run({ kind: 'permission-request', ...permission })
  reduceSessionEvent(session, {
    kind: 'pending-input-resolved',
    inputKind: 'permission',
    requestId: 'p',
    reason: 'accepted',
  })
  expect(session.status).toBe('streaming')
  // Cleared so that the next check shows that cancelling sets no badge.
  session.unreadBadge = null
  reduceSessionEvent(session, { kind: 'done', reason: 'cancelled' })
  expect([session.status, session.unreadBadge]).toEqual(['ready', null])
  reduceSessionEvent(session, { kind: 'error', message: 'The agent is gone.' })
  expect([session.status, session.unreadBadge]).toEqual(['error', 'completion'])
})

test('the time until a person allows a call does not count as its running time', () => {
  const session = run({ kind: 'tool-start', toolId: 't', toolName: 'npm test', atMs: 1000 })
  const answer = { inputKind: 'permission', requestId: 'p', reason: 'accepted' } as const
  reduceSessionEvent(session, {
    kind: 'pending-input-resolved',
    ...answer,
    begins: { toolId: 't', atMs: 60_000 },
  })
  reduceSessionEvent(session, {
    kind: 'tool-complete',
    toolId: 't',
    output: null,
    success: true,
    atMs: 60_500,
  })
  // The start moved from 1000 to 60,000 when the permission was accepted, so the call ran for 500
  // ms and not 59,500.
  expect(session.turns[1]!.items).toMatchObject([{ call: { startedAtMs: 60_000, completedAtMs: 60_500 } }])
})

test('a compaction during an answer splits it in two', () => {
  // Sent twice with the same event id, yet only one system turn may result.
  const compacted = { kind: 'context-compacted', eventId: 'c', source: 'agent' } as const
  const { turns } = run({ kind: 'text-delta', text: 'one' }, compacted, compacted, {
    kind: 'text-delta',
    text: 'two',
  })
  expect(turns.map(({ role }) => role)).toEqual(['user', 'assistant', 'system', 'assistant'])
  expect(turns[1]!.items).toMatchObject([{ segment: { text: 'one', streaming: false } }])
  expect(turns[3]!.items).toMatchObject([{ segment: { text: 'two' } }])
})

test('a file edited twice is listed once, with its first and last text', () => {
  const edit = (toolId: string, oldText: string | null, newText: string): AiSessionEvent => ({
    kind: 'tool-start',
    toolId,
    toolName: 'Edit',
    diffs: [{ path: '/p/a', oldText, newText }],
  })
  // The first edit's null and the second edit's text are combined, so the file counts as created,
  // with two added lines.
  const { turns } = run(edit('1', null, 'a\n'), edit('2', 'a\n', 'a\nb\n'))
  expect(turnFileChanges(turns[1]!, 5)).toMatchObject({
    filesChanged: 1,
    totalAdditions: 2,
    fileList: [{ kind: 'created', oldText: null, newText: 'a\nb\n', toolCallIds: ['1', '2'] }],
  })
  // A turn without edits gives null, not an empty list.
  expect(turnFileChanges(turns[0]!)).toBeNull()
})

// The kind or the title alone is enough in the first two rows. The others depend on content and
// options together: a plan with heading and steps passes with "Yes" but not with "Maybe", and a
// mere mention of a plan fails even with "Yes".
test.each([
  ['switch_mode', 'x', null, [], true],
  ['other', 'Ready to code?', null, [], true],
  ['other', 'x', '## The plan\n1. a', [{ id: 'y', title: 'Yes', kind: '' }], true],
  ['other', 'x', '## The plan\n1. a', [{ id: 'y', title: 'Maybe', kind: '' }], false],
  ['other', 'x', 'I plan it', [{ id: 'y', title: 'Yes', kind: 'allow_once' }], false],
])('a request of kind %s titled %s about %j', (toolKind, toolTitle, toolContent, options, expected) => {
  expect(looksLikePlanApproval({ toolKind, toolTitle, toolContent, options })).toBe(expected)
})

test('a new sentence without a space before it starts on a new line', () => {
  expect(joinStreamedText('Done.', 'Next')).toBe('Done.\nNext')
  expect(joinStreamedText('Done.', ' next')).toBe('Done. next')
  // Without punctuation at the end of the first piece, a capital letter doesn't start a new line.
  expect(joinStreamedText('word', 'Word')).toBe('wordWord')
})
