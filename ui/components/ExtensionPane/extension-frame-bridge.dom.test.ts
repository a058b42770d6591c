/*
 * Connects a bridge to a fake frame whose `postMessage` keeps the transferred port, then plays the
 * extension by sending raw messages through that port. Answers, events and the closing message are
 * collected in `received`, while `invalidate` and `noteError` are mocks that show what the bridge
 * told the page. Channel messages arrive in later tasks, so those tests wait with `settle` or
 * `expect.poll` before they compare. The test of script errors needs no wait, since listeners of a
 * dispatched window event run synchronously.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ExtensionFrameContext } from '@/model/extensions/frame-protocol.ts'
import {
  createExtensionFrameBridge,
  type ExtensionFrameBridge,
  type FrameElement,
} from './extension-frame-bridge.ts'

const open: ExtensionFrameBridge[] = []
// A bridge listens on the window from its creation, so one left open would also hear the error
// events of later tests.
afterEach(() => open.splice(0).forEach(bridge => bridge.dispose()))

/** Connects a bridge, and returns the iframe's end of the channel. */
function connect(context: ExtensionFrameContext = { kind: 'rail', railItemId: 'a', part: 'button' }) {
  const received: Record<string, unknown>[] = []
  let port!: MessagePort
  const target = {
    postMessage(_message: unknown, _origin: string, [given]: MessagePort[]) {
      port = given!
      port.addEventListener('message', ({ data }) => received.push(data as Record<string, unknown>))
      // With `addEventListener`, a port holds back its messages until it is started.
      port.start()
    },
  }
  const [invalidate, noteError] = [vi.fn(), vi.fn()]
  const bridge = createExtensionFrameBridge({
    frame: () => ({ contentWindow: target }) as unknown as FrameElement,
    context: () => context,
    theme: () => null,
    visibility: () => ({ visible: true, focused: false }),
    async request(id, value) {
      // This promise never settles, so the call keeps occupying one of the places for running
      // calls.
      if (id === 'never') await new Promise(() => {})
      if (id === 'fail') throw new Error('Not today')
      return id === 'large' ? 'é'.repeat(200_000) : value
    },
    openLink: async () => {},
    setup: async method => method,
    invalidate,
    noteError,
    onReady: () => {},
  })
  open.push(bridge)
  // Loading hands over the port, so `send` would fail before this.
  bridge.onLoad()
  return {
    bridge,
    invalidate,
    noteError,
    target,
    received,
    send: (message: unknown) => port.postMessage(message),
  }
}
/** Waits for some turns of the event loop. A fixed time could be too short on a busy machine. */
async function settle(): Promise<void> {
  for (let turn = 0; turn < 20; turn++) await new Promise(done => setTimeout(done, 1))
}
const request = (id: string, value: unknown = 1) => ({ method: 'request', args: { id, value } })

test.each<[string, object, object]>([
  ['a request', request('echo', { a: 1 }), { value: { a: 1 } }],
  ['a failing request', request('fail'), { error: 'Not today' }],
  ['a request with a too large answer', request('large'), { error: 'MessageTooLarge' }],
  ['getContext', { method: 'getContext' }, { value: { kind: 'rail', railItemId: 'a', part: 'button' } }],
  ['getContext with arguments', { method: 'getContext', args: {} }, { error: 'InvalidArguments' }],
  ['getTheme without a readable theme', { method: 'getTheme' }, { error: 'ThemeUnavailable' }],
  ['a call with an additional field', { method: 'getContext', extra: 1 }, { error: 'InvalidMessage' }],
  ['the id 0', { id: 0, method: 'getContext' }, { error: 'InvalidMessage' }],
  ['an unknown method', { method: 'constructor' }, { error: 'UnknownMethod' }],
  ['a setup method outside of a setup', { method: 'setup.inspect' }, { error: 'NotSetupSession' }],
  [
    'a too long link',
    { method: 'openExternal', args: { url: 'x'.repeat(2049) } },
    { error: 'InvalidArguments' },
  ],
])('a frame that sends %s gets an answer', async (_, call, answer) => {
  const { received, send } = connect()
  // The case is spread last, so that its own `id: 0` can replace the 1.
  send({ type: 'call', id: 1, ...call })
  await settle()
  // Comparing the whole array also shows that there is exactly one answer. The link in the last
  // case has 2049 characters, one more than the bridge accepts.
  expect(received).toEqual([expect.objectContaining({ type: 'reply', ...answer })])
})

test.each<[string, unknown]>([
  ['something other than a call', 'hello'],
  ['a string as ID', { type: 'call', id: '1', method: 'getContext' }],
])('a frame that sends %s is closed', async (_, message) => {
  const { invalidate, send } = connect()
  send(message)
  await settle()
  expect(invalidate).toHaveBeenCalledWith('InvalidMessage')
})

test('a frame can run sixteen calls at a time, and is closed if it sends too many', async () => {
  const { invalidate, received, send } = connect()
  // Calls 1 to 16 never end and fill all places, so the 17th is refused while the channel stays
  // open.
  for (let id = 1; id <= 17; id++) send({ type: 'call', id, ...request('never') })
  await settle()
  expect(received).toEqual([{ type: 'reply', id: 17, error: 'TooManyRequests' }])
  // These calls are answered at once. They also count towards the limit.
  for (let id = 17; id < 1100; id++) send({ type: 'call', id, method: 'getVisibility' })
  // The loop sends 1083 calls, which is more than 1000 even if a new second began after the first
  // 17. It can start with the id 17 again, because a refused call isn't kept as running.
  await expect.poll(() => invalidate).toHaveBeenCalledWith('TooManyRequests')
})

test('a frame is closed after a few much too large messages', async () => {
  const { invalidate, received, send } = connect()
  const large = { type: 'call', id: 1, ...request('echo', 'x'.repeat(1e6)) }
  send(large)
  await settle()
  expect(received).toEqual([{ type: 'reply', id: 1, error: 'InvalidMessage' }])
  // Each of these counts as 400 messages, so the sums are 400, 800 and 1200, and the third within
  // a second passes the limit of 1000. Five more are enough even if the count starts again after
  // the first.
  for (let more = 0; more < 5; more++) send(large)
  await expect.poll(() => invalidate).toHaveBeenCalledWith('TooManyRequests')
})

test('a frame receives the events of its subscriptions until it is reloaded', async () => {
  const { bridge, invalidate, received, send } = connect()
  const subscribe = (id: number, method: string) =>
    send({ type: 'call', id, method, args: { subscriptionId: 5 } })
  subscribe(1, 'onVisibilityChange')
  // The id 5 is already taken by the first subscription, so this one is refused, and the theme
  // update below reaches nobody.
  subscribe(2, 'onThemeChange')
  await settle()
  bridge.update('onThemeChange', 'dark')
  bridge.update('onVisibilityChange', 'hidden')
  // 'hidden' was sent before this call arrives, so it is still delivered. 'shown' comes after it
  // and is not.
  subscribe(3, 'unsubscribe')
  await settle()
  bridge.update('onVisibilityChange', 'shown')
  // `connect` has already loaded the frame once. This second load closes the bridge, and the
  // reason is the last message on the channel.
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

test('a setup page can call setup methods', async () => {
  const { received, send } = connect({ kind: 'setup' })
  send({ type: 'call', id: 1, method: 'setup.beginSetup' })
  // Plain objects inherit a `constructor`, but it isn't in the list of setup methods.
  send({ type: 'call', id: 2, method: 'setup.constructor' })
  await settle()
  expect(received).toEqual([
    { type: 'reply', id: 1, value: 'beginSetup' },
    { type: 'reply', id: 2, error: 'UnknownMethod' },
  ])
})

test("errors of the frame's scripts are noted, but not what another page calls one", () => {
  const { bridge, noteError, target } = connect()
  const tell = (source: unknown, message: string) => {
    const event = new MessageEvent('message', { data: { type: 'orvo:error', message } })
    // The event's constructor doesn't accept a plain object like the fake target as `source`, so
    // the property is defined afterwards.
    Object.defineProperty(event, 'source', { value: source })
    dispatchEvent(event)
  }
  tell(target, 'x is not defined')
  tell(window, 'Other')
  bridge.dispose()
  tell(target, 'Late')
  expect(noteError.mock.calls).toEqual([['x is not defined']])
})
