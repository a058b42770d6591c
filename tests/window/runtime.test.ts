import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { callBrowserEarly, findPlace } from '../../host/runtime/browser/early-browser.ts'
import {
  type AppWindow,
  type GuestPage,
  type PageTransport,
  type Runtime,
  startRuntime,
} from '../../host/runtime/index.ts'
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

/** Creates a profile in a path that the locale can't represent. */
function makeProfile(): string {
  vi.stubEnv('LC_ALL', 'C')
  const userDataDir = mkdtempSync(join(tmpdir(), 'orvo-größe-'))
  cleanups.push(() => removeFolder(userDataDir))
  return userDataDir
}

const readFiles: string[] = []
/** Opens a small page in a real browser, with the given request handlers. */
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
      file({ url }) {
        readFiles.push(url)
        return html('A file')
      },
      'orvo-artifact': ({ url, headers }, from) =>
        url.endsWith('/headers')
          ? Response.json({
              client: headers.get('x-orvo-client'),
              from: headers.get('x-orvo-from'),
              ...from,
            })
          : html('An artifact'),
      'orvo-ext': ({ url }) =>
        url.endsWith('.js')
          ? new Response('Function(decodeURIComponent(location.hash.slice(1)))()', {
              headers: { 'content-type': 'text/javascript' },
            })
          : html('An extension<script src="/frame.js"></script>'),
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

test.each(['isolated', 'plain'])('the %s form connects page and host', async form => {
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

test('a profile of an earlier version gets the current window, and keeps the storage of its pages', async () => {
  const profile = makeProfile()
  const { page, runtime } = await open('isolated', {}, profile)
  await page.evaluate(() => localStorage.setItem('kept', 'yes'))
  await runtime.quit()
  const remembered = join(profile, 'window-form.json')
  const { manifest, ...before } = JSON.parse(readFileSync(remembered, 'utf8')) as Record<string, string>
  writeFileSync(remembered, JSON.stringify(before))

  const again = await open('isolated', {}, profile)
  expect(await again.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes')
  expect(JSON.parse(readFileSync(remembered, 'utf8'))).toMatchObject({ manifest })
})

test("only text fields open the browser's menu, and selected text gets the page's menu", async () => {
  const { page } = await open('isolated')
  await page.evaluate(() => {
    document.body.innerHTML =
      '<p id=plain>Plain</p><p id=stopped>Stopped</p><p id=selected>Selected</p><input id=field>'
    const extension = document.createElement('iframe')
    const tell =
      "addEventListener('contextmenu', e => setTimeout(() => parent.postMessage(e.defaultPrevented, '*')))"
    extension.src = `https://orvo-x-abcdefgh.localhost/#${encodeURIComponent(`${tell}; parent.postMessage('loaded', '*')`)}`
    extension.id = 'extension'
    document.body.append(extension)
    addEventListener('message', event => window.seen.push(event.data))
    document.querySelector('#stopped')!.addEventListener('contextmenu', event => event.stopPropagation())
    addEventListener(
      'contextmenu',
      event => {
        if (event.target === document) window.seen.push('selection')
        else setTimeout(() => window.seen.push(event.defaultPrevented))
      },
      true,
    )
  })
  const rightClick = (id: string) =>
    page.locator(`#${id}`).click({ button: 'right', position: { x: 8, y: 8 } })
  const seen = () => page.evaluate(() => window.seen)
  await expect.poll(seen).toEqual(['loaded'])
  await rightClick('extension')
  await expect.poll(seen).toEqual(['loaded', true])
  for (const id of ['plain', 'stopped', 'field']) await rightClick(id)
  await page.evaluate(() => getSelection()!.selectAllChildren(document.querySelector('#selected')!))
  await rightClick('selected')
  await expect.poll(seen).toEqual(['loaded', true, true, true, false, 'selection', true])
})

test('zooming also changes the sizes that the page measures', async () => {
  const { page, window: main } = await open('isolated')
  const width = () => page.evaluate(() => innerWidth)
  const full = await width()
  await main.setZoom(1.5)
  await expect.poll(width).toBe(Math.round(full / 1.5))
  await main.setZoom(1)
  await expect.poll(width).toBe(full)
})

/** Simulates a website for a browser pane. */
const requests: string[] = []
async function serveWeb(): Promise<string> {
  const server = createServer((request, response) => {
    requests.push(request.url!)
    response
      .writeHead(200, {
        'content-type': 'text/html',
        'x-frame-options': 'DENY',
        // The browser treats this page as if it came from the internet.
        ...(request.url === '/public' && { 'content-security-policy': 'treat-as-public-address' }),
      })
      .end('<title>Web</title>Hi')
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  cleanups.push(() => server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

let lastGuest = 0
async function embed({ runtime, page }: Opened, partition: string): Promise<GuestPage> {
  const id = ++lastGuest
  const met = new Promise<void>(done => runtime.onGuest(guest => guest.id === id && done()))
  await page.evaluate(
    ([store, address]) => {
      const frame = document.createElement('controlledframe')
      frame.setAttribute('partition', store!)
      frame.setAttribute('src', address!)
      document.body.append(frame)
    },
    [partition, `about:blank#g${id},${partition}`],
  )
  await met
  return runtime.guest(id)!
}

test("an embedded page loads websites, but can't access the application", async () => {
  const opened = await open('isolated')
  const { page } = opened
  const web = await serveWeb()
  const guest = await embed(opened, 'persist:browser')
  await guest.navigate(web)
  await expect.poll(() => guest.state()).toMatchObject({ url: web, title: 'Web', loading: false })
  expect(await guest.evaluate('typeof window.host + typeof window.__orvo')).toBe('undefinedundefined')
  await guest.evaluate('window.isOld = true')
  await guest.reload()
  await expect.poll(() => guest.evaluate('typeof isOld').catch(() => '')).toBe('undefined')
  expect(await page.evaluate(() => document.querySelectorAll('controlledframe').length)).toBe(1)
  const taken = await guest.evaluate(
    "fetch('https://orvo-asset.localhost/etc/passwd', { mode: 'no-cors' }).then(() => fetch('https://orvo-asset.localhost/etc/passwd')).then(a => a.text(), () => 'refused')",
  )
  expect(taken).toBe('refused')
  const local = await serveWeb()
  const ask = `fetch('${local}', { mode: 'no-cors' }).then(() => 'reached', () => 'refused')`
  expect(await guest.evaluate(ask)).toBe('reached')
  await guest.navigate(`${web}public`)
  expect(await guest.evaluate(ask)).toBe('refused')
  await page.evaluate(() => document.querySelector('controlledframe')!.remove())
  await guest.destroyed
})

const ARTIFACT = 'orvo-artifact://11111111-1111-4111-8111-111111111111'
/** The URL as it is seen by the page. */
const inBrowser = (url: string) => url.replace(/^orvo-artifact:\/\/([\w-]+)/, 'https://orvo-a-$1.localhost')

test("frames can't navigate to forbidden URLs", async () => {
  const opened = await open('isolated')
  const { page } = opened
  const web = await serveWeb()
  const guest = await embed(opened, 'persist:browser')
  const artifact = await embed(opened, 'persist:artifacts')
  const wished: unknown[] = []
  artifact.on('openUrl', wish => wished.push(wish))
  await guest.navigate(web)
  await artifact.navigate(`${ARTIFACT}/`)
  await expect.poll(() => artifact.state().title).toBe('Test')
  await expect.poll(() => guest.state().title).toBe('Web')

  const leave = async (from: GuestPage, url: string) => {
    await from.evaluate(`location = ${JSON.stringify(inBrowser(url))}; 0`)
    await new Promise(done => setTimeout(done, 300))
    return from.state().url
  }
  expect(await leave(guest, `${ARTIFACT}/`)).toBe(web)
  // A local file opens only if the person requests it, or from another file.
  const file = 'https://orvo-file.localhost/home/report.html'
  const read = `fetch('${file}', { mode: 'no-cors' }).then(() => 'reads', () => 'refused')`
  expect(await leave(guest, file)).toBe(web)
  expect(await guest.evaluate(read)).toBe('refused')
  expect(await artifact.evaluate(read)).toBe('refused')
  await guest.navigate('file:///home/report.html')
  await expect.poll(() => guest.state()).toMatchObject({ url: 'file:///home/report.html', title: 'Test' })
  // A file keeps data of its own, and reads no others.
  const keep = `localStorage.words = [localStorage.words, location.pathname].join(' ')`
  expect(await guest.evaluate(keep)).toBe(' /home/report.html')
  const readOther = `fetch('other.html').then(() => 'reads', () => 'refused')`
  expect(await guest.evaluate(readOther)).toBe('refused')
  // Frames can only show files below their own folder. Otherwise a page in an agent's folder could show the agent any file, also by
  // calling itself otherwise for a moment.
  await guest.evaluate(`history.replaceState(0, '', '/')`)
  await expect.poll(() => guest.state().url).toBe('file:///')
  await guest.evaluate(
    `document.body.append(Object.assign(document.createElement('iframe'), { src: '/etc/passwd' }))`,
  )
  await guest.evaluate(`history.replaceState(0, '', '/home/report.html')`)
  await guest.evaluate(
    `for (const path of ['/etc/passwd', '../etc/passwd', 'parts/one.html'])
      document.body.append(Object.assign(document.createElement('iframe'), { src: path }))`,
  )
  await expect.poll(() => readFiles).toContain('file:///home/parts/one.html')
  expect(readFiles.join()).not.toContain('passwd')
  await leave(guest, 'other.html')
  await expect.poll(() => guest.state().url).toBe('file:///home/other.html')
  expect(await guest.evaluate(keep)).toBe(' /home/other.html')
  expect(await leave(artifact, ARTIFACT.replaceAll('1', '2'))).toBe(`${ARTIFACT}/`)
  expect(await leave(artifact, `${web}?secret`)).toBe(`${ARTIFACT}/`)
  await page.locator('controlledframe').last().click()
  expect(await leave(artifact, `${web}?asked`)).toBe(`${ARTIFACT}/`)
  await expect
    .poll(() => wished)
    .toMatchObject([
      { url: `${web}?secret`, userGesture: false },
      { url: `${web}?asked`, userGesture: true },
    ])
  await leave(artifact, `${ARTIFACT}/next`)
  await expect.poll(() => artifact.state().url).toBe(`${ARTIFACT}/next`)

  // An extension's frame must not send data away by navigating, and links do nothing.
  requests.length = 0
  const extension = (script: string) =>
    page.evaluate(async source => {
      const frame = document.createElement('iframe')
      frame.setAttribute('sandbox', 'allow-scripts')
      const told = new Promise(done => addEventListener('message', event => done(event.data)))
      frame.src = `https://orvo-x-abcdefgh.localhost/#${encodeURIComponent(source)}`
      document.body.append(frame)
      return told
    }, script)
  const link = `const link = document.createElement('a'); link.href = '${web}?link'; document.body.append(link); link.click()`
  expect(await extension(`${link}; setTimeout(() => parent.postMessage('stays', '*'), 300)`)).toBe('stays')
  await extension(`parent.postMessage('leaves', '*'); location = '${web}?leaves'`)
  await new Promise(done => setTimeout(done, 500))
  expect(requests).toEqual([])

  // The data API receives its own headers, but a page can't forge the sender.
  const told = await artifact.evaluate(
    "fetch('/headers', { headers: { 'x-orvo-client': 'me', 'x-orvo-from': 'window app://bundle' } }).then(a => a.json())",
  )
  expect(told).toEqual({
    client: 'me',
    from: null,
    kind: 'guest',
    origin: ARTIFACT,
  })
})

test('a crashed page is reloaded, and a killed browser is detected', async () => {
  const { runtime, window: main, page } = await open('isolated', { ping: () => 'pong' })
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const loaded = new Promise<void>(done => main.on('navigated', done))
  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => {})
  await loaded
  // The test tool drops crashed pages, so it connects again.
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
