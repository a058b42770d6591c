import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fitToScreen, type Runtime } from './runtime/index.ts'
import { createWindow } from './window-placement.ts'

const screen = { x: 0, y: 30, width: 1366, height: 738 }
test.each([
  ['fits', [100, 50, 1200, 700], [100, 50, 1200, 700]],
  ['larger than the screen', [40, 40, 1600, 980], [0, 30, 1366, 738]],
  ['on a screen that has gone', [3000, 200, 1200, 600], [166, 168, 1200, 600]],
  ['above and left of the screen', [-500, -20, 1200, 600], [0, 30, 1200, 600]],
])('a window that %s is wholly seen', (_, given, seen) => {
  const bounds = ([x, y, width, height]: number[]) => ({ x, y, width, height }) as typeof screen
  expect(fitToScreen(bounds(given), screen)).toEqual(bounds(seen))
})

test("a place that can't be saved, as on a full disk, is saved with the next change", async () => {
  const profile = join(mkdtempSync(join(tmpdir(), 'orvo-place-')), 'missing')
  const window = { on() {}, closed: new Promise(() => {}) }
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  const runtime = {
    handle: (name: string, handler: () => unknown) => handlers.set(name, handler),
    openWindow: () => Promise.resolve(window),
  }
  await createWindow(runtime as unknown as Runtime, profile)
  vi.useFakeTimers()
  const moveTo = (x: number) => {
    void handlers.get('placement:report')!(window, { window: { ...screen, x }, screen })
    vi.runAllTimers()
  }
  moveTo(0)
  mkdirSync(profile)
  moveTo(0)
  vi.useRealTimers()
  expect(JSON.parse(readFileSync(join(profile, 'window.json'), 'utf8'))).toMatchObject(screen)
})
