/*
 * Runs `keepSessionCookies` on a fake session that answers the cookie query from a fixed list and
 * records the parameters of other calls, so `set` shows what would be stored.
 */
import { expect, test } from 'vitest'
import type { BrowserSession } from './browser/browser-pipe.ts'
import { keepSessionCookies } from './session-cookies.ts'

test('cookies are kept as they are, except for those of anonymous frames', async () => {
  const own = { name: 'id', path: '/', secure: true, httpOnly: true, sameSite: 'Lax', session: true }
  const shared = { ...own, value: 'shared', domain: '.shop.test' }
  const chips = { topLevelSite: 'https://news.test', hasCrossSiteAncestor: true }
  const cookies = [
    shared,
    { ...own, value: 'host', domain: 'shop.test', partitionKey: chips },
    { ...own, value: 'anonymous', domain: 'shop.test', partitionKeyOpaque: true },
    { ...own, value: 'dated', domain: 'shop.test', session: false },
  ]
  const set: unknown[] = []
  const send = async (method: string, params: unknown) =>
    method === 'Network.getAllCookies' ? { cookies } : set.push(params)
  await keepSessionCookies({ send } as unknown as BrowserSession)
  // The `dated` cookie is left out too, as it isn't a session cookie.
  expect(set).toMatchObject([
    shared,
    { ...own, value: 'host', url: 'https://shop.test/', partitionKey: chips },
  ])
  // `toMatchObject` ignores extra properties, so the missing `domain` needs its own check.
  expect(set[1]).not.toHaveProperty('domain')
})
