/*
 * Checks how a window's bounds are corrected after its page reports a resize. `resize` builds a
 * `BrowserWindow` on an event emitter, then emits a page context and a `runtime:resize` message
 * with the screen's area. Each test supplies its own `send`, which plays the browser by holding
 * the bounds, and judges the outcome by these bounds or by the methods called.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import type { BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import type { PageZoom } from './page-zoom.ts'
import type { Bounds } from './types.ts'
import { BINDING, BrowserWindow } from './window.ts'

const MAIN = { width: 1100, height: 700 }
const projector = { x: 0, y: 0, width: 960, height: 510 }
const monitor = { x: 0, y: 30, width: 1920, height: 1050 }

interface Placed {
  left: number
  top: number
  width: number
  height: number
  windowState: string
}
type Send = (method: string, options: { bounds?: Placed }) => Promise<{ windowId: number; bounds: Placed }>
/** Opens a window, and tells it that its size has changed. */
function resize(send: Send, screen: Bounds, minimum: typeof MAIN, isFixed: boolean): BrowserWindow {
  const session = new EventEmitter()
  const window = new BrowserWindow(
    'main',
    'frame',
    session as unknown as BrowserSession,
    { root: { send } } as unknown as BrowserPipe,
    'app://page',
    new Map(),
    {} as PageZoom,
  )
  window.setMinimum(minimum, isFixed)
  const auxData = { isDefault: true, frameId: 'frame' }
  session.emit('Runtime.executionContextCreated', { context: { id: 1, origin: 'app://page', auxData } })
  const payload = JSON.stringify({ page: 'first', channel: 'runtime:resize', args: [screen] })
  session.emit('Runtime.bindingCalled', { name: BINDING, payload, executionContextId: 1 })
  return window
}

// Given and expected bounds are left, top, width and height. On `projector`, the minimum of
// 1100x700 is capped to 960x510. A fixed window of 428x528 at top 40 becomes 510 high and moves to
// top 0, but stays at left 10, as 10 + 428 fits in 960.
test.each([
  ['gets its minimum size', MAIN, false, monitor, [10, 40, 800, 500], [10, 40, 1100, 700]],
  ['keeps a larger size', MAIN, false, monitor, [10, 40, 1400, 900], [10, 40, 1400, 900]],
  ["isn't made larger than a small screen", MAIN, false, projector, [50, 40, 800, 400], [0, 0, 960, 510]],
  [
    'of fixed size gets it again',
    { width: 428, height: 528 },
    true,
    monitor,
    [10, 40, 900, 900],
    [10, 40, 428, 528],
  ],
  [
    'of fixed size fits on a small screen',
    { width: 428, height: 528 },
    true,
    projector,
    [10, 40, 428, 528],
    [10, 0, 428, 510],
  ],
])('a resized window %s', async (_, minimum, isFixed, screen, given, expected) => {
  const [left, top, width, height] = given
  let bounds = { left, top, width, height, windowState: 'normal' }
  const send: Send = (method, options) => {
    if (method === 'Browser.setWindowBounds') bounds = { ...bounds, ...options.bounds }
    return Promise.resolve({ windowId: 1, bounds })
  }
  const window = resize(send, screen, minimum, isFixed)
  // The correction goes through promises that `resize` doesn't return, so the bounds are polled.
  await expect.poll(() => [bounds.left, bounds.top, bounds.width, bounds.height]).toEqual(expected)
  window.markGone()
})

test('a window stays maximized although the browser reports its new size before its new state', async () => {
  const bounds = { left: 0, top: 30, width: 1920, height: 1050, windowState: 'normal' }
  const asked: string[] = []
  const window = resize(
    async method => {
      // The copy still says `normal` in the first answer; later calls see `maximized`.
      const now = { ...bounds }
      bounds.windowState = 'maximized'
      asked.push(method)
      return { windowId: 1, bounds: now }
    },
    monitor,
    MAIN,
    false,
  )
  // A call that must not happen can't be polled for, so the window gets 20 ms to make it.
  await new Promise(resolve => setTimeout(resolve, 20))
  expect(asked).not.toContain('Browser.setWindowBounds')
  window.markGone()
})
