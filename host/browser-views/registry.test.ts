/*
 * Checks that popups and new tabs need a gesture of the person, and that a hanging window is still
 * asked to close. The tests feed browser events into a session with `take` and then ask the
 * registry or the pipe what came of them. Sessions are kept by id in a shared record, so each test
 * uses page ids of its own.
 */
import { BROWSER_PARTITION } from '@shared/browser-views.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type BrowserPipe, BrowserSession } from '../runtime/browser/browser-pipe.ts'
import type { Downloads } from '../runtime/downloads.ts'
import { Guest } from '../runtime/guest.ts'
import { type BrowserViewNews, BrowserViewRegistry } from './registry.ts'

const sessions: Record<string, BrowserSession> = {}
/** Answers each request to the browser with an empty history, which is all that a page needs here. */
const pipe = {
  forward: (_, answered) => answered({ result: { currentIndex: 0, entries: [] } }),
  // Returns the same session for the same id, so that events which a test feeds in reach the page
  // that holds it.
  session: id => (sessions[id] ??= new BrowserSession(pipe, id)),
} as Pick<BrowserPipe, 'forward' | 'session'> as BrowserPipe
// Set afterwards, as creating the root session needs the finished pipe.
Object.assign(pipe, { root: pipe.session('root') })

const create = (id: number) =>
  new Guest(id, BROWSER_PARTITION, `${id}`, pipe.session(`${id}`), pipe, {} as Downloads)
async function openPage(page: Guest): Promise<BrowserViewRegistry> {
  await page.start()
  const news: Partial<BrowserViewNews> = { state() {} }
  // Finds the page at once for any id, so `attach` doesn't wait for it. The empty address passed
  // below keeps it from navigating.
  const runtime = { guest: () => page, onGuest: () => () => {} }
  const registry = new BrowserViewRegistry(runtime, news as BrowserViewNews)
  await registry.attach('browser', page.id, '')
  return registry
}

test('a frame covers its page with a window only after a click or key in it, so that it never takes typed words', async () => {
  const page = create(1)
  const registry = await openPage(page)
  sessions[1]!.take({ method: 'Target.attachedToTarget', params: { sessionId: 'frame' } })
  // Told before `showOpened` is called, which would otherwise wait for a popup until its time is
  // up.
  page.tell('opened', create(2))
  const view = registry.get('browser')
  const open = (from: string, ...gestures: boolean[]) => {
    for (const userGesture of gestures) {
      const params = { url: 'about:blank', userGesture, windowFeatures: [] }
      sessions[from]!.take({ method: 'Page.windowOpen', params })
    }
    return registry.showOpened(view)
  }
  // The successful case must come last: once the popup is shown, it has taken the page's place in
  // the pane, and further calls for this view return false.
  expect(await open('1', false)).toBe(false)
  expect(await open('frame', false)).toBe(false)
  // The browser counts a click for the first of two windows only.
  expect(await open('frame', true, false)).toBe(true)
})

test('each press opens one tab, also if the window is too busy to answer at once', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const registry = await openPage(create(3))
  const press = () =>
    sessions[3]!.take({ method: 'Runtime.bindingCalled', params: { name: 'orvoKey', payload: 'pressed' } })
  const url = 'https://shop.test/'
  // No window was announced beforehand, so the text is only there if the page may open a tab.
  const place = () => registry.placeWindow(registry.get('browser'), url).text
  expect(place()).toBeUndefined()
  press()
  press()
  vi.advanceTimersByTime(2000)
  // Two presses allow two tabs even 2 seconds later, and each tab uses up one press.
  expect([place(), place(), place()]).toEqual([url, url, undefined])
})

test('a window that hangs can be closed', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const asked: string[] = []
  // Notes each request but never answers, like a browser whose window hangs.
  const hung = { forward: ({ method }) => void asked.push(method!) } as Pick<
    BrowserPipe,
    'forward'
  > as BrowserPipe
  Object.assign(hung, { root: new BrowserSession(hung) })
  const window = new Guest(4, BROWSER_PARTITION, '4', new BrowserSession(hung), hung, {} as Downloads, true)
  // Not awaited, as the fake clock only moves on in the next line.
  void window.closeWindow()
  await vi.advanceTimersByTimeAsync(3000)
  expect(asked).toContain('Target.closeTarget')
})
