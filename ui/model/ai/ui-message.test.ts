/*
 * Covers the way from session records to chat messages: single calls and turns through
 * `toolCallToUiPart` and `turnToUiMessage`, whole threads through `threadToChatMessages`. The
 * small builders at the top fill in the required fields, so that each test names just what it is
 * about. The thread tests also check the identity of message objects and the places of prompts and
 * agent reports that aren't turns themselves.
 */
import { expect, test } from 'vitest'
import type { AiSession, AiToolCall, AiTurn, AiTurnItem } from '@shared/ai/session-records.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { type MessageCache, threadToChatMessages } from './transcript/chat-messages.ts'
import { tailLines, toolCallErrorText } from './tool-values.ts'
import { toolCallToUiPart, turnToUiMessage } from './ui-message.ts'

const text = (words: string, streaming = false): AiTurnItem => ({
  kind: 'text',
  segment: { id: words, text: words, streaming },
})
const call = (more: Partial<AiToolCall> = {}): AiToolCall => ({
  id: 'c',
  name: 'Read',
  input: '{}',
  displayInput: null,
  output: null,
  success: null,
  streaming: false,
  kind: null,
  locations: [],
  diffs: [],
  ...more,
})
const turn = (role: AiTurn['role'], items: AiTurnItem[], more: Partial<AiTurn> = {}): AiTurn => ({
  id: `${role}-${items.length}`,
  role,
  streaming: false,
  items,
  ...more,
})
/**
 * The direction is `sent`, which is why the parent variant drops this message while the child
 * variant keeps it.
 */
const received: AiTurnItem = {
  kind: 'session-message',
  message: { direction: 'sent', segment: { id: 's', text: 'hi', streaming: false } },
}

test('joins consecutive text segments', () => {
  const tool: AiTurnItem = { kind: 'tool', call: call() }
  expect(
    turnToUiMessage(turn('assistant', [text('Hel'), text('lo', true), tool, text('World')]), 'parent'),
  ).toMatchObject({
    parts: [
      { type: 'text', text: 'Hello', state: 'streaming' },
      { type: 'dynamic-tool' },
      { type: 'text', text: 'World', state: 'done' },
    ],
    metadata: { copyText: 'Hello\n\nWorld' },
  })
  // A prompt without items still gets one empty text part.
  expect(turnToUiMessage(turn('user', []), 'parent').parts).toEqual([{ type: 'text', text: '' }])
})

test("a message to another thread is hidden in the sender's transcript and shown in the receiver's", () => {
  expect(turnToUiMessage(turn('assistant', [received]), 'parent').parts).toEqual([])
  // The text after the message makes it start collapsed.
  expect(turnToUiMessage(turn('assistant', [received, text('Done')]), 'child').parts[0]).toMatchObject({
    data: { defaultOpen: false },
  })
  // A user turn with a thread message takes the assistant role in the child variant.
  expect(turnToUiMessage(turn('user', [received]), 'child')).toMatchObject({ role: 'assistant' })
})

test.each([
  [{ success: true }, { state: 'output-available', output: '' }],
  [{ success: false }, { state: 'output-error', errorText: 'Tool call failed' }],
  [
    { streaming: true, output: 'so far' },
    { state: 'input-available', output: 'so far' },
  ],
  [{ success: false, output: '{"error":{"message":"No"}}' }, { errorText: 'No' }],
])('a call with %j', (more, expected) => {
  expect(toolCallToUiPart(call(more))).toMatchObject(expected)
})
test('extracts error messages and the last lines of outputs', () => {
  // Text that merely contains JSON further on is left as it is.
  expect(toolCallErrorText('plain {"error":1}')).toBe('plain {"error":1}')
  expect(toolCallErrorText('[{"type":"text","text":"a"},{"type":"text","text":"b"}]')).toBe('a\nb')
  // The blank line between a and b counts, the trailing ones don't: that makes 4 lines in total.
  expect(tailLines('a\n\nb\nc\n\n', 2)).toEqual({ lines: ['b', 'c'], total: 4 })
  expect(tailLines(' \n', 2)).toEqual({ lines: [], total: 0 })
})

function session(turns: AiTurn[], more: object = {}): AiSession {
  return { ...createAiSession('a', '/p', 'Thread', 't1'), turns, ...more }
}
test('a finished turn keeps its message, even if the backend sends a copy of the turn', () => {
  const cache: MessageCache = new Map()
  const turns = [turn('user', [text('Go')]), turn('assistant', [text('Gone')])]
  const first = threadToChatMessages(session(turns), cache)
  // The clone has equal content but new objects, so the cached message can't be found by the
  // identity of the turn.
  const second = threadToChatMessages(session(structuredClone(turns)), cache)
  expect(second[1]).toBe(first[1])
  // Only the second turn changes, so the first message has to stay the same object.
  const changed = [turns[0]!, { ...turns[1]!, stopped: true }]
  const third = threadToChatMessages(session(changed), cache)
  expect(third[0]).toBe(first[0])
  expect(third[1]!.metadata.stopped).toBe(true)
})

test('shows the submitted prompt and the steering prompts once each', () => {
  const sent = {
    userTurnId: 'u',
    assistantTurnId: 'a',
    displayText: 'Go',
    attachments: [],
    mode: 'agent',
    submittedAtMs: 5,
    turnCountBeforeSubmit: 0,
  }
  const prompt = (id: string, more: object) => ({
    id,
    text: id,
    modelText: null,
    kind: 'steer',
    attachments: [],
    ...more,
  })
  // One prompt for each case: `q0` is of kind `queue` and isn't shown, `q1` becomes unconfirmed
  // without an error text, and `q2` keeps its error as not sent.
  const queuedPrompts = [
    prompt('q0', { kind: 'queue' }),
    prompt('q1', { dispatchError: 'Not confirmed' }),
    prompt('q2', { dispatchError: 'Gone' }),
  ]
  const messages = threadToChatMessages(session([], { optimisticSubmittedTurn: sent, queuedPrompts }))
  expect(
    messages.map(({ id, metadata }) => [id, metadata.pendingPrompt?.state, metadata.pendingPrompt?.error]),
  ).toEqual([
    ['u', undefined, undefined],
    ['a', undefined, undefined],
    ['msg-q1', 'unconfirmed', undefined],
    ['msg-q2', 'notSent', 'Gone'],
  ])
  // The arrived turn has the same `submittedAtMs` as the submitted prompt. Just its message may
  // remain, without the provisional pair `u` and `a`.
  const arrived = session([turn('user', [text('Go')], { submittedAtMs: 5 })], {
    optimisticSubmittedTurn: sent,
  })
  expect(threadToChatMessages(arrived)).toHaveLength(1)
})

test("a custom agent's report is shown as its own message at the time when it arrived", () => {
  const agent = { id: 'r', name: 'Reviewer', handle: 'reviewer', avatar: { icon: 'eye', color: 'blue' } }
  const run = (runId: string, finishedAtMs: number) => ({
    runId,
    agent,
    finishedAtMs,
    outcome: 'done',
    report: `Found ${runId}`,
  })
  // The `runId` ties the author's turn to the run `called`, whose report must therefore appear
  // once, as an assistant message and without the introductory line of the prompt.
  const author = { kind: 'agent' as const, agentId: 'r', ...agent, runId: 'called' }
  const turns = [
    turn('user', [text('Ask them')], { submittedAtMs: 1 }),
    turn('assistant', [text('I do')]),
    turn('user', [text('Reviewer reported back:\n\nFound called')], { author, submittedAtMs: 5 }),
    turn('assistant', [text('Thanks')]),
  ]
  // The runs are deliberately out of order: the finish time decides the place, not the position in
  // the list.
  const more = { agentRuns: [run('late', 9), run('called', 4), run('early', 3)] }
  const shown = (last: object = {}) =>
    threadToChatMessages(session([...turns.slice(0, 3), { ...turns[3]!, ...last }], more)).map(
      ({ metadata, role }) => `${role}: ${metadata.copyText}`,
    )
  const always = [
    'user: Ask them',
    'assistant: I do',
    'assistant: Found early',
    'assistant: Found called',
    'assistant: Thanks',
  ]
  // `early` finished at 3, before the turn submitted at 5, and goes ahead of it; `late` finished
  // at 9 and comes after the last answer.
  expect(shown()).toEqual([...always, 'assistant: Found late'])
  // A streaming answer stays last.
  expect(shown({ streaming: true })).toEqual(always)
})
