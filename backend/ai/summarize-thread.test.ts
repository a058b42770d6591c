/*
 * Checks two parts of summarizeThread: how a request for permission is told in one line, and which
 * pieces of a long answer are kept. The views hold only the fields that the summary reads, with
 * empty lists as defaults.
 */
import type { AiSessionView, PendingPermission } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { summarizeThread } from './summarize-thread.ts'
import type { ThreadDetails } from './thread-store.ts'

const details = { createdAtMs: 0, updatedAtMs: 0, pinned: false } as ThreadDetails
const view = (more: object) =>
  ({
    label: '',
    turns: [],
    queuedPrompts: [],
    pendingPermissions: [],
    pendingQuestions: [],
    pendingAgentCalls: [],
    subagents: [],
    agentRuns: [],
    backgroundTasks: [],
    ...more,
  }) as unknown as AiSessionView

// Each row has a name, the fields of the request's detail, the expected text and whether it is
// marked as partial. A row is partial as soon as the text leaves out something that would be done.
test.each([
  ['a command', { rawInput: '{"command":"ls"}' }, 'ls', false],
  ['a command that is listed twice', { rawInput: '{"command":"ls","commands":["ls"]}' }, 'ls', false],
  [
    'a command with another folder',
    { rawInput: '{"command":"ls","cwd":"/"}' },
    '{"command":"ls","cwd":"/"}',
    false,
  ],
  ['a command that is only told as a title', {}, 'rm -r src', true],
  ['a command of two lines', { rawInput: '{"command":"ls\\nrm -r src"}' }, 'ls\nrm -r src', true],
  [
    'a short edit, although the raw input tells it whole',
    { rawInput: '{"path":"a","text":"b\\n"}', diffs: [{ path: 'a', newText: 'b\n' }] },
    'a',
    true,
  ],
  ['an edit of which only the file is named', { diffs: [{ path: 'a', newText: 'b' }] }, 'a', true],
  [
    'an edit that leaves nothing',
    { rawInput: '{"path":"a"}', diffs: [{ path: 'a', newText: '' }] },
    'a',
    true,
  ],
  [
    'a long edit',
    { rawInput: `{"text":"${'b'.repeat(500)}"}`, diffs: [{ path: 'a', newText: 'b'.repeat(500) }] },
    'a',
    true,
  ],
])('one line shows all of %s, or is marked as partial', (_, detail, told, isPartial) => {
  // The title and the content differ on purpose: if the content were taken for an execute request,
  // the text would name the folder instead of the command.
  const permission = {
    requestId: 'p',
    toolTitle: 'rm -r src',
    toolKind: 'execute',
    toolContent: '[current working directory /home/zoe/shop]',
    detail: { rawInput: null, diffs: [], locations: [], ...detail },
    options: [],
  } as unknown as PendingPermission
  const [pending] = summarizeThread(view({ pendingPermissions: [permission] }), details).pending
  expect([pending!.detailSummary, pending!.detailPartial]).toEqual([told, isPartial])
})

test("the summary has an answer's beginning, its end and its last tools", () => {
  const text = (part: string) => ({ kind: 'text', segment: { text: part } })
  const tool = (name: string) => ({ kind: 'tool', call: { name } })
  // The twelve tool calls stand between the texts, so the texts must be joined across them.
  const items = [
    text('First.'),
    ...Array.from({ length: 12 }, (_, i) => tool(`t${i}`)),
    text('x'.repeat(900)),
    text('Last.'),
  ]
  const told = summarizeThread(view({ turns: [{ id: '1', role: 'assistant', items }] }), details)
  // "First." has 6 characters and the break 2, which leaves 192 of 200.
  expect(told.snippet).toBe(`First.\n\n${'x'.repeat(192)}`)
  // Counted from the end: 5 for "Last.", 2 for the break, and 594 make 601.
  expect(told.headline).toBe(`${'x'.repeat(594)}\n\nLast.`)
  // Of t0 to t11 the last eight remain, in the order in which they were called.
  expect(told.tools.map(({ name }) => name)).toEqual(['t4', 't5', 't6', 't7', 't8', 't9', 't10', 't11'])
})
