/*
 * Tests the desktop adapter against a bridge made of plain functions. `start` creates the adapter
 * and records each command in `calls`, `answers` decides what a command returns, and `push` and
 * `emit` play the health statuses and events of the host. The variables are shared by the tests,
 * so a test has to call `start` before it pushes a status or reads `calls`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type BackendHealthStatus, createInitialBackendHealthSnapshot } from '@shared/backend-health.ts'
import type { SidecarBridge } from '@shared/bridge-channels.ts'
import { createDesktopPlatformAdapter } from './desktop-adapter.ts'
import { LostRequest } from './remote/lost-request.ts'

type Push = Parameters<SidecarBridge['onHealth']>[0]
let push: Push
let emit: (event: string, payload: unknown) => void
let calls: [string, unknown][]
let answers: Record<string, () => unknown>

/**
 * A timer runs after the promise callbacks that are already queued, so chains of promises without
 * timers of their own have finished by then.
 */
const settle = () => new Promise(resolve => setTimeout(resolve))
const snapshot = (status: BackendHealthStatus, generation: number) => ({
  ...createInitialBackendHealthSnapshot(),
  status,
  generation,
})
function start(first = snapshot('starting', 1), own: Partial<SidecarBridge> = {}) {
  calls = []
  const bridge = {
    platform: 'linux',
    // The adapter registers its health listener while it is being created, so `push` can be used
    // as soon as `start` returns.
    onHealth: (listener: Push) => ((push = listener), () => {}),
    getHealth: async () => first,
    onEvent: (listener: typeof emit) => ((emit = listener), () => {}),
    invoke: async (command: string, payload: unknown) => {
      // Recorded before the answer is created, so a command that fails is in the list, too. A
      // command without an entry in `answers` resolves with undefined.
      calls.push([command, payload])
      return answers[command]?.()
    },
    updates: {},
    clipboard: {},
    window: {},
    ...own,
  }
  return createDesktopPlatformAdapter(bridge as unknown as SidecarBridge)
}
beforeEach(() => {
  // Created anew for each test, so that an answer replaced in one test doesn't reach the next.
  answers = { get_backend_capabilities: () => ['terminal-interest-v1'] }
})

test("rejects requests without sending them while the backend isn't ready", async () => {
  const adapter = start()
  push(snapshot('restarting', 1))
  await expect(adapter.backend.invoke('get_home_directory')).rejects.toMatchObject({
    name: 'BackendUnavailableError',
    message: 'Backend is not ready (status: restarting).',
  })
  expect(calls).toEqual([])
})

test('a paired phone that is offline learns that nothing was sent, so that it can retry', async () => {
  // With `isRemote` set, the adapter calls the bridge although the status isn't ready. The caller
  // must get this very error object and not a `BackendUnavailableError`.
  const lost = new LostRequest('The computer was out of reach.', true)
  const adapter = start(undefined, { isRemote: true, invoke: () => Promise.reject(lost) })
  push(snapshot('restarting', 1))
  await expect(adapter.backend.invoke('get_home_directory')).rejects.toBe(lost)
})

test('a pushed health status is newer than the late answer to the first request', async () => {
  const adapter = start(snapshot('stopped', 0))
  // This runs before the promise of `getHealth` is handled, so the reply with generation 0 arrives
  // second and must not replace generation 3.
  push(snapshot('ready', 3))
  await settle()
  expect(adapter.backendHealth.getSnapshot().generation).toBe(3)
})

test('the result of a thread command arrives after earlier events of the thread', async () => {
  const adapter = start()
  push(snapshot('ready', 1))
  const heard: unknown[] = []
  void adapter.events.subscribe('ai-session-view:patch', patch => heard.push(patch))
  // The event is emitted while the command is still running. There is no `settle` before the
  // check, so the event must have been handed on by the time `invoke` resolves.
  answers.update_ai_session_composer = () => emit('ai-session-view:patch', 'the draft before')
  await adapter.backend.invoke('update_ai_session_composer', {} as never)
  expect(heard).toEqual(['the draft before'])
})

test('every new backend process receives the interest filters', async () => {
  const adapter = start()
  const observer = adapter.terminal.observe({ paneId: 'p' })
  await settle()
  const held = ['set_terminal_interest', { paneIds: ['p'], runtimeKeys: [] }]
  for (const generation of [1, 2]) {
    push(snapshot('ready', generation))
    // The repeated status belongs to the same generation and must not cause a second round of
    // requests.
    push(snapshot('ready', generation))
    await settle()
    // The features are asked for first, then the filter is sent. `splice(0)` also empties the
    // list, so the next generation is checked on its own.
    expect(calls.splice(0)).toEqual([['get_backend_capabilities', undefined], held])
    push(snapshot('restarting', generation))
  }
  push(snapshot('ready', 2))
  await settle()
  observer.release()
  await settle()
})

test('of several changed interest filters only the newest is sent, after the pending request', async () => {
  const adapter = start()
  push(snapshot('ready', 1))
  await settle()
  calls = []
  let finish = () => {}
  // The request stays pending until the test calls `finish`.
  answers.set_terminal_interest = () => new Promise<void>(resolve => (finish = resolve))
  const want = (id: string) =>
    adapter.events.updateFilter!('terminal:data', { paneIds: [id], runtimeKeys: [] })
  // All three changes happen in the same turn, so a single request is sent, and it contains the
  // last filter, `c`.
  const all = ['a', 'b', 'c'].map(want)
  await settle()
  expect(calls).toHaveLength(1)
  finish()
  await settle()
  finish()
  await Promise.all(all)
  expect(calls.map(([, filter]) => (filter as { paneIds: string[] }).paneIds[0])).toEqual(['c'])
})

test('a subscription survives a filter that could not be sent, but not an invalid one', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  const adapter = start()
  push(snapshot('ready', 1))
  await settle()
  calls = []
  answers.set_ai_session_interest = () => Promise.reject(new Error('gone'))
  const changes: unknown[] = []
  const subscribe = adapter.events.subscribe as (...args: unknown[]) => Promise<() => void>
  await subscribe('ai-session-view:changed', (change: unknown) => changes.push(change))
  await subscribe('ai-session-view:changed', () => {})
  await settle()
  // Two subscriptions without a filter lead to one request with an empty list. It fails, yet the
  // event below still reaches the handler.
  expect(calls).toEqual([['set_ai_session_interest', { threadIds: [] }]])
  emit('ai-session-view:changed', 'new')
  expect(changes).toEqual(['new'])

  // One id more than the 200 that are sent: `t0` is left out, and `t1` to `t200` remain.
  const threadIds = Array.from({ length: 201 }, (_, n) => `t${n}`)
  answers.set_ai_session_interest = () => null
  await subscribe('ai-session-view:changed', () => {}, { filter: { threadIds } })
  await settle()
  expect(calls.at(-1)).toEqual(['set_ai_session_interest', { threadIds: threadIds.slice(1) }])
  await expect(subscribe('ai-session-view:changed', () => {}, { filter: { ids: [] } })).rejects.toThrow(
    'Invalid interest filter for ai-session-view:changed',
  )
  errors.mockRestore()
})

test('the newest terminals keep their output if there are more than the backend allows', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  const adapter = start()
  push(snapshot('ready', 1))
  // With 230 observed panes, 200 are sent. `p229` was observed last and has to be among them.
  for (let n = 0; n < 230; n++) adapter.terminal.observe({ paneId: `p${n}` })
  await settle()
  const { paneIds } = calls.at(-1)![1] as { paneIds: string[] }
  expect([paneIds.length, paneIds.includes('p229')]).toEqual([200, true])
  expect(errors).not.toHaveBeenCalled()
  errors.mockRestore()
})
