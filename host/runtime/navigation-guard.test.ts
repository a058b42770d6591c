import { expect, test } from 'vitest'
import { type BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import { NavigationGuard } from './navigation-guard.ts'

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
