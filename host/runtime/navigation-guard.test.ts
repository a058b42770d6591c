import { expect, test } from 'vitest'
import { type BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import { NavigationGuard } from './navigation-guard.ts'

test("an extension's frame opens in a new embedded page, and not in place of a web page", () => {
  const guard = new NavigationGuard(new BrowserSession({} as BrowserPipe), () => false)
  const mayOpen = (origin: string) =>
    guard.mayGo(origin, { kind: 'guest', origin }, 'https://orvo-x-1.localhost/')
  expect(['', 'about:', 'https://example.com', 'null'].map(mayOpen)).toEqual([true, true, false, false])
})
test("a popup of an artifact can't load another site, as the artifact itself can't", () => {
  const root = new BrowserSession({} as BrowserPipe)
  const guard = new NavigationGuard(root, () => false)
  const popup = { kind: 'guest', origin: 'null' } as const
  expect(guard.mayGo('page', { kind: 'guest', origin: 'about:' }, 'https://orvo-a-1.localhost/')).toBe(true)
  for (const [targetId, openerId] of [
    ['own', 'page'],
    ['other', 'web'],
  ]) {
    root.take({ method: 'Target.targetCreated', params: { targetInfo: { targetId, openerId } } })
  }
  expect(guard.mayGo('own', popup, 'https://example.com/?secret')).toBe(false)
  expect(guard.mayGo('other', popup, 'https://example.com/')).toBe(true)
})
