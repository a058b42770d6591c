/*
 * Checks how the parts of a message are gathered into groups of steps with a heading, a status,
 * line counts and a duration. Most tests go through buildMessageRenderItems, so they cover
 * classification, grouping and titles together; the last two call helpers for single steps
 * directly. Small builders make the parts, and itemsOf, groupsOf and headings reduce the result
 * step by step to what a test compares.
 */
import { expect, test } from 'vitest'
import type { ActivityGroup } from './activity-groups.ts'
import { isShortSingleLine, toolArgRows, toolStepStatus } from './activity-steps.ts'
import { buildMessageRenderItems, type MessageRenderItem } from './message-render-items.ts'
import type { ToolPart, UiMessagePart } from '../ui-message.ts'

let count = 0
/**
 * Builds a finished call with an id of its own, because parts with the same id are treated as one
 * call. The overrides are spread last, so a test can also clear a default, such as kind, with
 * undefined.
 */
const tool = (kind: string, more: Partial<ToolPart> = {}): ToolPart => ({
  type: 'dynamic-tool',
  toolCallId: `call-${count++}`,
  toolName: kind,
  state: 'output-available',
  input: {},
  output: '',
  kind,
  locations: [],
  diffs: [],
  ...more,
})
const at = (path: string) => ({ locations: [{ path }] })
const reasoning: UiMessagePart = { type: 'reasoning', text: 'Hm', state: 'streaming' }
const text = (words: string): UiMessagePart => ({ type: 'text', text: words })
/**
 * Gives all parts the same turn id, which messages to several threads need in order to be joined.
 */
const itemsOf = (...parts: UiMessagePart[]) =>
  buildMessageRenderItems(
    parts.map(part => ({ part, turnId: 't' })),
    't',
    () => null!,
  )
const groupsOf = (items: MessageRenderItem[]): ActivityGroup[] =>
  items.flatMap(item => (item.kind === 'activity' ? item.phases : []))
/**
 * An empty summary leaves the colon and space at the end, as in 'Thought: '.
 */
const headings = (...parts: UiMessagePart[]) =>
  groupsOf(itemsOf(...parts)).map(({ summary, title }) => `${title}: ${summary}`)

// The empty text ends the first group but produces no item of its own, so two activities remain.
test('an empty text separates two groups of steps', () => {
  expect(itemsOf(reasoning, tool('read'), text(''), tool('read')).map(({ kind }) => kind)).toEqual([
    'activity',
    'activity',
  ])
})
// The first copy alone would count as running; 'done' shows that the later state replaced it,
// while the order shows that its place was kept.
test('a call that is sent twice stays at its first place with its last state', () => {
  const first = tool('read', { toolCallId: 'same', state: 'input-available' })
  const items = itemsOf(first, text('…'), tool('read', { toolCallId: 'same' }))
  expect(items.map(({ kind }) => kind)).toEqual(['activity', 'text'])
  expect(groupsOf(items)[0]!.status).toBe('done')
})
// Both parts say that they are streaming, but the first is followed by other content and therefore
// counts as done.
test('only the last reasoning part can still be running', () => {
  const streams = groupsOf(itemsOf(reasoning, text('…'), reasoning)).map(({ status }) => status)
  expect(streams).toEqual(['done', 'running'])
})

// Files are named without their folders, so the two alpha files appear once, and names after the
// third are only counted. Calls to servers x and y stay apart although both have a label 'One'.
test.each([
  [
    [tool('read'), tool('read'), tool('read'), tool('search')],
    ['Explored: read 3 files, searched 1 pattern'],
  ],
  [[reasoning], ['Thought: ']],
  [
    [tool('edit', at('src/alpha')), tool('edit', at('lib/alpha')), tool('edit', at('beta'))],
    ['Edited: alpha, beta'],
  ],
  [['a', 'b', 'c', 'd', 'e'].map(path => tool('edit', at(path))), ['Edited: a, b, c +2']],
  [[tool('execute', { input: { command: 'ls' } })], ['Ran: ls']],
  [[tool('execute'), tool('execute')], ['Ran: 2 commands']],
  [
    [
      tool('mcp__x__one', { kind: undefined, title: 'One' }),
      tool('mcp__x__two', { kind: undefined, title: 'Two' }),
      tool('mcp__y__one', { kind: undefined, title: 'One' }),
    ],
    ['x: One, Two', 'y: One'],
  ],
])('steps are grouped below headings, case %#', (parts, expected) => {
  expect(headings(...parts)).toEqual(expected)
})

test('a group fails if its last command failed, and has a duration only if all steps have one', () => {
  const failed = tool('execute', { state: 'output-error', startedAtMs: 1000, completedAtMs: 3000 })
  const done = tool('execute', { startedAtMs: 3000, completedAtMs: 4000 })
  // The durations of 2000 and 1000 ms add up to 3000. The failure comes first here, so the later
  // success decides the status.
  expect(groupsOf(itemsOf(failed, done))).toMatchObject([{ status: 'done', durationMs: 3000 }])
  expect(groupsOf(itemsOf(done, failed))).toMatchObject([{ status: 'failed' }])
  // The state is still 'output-error', but the outcome keeps it from counting as a failure.
  const declined = { ...failed, outcome: 'declined' as const }
  expect(groupsOf(itemsOf(done, declined))).toMatchObject([{ status: 'done' }])
  // The second call has no times, so the total is unknown rather than 1000.
  expect(groupsOf(itemsOf(done, tool('execute')))).toMatchObject([{ durationMs: null }])
})

test('declined edits count no lines, and paths are taken from the diffs if a call has no locations', () => {
  const edit = (path: string, more: Partial<ToolPart> = {}) =>
    tool('edit', { diffs: [{ path, oldText: 'a', newText: 'b' }], ...more })
  const declined = edit('price.ts', { outcome: 'declined', state: 'output-error' })
  // The declined file is left out of the summary because another edit went through. When it stands
  // alone below, it is named but still counts no lines.
  const [mixed] = groupsOf(itemsOf(edit('notes.txt'), declined))
  expect(mixed).toMatchObject({ summary: 'notes.txt', additions: 1, deletions: 1 })
  expect(mixed!.steps[0]).toMatchObject({ presentation: { target: 'notes.txt' } })
  expect(groupsOf(itemsOf(declined))).toMatchObject([{ summary: 'price.ts', additions: 0, deletions: 0 }])
})

test('one message to several threads is one group, also with text between the calls', () => {
  const send = (threadId: string, words: string) =>
    tool('message_thread', { kind: undefined, input: { threadId, text: words } })
  // The calls to b and c are adjacent but differ in text, so they stay separate, while b joins a
  // across the text between them. That leaves groups of two steps and one.
  const groups = groupsOf(itemsOf(send('a', 'Hi'), text('And'), send('b', 'Hi'), send('c', 'Bye')))
  expect(groups.map(({ steps }) => steps.length)).toEqual([2, 1])
})

// The last case shows that an outcome takes precedence over both the state and a live message.
test.each([
  [{ state: 'input-available' }, true, 'running'],
  [{ state: 'input-available' }, false, 'interrupted'],
  [{ state: 'output-error', outcome: 'declined' }, true, 'declined'],
] as const)('a step with %j, live %s, is %s', (part, live, status) => {
  expect(toolStepStatus(part, live)).toBe(status)
})
// Empty texts and nested objects are left out, but false is a value worth showing. A command of
// exactly 100 characters still counts as short.
test('reads arguments and short commands', () => {
  expect(toolArgRows({ a: 'x', b: 2, c: { d: 1 }, e: '', f: false })).toEqual([
    ['a', 'x'],
    ['b', '2'],
    ['f', 'false'],
  ])
  expect([isShortSingleLine('a'.repeat(100)), isShortSingleLine('a'.repeat(101))]).toEqual([true, false])
})
