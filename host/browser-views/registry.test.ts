import { BROWSER_PARTITION } from '@shared/browser-views.ts'
import { expect, test } from 'vitest'
import { type BrowserPipe, BrowserSession } from '../runtime/browser/browser-pipe.ts'
import type { Downloads } from '../runtime/downloads.ts'
import { Guest } from '../runtime/guest.ts'
import { type BrowserViewNews, BrowserViewRegistry } from './registry.ts'

const sessions: Record<string, BrowserSession> = {}
/** Answers each request to the browser with an empty history, which is all that a page needs here. */
const pipe = {
  forward: (_, answered) => answered({ result: { currentIndex: 0, entries: [] } }),
  session: id => (sessions[id] ??= new BrowserSession(pipe, id)),
} as Pick<BrowserPipe, 'forward' | 'session'> as BrowserPipe
Object.assign(pipe, { root: pipe.session('root') })

test('a frame covers its page with a window only after a click or key in it, so that it never takes typed words', async () => {
  const create = (id: number) =>
    new Guest(id, BROWSER_PARTITION, `${id}`, pipe.session(`${id}`), pipe, {} as Downloads)
  const page = create(1)
  await page.start()
  sessions[1]!.take({ method: 'Target.attachedToTarget', params: { sessionId: 'frame' } })
  const registry = new BrowserViewRegistry({ guest: () => page, onGuest: () => () => {} }, {
    state() {},
  } as Partial<BrowserViewNews> as BrowserViewNews)
  await registry.attach('browser', 1, '')
  page.tell('opened', create(2))
  const view = registry.get('browser')
  const open = (from: string, userGesture: boolean) => {
    const params = { url: 'about:blank', userGesture, windowFeatures: [] }
    sessions[from]!.take({ method: 'Page.windowOpen', params })
    return registry.showOpened(view)
  }
  expect(await open('1', false)).toBe(false)
  expect(await open('frame', false)).toBe(false)
  expect(await open('frame', true)).toBe(true)
})
