import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { expect, test } from 'vitest'
import type { Backend } from '../../service.ts'
import type { Threads } from '../threads.ts'
import { ClientToolCalls } from './client-tool-calls.ts'

function setUp() {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Orvo', 'thread', {}))
  view.status = 'streaming'
  const record = { view, change: (work: (now: typeof view) => void) => work(view), tellSummary() {} }
  const told: AiSessionEvent[] = []
  const calls = new ClientToolCalls(
    { find: () => ({ record }) } as unknown as Threads,
    { emit: (_, payload) => void told.push((payload as { event: AiSessionEvent }).event) } as Backend,
  )
  const call = (name: string, signal?: AbortSignal) =>
    calls
      .call('thread', { name, title: name, input: {}, signal })
      .then(({ error, output }) => error ?? output)
  const open = () => view.pendingClientTool!.requestId
  const answer = (output: string) => calls.respond(open(), { success: true, output, error: null })
  return { answer, call, calls, open, told, view }
}

test('of two calls at once the page hears the second after it has answered the first, and each answer counts once', async () => {
  const { answer, call, calls, open, told, view } = setUp()
  const [first, second] = [call('one'), call('two')]
  expect(told.map(event => 'toolName' in event && event.toolName)).toEqual(['one'])
  const id = open()
  answer('1')
  calls.respond(id, { success: true, output: 'again', error: null })
  answer('2')
  expect(await Promise.all([first, second])).toEqual(['1', '2'])
  expect(view.pendingClientTool).toBeNull()
})

test('only the first page does a call, and none does one that its agent has given up', async () => {
  const { answer, call, calls, open } = setUp()
  const done = call('one')
  expect([calls.take(open()), calls.take(open())]).toEqual([true, false])
  answer('1')
  await done
  const abort = new AbortController()
  const left = call('two', abort.signal)
  const id = open()
  abort.abort()
  expect(calls.take(id)).toBe(false)
  expect(await left).toBe('The agent stopped waiting.')
})

test('what waits for the person ends with the turn that asked for it', async () => {
  const { call, calls, open, view } = setUp()
  const asked = [call('one'), call('two')]
  calls.ask(open(), { title: 'Stop it?', summary: '' })
  calls.drop('thread')
  expect(new Set(await Promise.all(asked))).toEqual(new Set(['The turn that asked for this is over.']))
  expect(view.pendingClientTool).toBeNull()
})
