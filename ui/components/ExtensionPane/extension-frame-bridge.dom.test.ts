import { afterEach, expect, test, vi } from 'vitest'
import type { ExtensionFrameContext } from '@/model/extensions/frame-protocol.ts'
import { createExtensionFrameBridge, type ExtensionFrameBridge } from './extension-frame-bridge.ts'

const open: ExtensionFrameBridge[] = []
afterEach(() => open.splice(0).forEach(bridge => bridge.dispose()))

/** A bridge with the frame's end of its channel. */
function connect(context: ExtensionFrameContext = { kind: 'rail', railItemId: 'a', part: 'button' }) {
  const received: Record<string, unknown>[] = []
  let port!: MessagePort
  const target = {
    postMessage(_message: unknown, _origin: string, [given]: MessagePort[]) {
      port = given!
      port.addEventListener('message', ({ data }) => received.push(data as Record<string, unknown>))
      port.start()
    },
  }
  const invalidate = vi.fn()
  const bridge = createExtensionFrameBridge({
    frame: () => ({ contentWindow: target }) as unknown as HTMLIFrameElement,
    context: () => context,
    theme: () => null,
    visibility: () => ({ visible: true, focused: false }),
    async request(id, value) {
      if (id === 'never') await new Promise(() => {})
      if (id === 'fail') throw new Error('Not today')
      return id === 'large' ? 'é'.repeat(200_000) : value
    },
    openLink: async () => {},
    setup: async method => method,
    invalidate,
    onReady: () => {},
  })
  open.push(bridge)
  bridge.onLoad()
  return { bridge, invalidate, received, send: (message: unknown) => port.postMessage(message) }
}
/** By turns, not by the clock: a busy machine may take its time for one. */
async function settle(): Promise<void> {
  for (let turn = 0; turn < 20; turn++) await new Promise(done => setTimeout(done, 1))
}
const request = (id: string, value: unknown = 1) => ({ method: 'request', args: { id, value } })

test.each<[string, object, object]>([
  ['a question', request('echo', { a: 1 }), { value: { a: 1 } }],
  ['a question that fails', request('fail'), { error: 'Not today' }],
  ['an answer that is too large', request('large'), { error: 'MessageTooLarge' }],
  ['its place', { method: 'getContext' }, { value: { kind: 'rail', railItemId: 'a', part: 'button' } }],
  ['its place with arguments', { method: 'getContext', args: {} }, { error: 'InvalidArguments' }],
  ['colours that nobody can read', { method: 'getTheme' }, { error: 'ThemeUnavailable' }],
  ['something more than a call', { method: 'getContext', extra: 1 }, { error: 'InvalidMessage' }],
  ['the id 0', { id: 0, method: 'getContext' }, { error: 'InvalidMessage' }],
  ['what nobody knows', { method: 'constructor' }, { error: 'UnknownMethod' }],
  ['a setup from elsewhere', { method: 'setup.inspect' }, { error: 'NotSetupSession' }],
  [
    'a link without an end',
    { method: 'openExternal', args: { url: 'x'.repeat(2049) } },
    { error: 'InvalidArguments' },
  ],
])('a frame that sends %s gets an answer', async (_, call, answer) => {
  const { received, send } = connect()
  send({ type: 'call', id: 1, ...call })
  await settle()
  expect(received).toEqual([expect.objectContaining({ type: 'reply', ...answer })])
})

test.each<[string, unknown]>([
  ['no call', 'hello'],
  ['an id that is a text', { type: 'call', id: '1', method: 'getContext' }],
])('a frame that sends %s is closed', async (_, message) => {
  const { invalidate, send } = connect()
  send(message)
  await settle()
  expect(invalidate).toHaveBeenCalledWith('InvalidMessage')
})

test('a frame has sixteen calls at a time, and a flood ends it', async () => {
  const { invalidate, received, send } = connect()
  for (let id = 1; id <= 17; id++) send({ type: 'call', id, ...request('never') })
  await settle()
  expect(received).toEqual([{ type: 'reply', id: 17, error: 'TooManyRequests' }])
  // Also one of calls that can be answered at once.
  for (let id = 17; id < 1100; id++) send({ type: 'call', id, method: 'getVisibility' })
  await vi.waitFor(() => expect(invalidate).toHaveBeenCalledWith('TooManyRequests'))
})

test('a few messages that are far too large end a frame', async () => {
  const { invalidate, received, send } = connect()
  const large = { type: 'call', id: 1, ...request('echo', 'x'.repeat(1e6)) }
  send(large)
  await settle()
  expect(received).toEqual([{ type: 'reply', id: 1, error: 'InvalidMessage' }])
  for (let more = 0; more < 5; more++) send(large)
  await vi.waitFor(() => expect(invalidate).toHaveBeenCalledWith('TooManyRequests'))
})

test('a frame hears what it has subscribed to, until it is loaded again', async () => {
  const { bridge, invalidate, received, send } = connect()
  const subscribe = (id: number, method: string) =>
    send({ type: 'call', id, method, args: { subscriptionId: 5 } })
  subscribe(1, 'onVisibilityChange')
  subscribe(2, 'onThemeChange')
  await settle()
  bridge.update('onThemeChange', 'dark')
  bridge.update('onVisibilityChange', 'hidden')
  subscribe(3, 'unsubscribe')
  await settle()
  bridge.update('onVisibilityChange', 'shown')
  bridge.onLoad()
  await settle()
  expect(received).toEqual([
    { type: 'reply', id: 1, value: null },
    { type: 'reply', id: 2, error: 'TooManySubscriptions' },
    { type: 'event', subscriptionId: 5, value: 'hidden' },
    { type: 'reply', id: 3, value: null },
    { type: 'closed', reason: 'reloaded' },
  ])
  expect(invalidate).toHaveBeenCalledWith('reloaded')
})

test('a setup page leads its setup', async () => {
  const { received, send } = connect({ kind: 'setup' })
  send({ type: 'call', id: 1, method: 'setup.beginSetup' })
  send({ type: 'call', id: 2, method: 'setup.constructor' })
  await settle()
  expect(received).toEqual([
    { type: 'reply', id: 1, value: 'beginSetup' },
    { type: 'reply', id: 2, error: 'UnknownMethod' },
  ])
})
