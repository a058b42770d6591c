/*
 * Checks how tool calls are recognized, labelled and described, from the call's name, input and
 * output to the presentation. Tables cover the spellings of tool names and the wording of calls
 * that weren't done. Single tests cover monitors, display names, output targets and the kind that
 * an agent sends. The last test checks `normalizeMonitorSource` on its own.
 */
import { expect, test } from 'vitest'
import { classifyToolCall, isBrowserToolCall, presentUndone } from './tool-classification.ts'
import { normalizeMonitorSource } from '@shared/ai/monitors.ts'

/**
 * Builds a call with its input as JSON text and no output; `more` overrides these fields or adds
 * others.
 */
const call = (name: string, args: object = {}, more: object = {}) =>
  classifyToolCall({ name, input: JSON.stringify(args), output: null, ...more })
/**
 * Wraps a value as a tool result with one text block that holds JSON, so the tests also cover the
 * unwrapping.
 */
const content = (value: unknown) => ({ content: [{ type: 'text', text: JSON.stringify(value) }] })

// The same tool name changes its kind with its server: `create_task` belongs to the application
// without a server or on its own one, but is "mcp" on "tracker". The server id must have exactly
// six hexadecimal digits, so "0a1b2" with five is a foreign server.
test.each([
  ['mcp__velmora-app-tools__create_task', {}, { kind: 'app', label: 'Create Task' }],
  ['create_task', {}, { kind: 'app', label: 'Create Task' }],
  ['mcp__tracker__create_task', {}, { kind: 'mcp', server: 'tracker', label: 'mcp__tracker__create_task' }],
  ['mcp__velmora-thread-0a1b2c__message_thread', {}, { kind: 'thread', label: 'Message Thread' }],
  ['mcp__velmora-thread-0a1b2__message_thread', {}, { kind: 'mcp' }],
  ['velmora-thread-0a1b2c_open_settings', {}, { kind: 'app', label: 'Open Settings' }],
  ['open_settings (velmora-thread-0a1b2c MCP Server)', {}, { kind: 'app', label: 'Open Settings' }],
  [
    'mcp.orvo-agent-0a1b2c.browser_click',
    { ref: 'e5' },
    { kind: 'browser', verb: 'Clicked element', target: 'e5' },
  ],
  [
    'call',
    { server: 'velmora-app-tools', tool: 'focus_pane', arguments: { pane_id: 'p1' } },
    { kind: 'app', sentence: 'Focused p1' },
  ],
  ['set_setting', { key: 'theme', value: 'dark' }, { sentence: 'Set theme to "dark"' }],
  ['set_setting', { key: 'theme' }, { sentence: 'Set theme' }],
  [
    'move_task',
    { project_id: 'p', number: 3 },
    {
      sentenceLead: 'Moved Task',
      refs: [
        { kind: 'project', projectId: 'p' },
        { kind: 'task', projectId: 'p', number: 3 },
      ],
    },
  ],
  ['react_to_message', {}, { sentence: 'Reacted' }],
  ['Bash', { command: ' npm test ' }, { kind: 'execute', label: 'Terminal', target: 'npm test' }],
  ['Task', { description: 'Read the docs' }, { label: 'Read the docs' }],
  ['mystery', {}, { kind: 'other', server: null, target: null }],
])('%s with %j', (name, args, expected) => {
  // Compares only the fields that a row lists, so a row can leave out the icon and the verbs.
  expect(call(name, args)).toMatchObject(expected)
})

// "Created Task · Notes" keeps its ending because the sentence starts with the past form of the
// label. 'Set theme to "dark"' doesn't start with the past form of "Change Setting", so the label
// replaces it whole.
test.each([
  ['create_task', { title: 'Notes' }, 'Create Task · Notes'],
  ['set_setting', { key: 'theme', value: 'dark' }, 'Change Setting'],
  ['cancel_monitor', {}, 'Cancel Monitor'],
  ['mcp__velmora-thread-0a1b2c__artifact_create', { title: 'Counter' }, 'Create artifact · Counter'],
])('%s with %j that failed reads as not done', (name, args, sentence) => {
  expect(presentUndone(call(name, args)).sentence).toBe(sentence)
})

test('a monitor of a merge request writes its number as its forge does', () => {
  // The input doesn't name a forge. Only the source in the output does, so "!7" shows that the
  // sentence was built from the output.
  const source = { type: 'pullRequest', projectId: 'p', kind: 'merged', number: 7 }
  const made = { ...source, repoFullName: 'acme/app', forge: 'gitlab', instance: 'gitlab.com' }
  const output = JSON.stringify(content({ id: 'm', source: made }))
  expect(call('create_monitor', { label: 'Merge', source }, { output }).sentence).toBe(
    'Watching for merged !7',
  )
})

test("labels the application's tools in words, even if the agent sends their technical name", () => {
  const name = 'mcp__velmora-thread-0a1b2c__write_task_plan'
  expect(call(name, {}, { displayName: name }).label).toBe('Wrote task plan')
  // This form ends with the server, not with the tool's name, so comparing the ends isn't enough.
  // It is recognized as technical by parsing it as a tool name.
  const title = 'open_settings (velmora-thread-0a1b2c MCP Server)'
  expect(call(title, {}, { displayName: title }).label).toBe('Open Settings')
})

test("finds the target and the actions in a call's output", () => {
  // The arguments hold only the id, so "Report" can come only from the output.
  const artifact = content({ artifact: { id: 'a1', title: 'Report' } })
  expect(call('mcp__velmora-app-tools__artifact_read', { id: 'a1' }, { output: artifact })).toMatchObject({
    family: 'artifact',
    icon: 'i-lucide-library',
    target: 'Report',
  })
  // Two targets, but one expected action: the settings change can be undone and the pane adds no
  // button.
  const settings = content({
    targets: [
      { kind: 'settings', changeId: 'c1' },
      { kind: 'pane', tabId: 't' },
    ],
  })
  // Some agents wrap a tool's output in a record of their own.
  for (const output of [settings, JSON.stringify({ result: settings, error: null })])
    expect(call('set_setting', {}, { output }).actions).toEqual([
      { kind: 'undo', label: 'Undo', target: { kind: 'settings', changeId: 'c1' } },
    ])
  // Uses a partial match because only the label of the button matters here.
  const task = content({ targets: [{ kind: 'task', projectId: 'p', number: 3 }] })
  expect(call('create_task', {}, { output: task }).actions).toMatchObject([{ label: 'Open' }])
})

test("another server's browser tool is not the application's, and a kind sent by the agent is kept", () => {
  // The tool's name is one of the application's, so the server alone makes the difference.
  expect(isBrowserToolCall('mcp__chrome__browser_click', {})).toBe(false)
  // By its name this call would be "other"; the given kind comes first.
  expect(call('anything', {}, { kind: 'fetch' }).kind).toBe('fetch')
})

test('normalizeMonitorSource refuses a source without a target', () => {
  expect(normalizeMonitorSource({ type: 'output', pattern: 'ready' })).toBeNull()
  expect(normalizeMonitorSource({ type: 'threadTurn', kind: 'failed' })).toBeNull()
  // Also checks that the thread's id is trimmed and that a missing kind becomes "any".
  expect(normalizeMonitorSource({ type: 'threadPending', threadId: ' t ' })).toEqual({
    type: 'threadPending',
    threadId: 't',
    kind: 'any',
  })
})
