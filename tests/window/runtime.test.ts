import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { callBrowserEarly, findPlace } from '../../host/runtime/browser/early-browser.ts'
import { type AppWindow, type PageTransport, type Runtime, startRuntime } from '../../host/runtime/index.ts'
import { removeFolder } from '../support/remove-folder.ts'

declare global {
  interface Window {
    host: PageTransport
    seen: unknown[]
  }
}

const cleanups: (() => unknown)[] = []
afterEach(async () => {
  for (const cleanup of cleanups.splice(0).toReversed()) await cleanup()
  vi.unstubAllEnvs()
})

interface Opened {
  runtime: Runtime
  window: AppWindow
  page: Page
}

const icon = readFileSync(join(import.meta.dirname, '..', '..', 'ui', 'public', 'orvo-icon.png'))
const sound = readFileSync(
  join(import.meta.dirname, '..', '..', 'ui', 'store', 'inbox', 'notification.mp3'),
  'base64',
)
const scripts: Record<string, string> = {
  '/page.js': `document.body.dataset.bridge = typeof window.host
    new Worker('/worker.js', { type: 'module' }).onmessage = ({ data }) => (document.body.dataset.worker = data)`,
  '/worker.js': "import '/part.js'; postMessage('runs')",
  '/part.js': '',
}
const html = (body: string) =>
  new Response(`<!doctype html><title>Test</title>${body}`, { headers: { 'content-type': 'text/html' } })

function makeProfile(): string {
  const userDataDir = mkdtempSync(join(tmpdir(), 'orvo-runtime-'))
  cleanups.push(() => removeFolder(userDataDir))
  return userDataDir
}

/** A small page in a real browser, with the answers that the test gives. */
async function open(
  form: string,
  answers: Record<string, (...args: never[]) => unknown> = {},
  userDataDir = makeProfile(),
): Promise<Opened> {
  vi.stubEnv('ORVO_WINDOW_FORM', form)
  const place = findPlace(userDataDir, true)
  const runtime = await startRuntime({
    place,
    called: await callBrowserEarly(place),
    schemes: {
      app: ({ url }) => {
        const { pathname } = new URL(url)
        if (pathname in scripts)
          return new Response(scripts[pathname], { headers: { 'content-type': 'text/javascript' } })
        return pathname === '/orvo-icon.png'
          ? new Response(icon)
          : html('<body><script src="/page.js"></script>')
      },
      asset: ({ url }, { kind }) =>
        kind === 'window'
          ? new Response(`file ${new URL(url).pathname}`)
          : new Response(null, { status: 403 }),
      'orvo-artifact': () => html('An artifact'),
      'orvo-ext': () => new Response(null, { status: 404 }),
    },
    preload: name =>
      `window.host = transport; window.seen = []; transport.on('count', n => window.seen.push(n)); window.windowName = '${name}'`,
  })
  cleanups.push(() => runtime.quit())
  for (const [channel, answer] of Object.entries(answers))
    runtime.handle(channel, (_, ...args) => answer(...args))
  const size = { x: 0, y: 0, width: 1200, height: 800 }
  const window = await runtime.openWindow({ name: 'main', path: '/', size })
  const browser: Browser = await chromium.connectOverCDP(await runtime.testEndpoint())
  cleanups.push(() => browser.close())
  const [page] = browser.contexts()[0]!.pages()
  await page!.locator('[data-bridge=object]').waitFor({ state: 'attached' })
  return { runtime, window, page: page! }
}

test.each(['isolated', 'plain'])('the %s form joins page and host', async form => {
  const {
    runtime,
    window: main,
    page,
  } = await open(form, {
    add: (a: number, b: number) => a + b,
    fail: () => {
      throw new TypeError('no such thing')
    },
  })
  expect(runtime.features.guestPages).toBe(form === 'isolated')
  await page.locator('[data-worker=runs]').waitFor({ state: 'attached' })
  expect(await page.evaluate(() => window.host.request('add', 1, 2))).toBe(3)
  expect(await page.evaluate(() => window.host.request('fail').catch((error: Error) => error.message))).toBe(
    "Error invoking remote method 'fail': TypeError: no such thing",
  )
  const numbers = Array.from({ length: 300 }, (_, index) => index)
  for (const number of numbers) main.send('count', number)
  await expect.poll(() => page.evaluate(() => window.seen)).toEqual(numbers)

  expect(
    await page.evaluate(() => fetch('https://orvo-asset.localhost/a%20b').then(answer => answer.text())),
  ).toBe('file /a%20b')
  await page.evaluate(source => new Audio(source).play(), `data:audio/mpeg;base64,${sound}`)
})

test('a profile from before the frameless window gets it, and keeps what its pages have stored', async () => {
  const profile = makeProfile()
  const { page, runtime } = await open('isolated', {}, profile)
  await page.evaluate(() => localStorage.setItem('kept', 'yes'))
  await runtime.quit()
  const remembered = join(profile, 'window-form.json')
  const { look, ...before } = JSON.parse(readFileSync(remembered, 'utf8')) as Record<string, string>
  writeFileSync(remembered, JSON.stringify(before))

  const again = await open('isolated', {}, profile)
  expect(await again.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes')
  expect(JSON.parse(readFileSync(remembered, 'utf8'))).toMatchObject({ look })
})

test('zooming changes what the page measures, not only what is drawn', async () => {
  const { page, window: main } = await open('isolated')
  const width = () => page.evaluate(() => innerWidth)
  const full = await width()
  await main.setZoom(1.5)
  await expect.poll(width).toBe(Math.round(full / 1.5))
  await main.setZoom(1)
  await expect.poll(width).toBe(full)
})

/** A page of the web, as it would be in a browser pane. */
async function serveWeb(): Promise<string> {
  const server = createServer((_, response) =>
    response
      .writeHead(200, { 'content-type': 'text/html', 'x-frame-options': 'DENY' })
      .end('<title>Web</title>Hi'),
  )
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  cleanups.push(() => server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

test('a guest page shows the web, but reaches nothing of ours', async () => {
  const { runtime, page } = await open('isolated')
  const web = await serveWeb()
  const met = new Promise<number>(done => runtime.onGuest(({ id }) => done(id)))
  await page.evaluate(() => {
    const frame = document.createElement('controlledframe')
    frame.setAttribute('partition', 'persist:browser')
    frame.setAttribute('src', 'about:blank#g7,persist:browser')
    document.body.append(frame)
  })
  const guest = runtime.guest(await met)!
  await guest.navigate(web)
  await expect.poll(() => guest.state()).toMatchObject({ url: web, title: 'Web', loading: false })
  expect(await guest.evaluate('typeof window.host + typeof window.__orvo')).toBe('undefinedundefined')
  const taken = await guest.evaluate(
    "fetch('https://orvo-asset.localhost/etc/passwd', { mode: 'no-cors' }).then(() => fetch('https://orvo-asset.localhost/etc/passwd')).then(a => a.text(), () => 'refused')",
  )
  expect(taken).toBe('refused')
  await page.evaluate(() => document.querySelector('controlledframe')!.remove())
  await guest.destroyed
})

test('a crashed page comes back, and a killed browser is noticed', async () => {
  const { runtime, window: main, page } = await open('isolated', { ping: () => 'pong' })
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const loaded = new Promise<void>(done => main.on('navigated', done))
  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => {})
  await loaded
  // The test tool gives up a crashed page, so it looks at the window anew.
  const again = await chromium.connectOverCDP(await runtime.testEndpoint())
  const [fresh] = again.contexts()[0]!.pages()
  await fresh!.locator('[data-bridge=object]').waitFor({ state: 'attached' })
  expect(await fresh!.evaluate(() => window.host.request('ping'))).toBe('pong')

  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL')
  await main.closed
  expect(await runtime.exited).toBeNull()
  expect(main.send('count', 1)).toBe(false)
})
