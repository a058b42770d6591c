/*
 * Tests the JSON-lines client without a real backend: two PassThrough streams stand in for the
 * process's input and output. Requests are read back from stdin to learn their random ids, then
 * replies go in either directly through handleLine or, where line splitting and the end of output
 * matter, through stdout. The console.error spy counts rejected lines and is cleared before each
 * test.
 */
import type { ChildProcess } from 'node:child_process'
import { PassThrough } from 'node:stream'
import type { Failure } from '@shared/errors.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { SidecarRpcClient } from './sidecar-rpc.ts'

let client: SidecarRpcClient
let ask: () => { id: string; answer: Promise<unknown> }
const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
beforeEach(() => {
  logged.mockClear()
  const stdin = new PassThrough()
  client = new SidecarRpcClient({ stdin, stdout: new PassThrough() } as unknown as ChildProcess)
  ask = () => {
    const answer = client.invoke('do_it').then(
      result => ({ result }),
      ({ message, reason }: Failure) => ({ error: message, reason }),
    )
    // invoke writes its frame synchronously, so the id can be read at once. read() also drains the
    // stream; two unread frames would make JSON.parse fail.
    return { id: (JSON.parse(String(stdin.read())) as { id: string }).id, answer }
  }
})

// The second row has both fields: the client looks for error first, so the request rejects
// although a result is present.
test.each([
  [{ result: null }, { result: null }],
  [{ result: 1, error: 'it broke' }, { error: 'it broke' }],
  [
    { error: 'it ended', reason: 'stopped' },
    { error: 'it ended', reason: 'stopped' },
  ],
])('a reply %j', async (reply, outcome) => {
  const { id, answer } = ask()
  client.handleLine(JSON.stringify({ id, ...reply }))
  expect(await answer).toEqual(outcome)
  // A repeated reply is ignored without an error.
  client.handleLine(JSON.stringify({ id, ...reply }))
  expect(logged).not.toHaveBeenCalled()
})

test("a forwarded result isn't parsed, but the truncated last line of a backend is", async () => {
  const stdin = new PassThrough()
  const stdout = new PassThrough()
  client = new SidecarRpcClient({ stdin, stdout } as unknown as ChildProcess)
  const answer = client.invoke('do_it', null, { asText: true })
  const late = client.invoke('do_it', null, { asText: true })
  const [first, second] = String(stdin.read())
    .trim()
    .split('\n')
    .map(line => (JSON.parse(line) as { id: string }).id)
  // The second line is cut off. Before the end of output, the forwarding path would drop its last
  // character as the frame's closing brace and resolve with `{"`. After it, the line goes to
  // JSON.parse and is logged.
  stdout.write(`${JSON.stringify({ id: first, result: { a: [1, 'é'] } })}\n{"id":"${second}","result":{"a`)
  expect(await answer).toMatchObject({ text: '{"a":[1,"é"]}' })
  stdout.end()
  await expect.poll(() => logged).toHaveBeenCalledTimes(1)
  client.failAllPending(new Error('ended'))
  await expect(late).rejects.toThrow('ended')
})

test('an event that follows a reply is delivered after it, even if the reply is handled late', async () => {
  const heard: unknown[] = []
  client.onEvent(event => heard.push(event))
  // Both requests are pending before the first reply. Reply 0 holds back the three later lines;
  // once its awaiting code has run, news 0 is delivered, then reply 1 holds back news 1 in turn.
  for (const [at, { id, answer }] of [ask(), ask()].entries()) {
    void answer.then(async () => {
      for (let step = 0; step < 20; step++) await Promise.resolve()
      heard.push(`answer ${at}`)
    })
    client.handleLine(JSON.stringify({ id, result: null }))
    client.handleLine(JSON.stringify({ type: 'event', event: `news ${at}` }))
  }
  await expect.poll(() => heard).toEqual(['answer 0', 'news 0', 'answer 1', 'news 1'])
})

test('events and replies are distinguished by their type', async () => {
  const events: unknown[] = []
  client.onEvent((event, payload) => events.push([event, payload]))
  const { id, answer } = ask()
  client.handleLine(JSON.stringify({ type: 'event', event: 'tick', payload: 1, id, result: 'no reply' }))
  client.handleLine(JSON.stringify({ id, result: 'reply' }))
  expect(events).toEqual([['tick', 1]])
  expect(await answer).toEqual({ result: 'reply' })
})

test.each(['null', '[1]', '7', '{"id":"x"}', '{"id":1,"result":1}', '{"type":"event","event":3}', 'oops'])(
  'the invalid line %s is logged and ignored',
  async line => {
    const { id, answer } = ask()
    client.handleLine(line)
    // A blank line returns before parsing, so the count stays at one.
    client.handleLine('   ')
    expect(logged).toHaveBeenCalledTimes(1)
    client.handleLine(JSON.stringify({ id, result: 'fine' }))
    expect(await answer).toEqual({ result: 'fine' })
  },
)
