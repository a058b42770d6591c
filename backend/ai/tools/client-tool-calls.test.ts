/*
 * Runs ClientToolCalls against one thread whose record, event channel and tool rules are small
 * fakes, so a test plays both the agent and the page. An agent's call comes first, which puts it
 * on the view if nothing is ahead of it; the test then reads its id there and takes or answers it
 * as the page would. Changes reach the view at once and emitted events land in a list, so both can
 * be checked without waiting.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import { expect, test, vi } from 'vitest'
import { type Client, OWN_WINDOW } from '../../clients.ts'
import type { Threads } from '../threads.ts'
import { ClientToolCalls } from './client-tool-calls.ts'

function setUp() {
  const view = createSessionView(createAiSession('scripted', '/shop', 'Orvo', 'thread', {}))
  // A call counts as part of a turn only if the session is busy when it is made, and drop passes
  // over all others.
  view.status = 'streaming'
  const record = { view, change: (work: (now: typeof view) => void) => work(view), tellSummary() {} }
  const told: AiSessionEvent[] = []
  let leave = (_: Client) => {}
  // The agent's name doubles as its rule for commands, so an agent called 'allow' may run them and
  // one called 'ask' may not.
  const findTools = ({ agent }: AiSessionView) => ({ execute: agent!.name })
  const calls = new ClientToolCalls(
    { find: () => ({ record, rights: view, notify() {} }), findTools } as unknown as Threads,
    {
      emit: (_, payload) => void told.push((payload as { event: AiSessionEvent }).event),
      onClientGone: listener => void (leave = listener),
    },
  )
  const call = (name: string, signal?: AbortSignal) =>
    calls
      .call('thread', { name, title: name, input: {}, signal })
      .then(({ error, output }) => error ?? output)
  const open = () => view.pendingClientTool!.requestId
  const answer = (output: string) => calls.respond(open(), { success: true, output, error: null })
  return { answer, call, calls, leave, open, told, view }
}

test('the page gets a second call after it has answered the first, and each answer counts once', async () => {
  const { answer, call, calls, open, told, view } = setUp()
  const [first, second] = [call('one'), call('two')]
  expect(told.map(event => 'toolName' in event && event.toolName)).toEqual(['one'])
  const id = open()
  answer('1')
  // The first answer has removed call one and opened two, which has another id. This repeat finds
  // no open call, so it can't become the answer to two.
  calls.respond(id, { success: true, output: 'again', error: null })
  answer('2')
  expect(await Promise.all([first, second])).toEqual(['1', '2'])
  expect(view.pendingClientTool).toBeNull()
})

test('only one page runs a call, and none runs a call that its agent has given up', async () => {
  const { answer, call, calls, open } = setUp()
  const done = call('one')
  expect([calls.take(open()), calls.take(open())]).toEqual([true, false])
  answer('1')
  await done
  const abort = new AbortController()
  const left = call('two', abort.signal)
  const id = open()
  // No page has taken the call, so giving up removes it from the queue at once and it can't be
  // started any more.
  abort.abort()
  expect(calls.take(id)).toBe(false)
  expect(await left).toBe('The agent stopped waiting.')
})

test('calls that wait for the person end with their turn', async () => {
  const { call, calls, open, view } = setUp()
  const asked = [call('one'), call('two')]
  calls.ask(open(), { title: 'Stop it?', summary: '' })
  // The queue is ended from its back. From the front, ending one would announce two to the page
  // just before that ends as well.
  calls.drop('thread')
  expect(new Set(await Promise.all(asked))).toEqual(new Set(['The turn that asked for this is over.']))
  expect(view.pendingClientTool).toBeNull()
})

test('the next call waits until the page has finished the running one, although its agent has given up', async () => {
  const { answer, call, calls, open, told } = setUp()
  const abort = new AbortController()
  const first = call('one', abort.signal)
  const id = open()
  calls.take(id)
  const second = call('two')
  // One is taken, so it keeps the head of the queue although its agent has been answered. The page
  // is told that it ended, but two isn't announced until the page reports back.
  abort.abort()
  expect(await first).toBe('The agent stopped waiting.')
  expect(told.map(event => ('toolName' in event ? event.toolName : event.kind))).toEqual([
    'one',
    'client-tool-ended',
  ])
  calls.respond(id, { success: true, output: 'late', error: null })
  answer('2')
  expect(await second).toBe('2')
})

test("a call's timeout starts when the page gets it, and a new page ends a call that the old one ran", async () => {
  vi.useFakeTimers()
  try {
    const { answer, call, calls, open } = setUp()
    const [first, second] = [call('one'), call('two')]
    await vi.advanceTimersByTimeAsync(200_000)
    answer('1')
    calls.take(open())
    // Two was made 400 seconds ago but announced 200 seconds ago, which is below the 280 that an
    // open call gets.
    await vi.advanceTimersByTimeAsync(200_000)
    answer('2')
    expect(await Promise.all([first, second])).toEqual(['1', '2'])
    const slow = call('slow')
    calls.take(open())
    const next = call('next')
    // After 280 seconds slow is settled with an error, but as it was taken, it keeps its place for
    // up to 120 more. At 300 seconds, 20 of these have passed and next still waits.
    await vi.advanceTimersByTimeAsync(300_000)
    expect(await slow).toContain('may still go on')
    expect(calls.list()).toMatchObject([{ toolName: 'slow', isTaken: true }])
    calls.respond(calls.list()[0]!.requestId, { success: false, output: {}, error: 'closed' })
    answer('done')
    expect(await next).toBe('done')
  } finally {
    vi.useRealTimers()
  }
})

test("a device's request to the assistant runs on that device with its rights, also after a reconnect", async () => {
  const { calls, leave, open, view } = setUp()
  // Pages are told apart by object identity, not by device name, so the second object stands for a
  // new connection of the same phone.
  const [phone, unlocked] = [{ device: 'phone' }, { device: 'phone' }]
  const ask = (isForAsker: boolean) =>
    calls.call('thread', { name: 'one', title: 'one', input: {}, signal: undefined, isForAsker })
  calls.noteAsker('thread', phone)
  // The person now uses the app's own window, but the running turn was begun on the phone and still belongs to it.
  calls.noteAsker('thread', OWN_WINDOW)
  const first = ask(true)
  leave(phone)
  expect([calls.list().length, calls.take(open())]).toEqual([0, false])
  expect(calls.list(unlocked)).toMatchObject([{ toolName: 'one', isTaken: false }])
  expect(calls.take(open(), unlocked)).toBe(true)
  // The phone has two pages. The call stays with the one that took it, as long as that is connected.
  expect([calls.list({ device: 'phone' }).length, calls.list(unlocked).length]).toEqual([0, 1])
  calls.respond(open(), { success: true, output: 'done', error: null }, unlocked)
  expect(await first).toMatchObject({ output: 'done' })
  void ask(false)
  expect(calls.take(open())).toBe(true)

  view.status = 'ready'
  calls.noteAsker('thread', OWN_WINDOW)
  calls.drop('thread')
  void ask(true)
  expect(calls.list()).toHaveLength(1)
})

test.each([
  ['asks', { permissionMode: null }, undefined],
  ['edits unasked', { permissionMode: 'acceptEdits' }, undefined],
  ['has full access', { permissionMode: 'fullAccess' }, true],
  ['has to ask by its own rules', { agent: { name: 'ask' } }, undefined],
  ['may do so by its own rules', { agent: { name: 'allow' } }, true],
  ['only plans', { permissionMode: 'fullAccess', mode: 'plan' } as const, undefined],
])('the page learns if the agent may run commands: one that %s', async (_, rights, mayRun) => {
  const { answer, call, view } = setUp()
  // This must precede the call, because mayRun is worked out when a call is made. The view also
  // serves as the thread's rights here.
  Object.assign(view, rights)
  const done = call('run_script')
  expect(view.pendingClientTool!.mayRun).toBe(mayRun)
  answer('')
  await done
})
