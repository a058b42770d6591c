/*
 * Drives an AgentConnection through in-memory streams, where a protocol fault counts as a failure.
 * One test queues a backlog of messages and steps a faked clock to see reading pause and resume.
 * The other looks at the text that goes out to the agent.
 */
import { PassThrough } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { AgentConnection } from './agent-connection.ts'

afterEach(() => vi.useRealTimers())

test('a flood of messages is read in bursts, in order and to its end', async () => {
  // setImmediate stays real, so settle can let the streams run while the clock, and with it the 8
  // ms slice, stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] })
  const heard: number[] = []
  const input = new PassThrough({ highWaterMark: 10_000_000 })
  const connection = new AgentConnection(input, new PassThrough(), {
    request: async () => null,
    notification: (_, params) => void heard.push((params as { n: number }).n),
    fault: what => expect.unreachable(what),
    clean: text => text,
  })
  const text = 'x'.repeat(100_000)
  for (let n = 0; n < 25; n++) input.write(`${JSON.stringify({ method: 'say', params: { n, text } })}\n`)
  const settle = async () => {
    for (let i = 0; i < 100; i++) await nextTurn()
  }

  await settle()
  // Each line is slightly over 100,000 characters, so the tenth takes the burst past 1,000,000 and
  // reading waits for its 250 ms to end.
  expect(heard).toHaveLength(10)
  await vi.advanceTimersByTimeAsync(250)
  await settle()
  expect(heard).toHaveLength(20)
  await vi.advanceTimersByTimeAsync(250)
  await settle()
  expect(heard).toEqual(Array.from({ length: 25 }, (_, n) => n))
  connection.close(new Error('over'))
})

test('an agent gets no half character from a text that was cut off', () => {
  const output = new PassThrough()
  const connection = new AgentConnection(new PassThrough(), output, {
    request: async () => null,
    notification() {},
    fault: what => expect.unreachable(what),
    clean: text => text,
  })
  // The emoji takes two UTF-16 units, so cutting one leaves half of it.
  connection.notify('say', { text: '😀 and 😀'.slice(0, -1) })
  // Node reads such an escape, but programs in other languages refuse the whole message.
  expect(String(output.read())).toContain('"😀 and \uFFFD"')
  connection.close(new Error('over'))
})
