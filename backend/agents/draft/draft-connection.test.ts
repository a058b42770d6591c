/*
 * Runs a DraftConnection against a scripted agent, joined by two in-memory streams that carry one
 * JSON message per line. The script answers requests by method and may send updates before its
 * answer, so a test controls the order in which things arrive. Two tests cover an agent with the
 * draft and one without it. The last test calls readPatch directly and needs no connection.
 */
import { createInterface } from 'node:readline'
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { DraftConnection } from './draft-connection.ts'
import { readPatch } from './patch-diffs.ts'

type Fields = Record<string, unknown>

/** Plays an agent that gives these answers, and can also send updates. */
function open(answers: Record<string, (params: Fields, say: (update: Fields) => void) => unknown>) {
  // The connection writes to the first stream and reads from the second.
  const [toAgent, fromAgent] = [new PassThrough(), new PassThrough()]
  const write = (message: Fields) => fromAgent.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  const say = (update: Fields) => write({ method: 'session/update', params: { sessionId: 's', update } })
  createInterface({ input: toAgent }).on('line', line => {
    const { id, method, params } = JSON.parse(line) as { id: number; method: string; params: Fields }
    // The answer function runs before the response is written, so the updates it sends arrive
    // first. A method without an answer gets an empty object.
    write({ id, result: answers[method]?.(params, say) ?? {} })
    // Ends the turn after the response, as the draft does. With the current version, the response
    // itself has already ended it.
    if (method === 'session/prompt')
      say({ sessionUpdate: 'state_update', state: 'idle', stopReason: 'end_turn' })
  })
  const heard: Fields[] = []
  const connection = new DraftConnection(fromAgent, toAgent, {
    request: () => Promise.resolve({}),
    notification: (_method, params) => void heard.push((params as { update: Fields }).update),
    // Any fault that the connection reports fails the test.
    fault: what => expect.unreachable(what),
    clean: text => text,
  })
  // The client's capabilities have to be an object, even if empty, because the connection takes
  // fields out of it.
  const hello = { protocolVersion: 1, clientInfo: { name: 'orvo' }, clientCapabilities: {} }
  return { connection, heard, start: () => connection.request<Fields>('initialize', hello) }
}

test("messages of an agent that uses the protocol's draft arrive in the current version", async () => {
  const { connection, heard, start } = open({
    initialize: () => ({
      protocolVersion: 2,
      capabilities: { session: { prompt: { image: {} }, mcp: { http: {} } } },
      authMethods: [{ methodId: 'key', name: 'Key' }],
    }),
    'session/prompt': (_params, say) => {
      // This says that the session is idle, but it belongs to an earlier turn. It must not end the new one.
      say({ sessionUpdate: 'state_update', state: 'idle', stopReason: 'refusal' })
      // From here on the turn counts as begun, so the next idle state may end it.
      say({ sessionUpdate: 'user_message', messageId: 'u' })
      // The output comes before the tool call that shows this terminal. It must not get lost, and
      // is expected after that call, decoded from Base64.
      say({ sessionUpdate: 'terminal_output_chunk', terminalId: 't', data: btoa('printed') })
      const content = [{ type: 'terminal', terminalId: 't' }]
      // The draft has no separate message for a new tool call, so the first update with an unknown
      // id has to arrive as "tool_call".
      say({ sessionUpdate: 'tool_call_update', toolCallId: 'c', title: 'Run', kind: 'execute', content })
      say({ sessionUpdate: 'agent_message_chunk', messageId: 'a', content: { type: 'text', text: 'Done' } })
      // Repeats the text of the chunk above as a whole message. It must not be heard twice.
      say({ sessionUpdate: 'agent_message', messageId: 'a', content: [{ type: 'text', text: 'Done' }] })
      return { messageId: 'u' }
    },
  })
  // The agent answered with version 2, but the caller gets back the version it asked for, with the
  // fields renamed to match.
  expect(await start()).toMatchObject({
    protocolVersion: 1,
    agentCapabilities: { promptCapabilities: { image: true }, mcpCapabilities: { http: true } },
    authMethods: [{ id: 'key' }],
  })
  // "refusal" here would mean that the idle state of the earlier turn had ended this one.
  expect(await connection.request('session/prompt', { sessionId: 's' })).toMatchObject({
    stopReason: 'end_turn',
  })
  // The list must match in length too, so a repeated "Done" or a forwarded user message would fail
  // here.
  expect(heard.filter(({ sessionUpdate }) => sessionUpdate !== 'state_update')).toMatchObject([
    { sessionUpdate: 'tool_call', toolCallId: 'c', title: 'Run' },
    { toolCallId: 'c', _meta: { terminal_output_delta: { data: 'printed' } } },
    { sessionUpdate: 'agent_message_chunk', content: { text: 'Done' } },
  ])
})

test("an agent that doesn't support the protocol's draft is used with the current version", async () => {
  const { connection, start } = open({
    initialize: () => ({ protocolVersion: 1, agentCapabilities: { loadSession: true } }),
    'session/prompt': () => ({ stopReason: 'cancelled' }),
  })
  expect(await start()).toMatchObject({ agentCapabilities: { loadSession: true } })
  // The stop reason comes straight from the response. The idle state that follows plays no part.
  expect(await connection.request('session/prompt', { sessionId: 's' })).toEqual({ stopReason: 'cancelled' })
})

test('a patch is read hunk by hunk, also without a line break at the end of a file', () => {
  // The header "@@ -9 +9 @@" leaves out the counts, which means one line on each side.
  const text = [
    'diff --git "a/x" "b/x"',
    '--- a/x',
    '+++ b/x',
    '@@ -1,2 +1,2 @@',
    ' one',
    '-two',
    '+zwei',
    '@@ -9 +9 @@',
    '-nine',
    '\\ No newline at end of file',
    '+neun',
    'diff --git a/new b/new',
    'new file mode 100644',
    '--- /dev/null',
    '+++ b/new',
    '@@ -0,0 +1 @@',
    '+hello',
    '',
  ].join('\n')
  const changes = [
    { operation: 'modify', path: '/x' },
    { operation: 'add', path: '/new' },
  ]
  // Each hunk becomes its own diff, so "/x" appears twice. The marker below "-nine" removes the
  // line break from the old text only, and a new file has null as its old text.
  expect(readPatch({ changes, patch: { format: 'git_patch', text } })).toEqual([
    { type: 'diff', path: '/x', oldText: 'one\ntwo\n', newText: 'one\nzwei\n' },
    { type: 'diff', path: '/x', oldText: 'nine', newText: 'neun\n' },
    { type: 'diff', path: '/new', oldText: null, newText: 'hello\n' },
  ])
})
