import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { connectPage, makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { reachInPage } from '../support/reach-in-page.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '20' }
let app: OpenApp
let page: Page
let server: Server
let web: string
/** Pages that were requested from the web server. */
let asked: string[]

const SHOP = `<!doctype html><title>Shop</title><body style="margin:0">
  <input id="name" aria-label="Name" style="display:block;width:300px;height:40px">
  <button id="ask" style="display:block;width:300px;height:40px" onclick="out.textContent = 'You are ' + prompt('Who?', 'nobody')">Ask</button>
  <a href="/two" target="_blank" style="display:block;width:300px;height:40px">Second window</a>
  <a href="/report.csv" style="display:block;width:300px;height:40px">Report</a>
  <button style="display:block;width:300px;height:40px" onclick="film.requestFullscreen()">Watch</button>
  <video id="film"></video>
  <button id="buy" onclick="out.textContent = 'Bought'">Buy</button><p id="out"></p>`

/** The first popup is empty at first, like those that wait for a response before they navigate. The second one has a URL. */
const SIGN_IN = `<!doctype html><title>Sign in</title><body style="margin:0">
  <button style="display:block;width:300px;height:40px" onclick="this.textContent = 'Wait'; setTimeout(() => {
    const opened = window.open('about:blank', 'account', 'width=400,height=500')
    opened.document.write('One moment')
    // This navigation is refused; otherwise the popup would belong to the artifact.
    opened.location = 'https://orvo-a-11111111-1111-4111-8111-111111111111.localhost/'
    setTimeout(() => (opened.location = '/account'), 400)
  }, 1500)">Sign in</button>
  <button style="display:block;width:300px;height:40px" onclick="this.textContent = 'Wait'; setTimeout(() =>
    window.open('/account', 'account', 'width=400,height=500'), 1500)">Sign in at once</button>
  <button style="display:block;width:300px;height:40px" onclick="this.textContent = 'Wait'; setTimeout(() =>
    window.open(location.origin.replace('127.0.0.1', 'localhost') + '/provider', '_blank'), 1500)">Sign in elsewhere</button>
  <script>
    const frame = document.body.appendChild(document.createElement('iframe'))
    frame.src = location.origin.replace('127.0.0.1', 'localhost') + '/widget'
    frame.style = 'display:block;border:0;height:40px'
    onmessage = ({ data }) => document.body.append((document.title = 'Hello ' + data))
  </script>`
/** Frame of another site that signs in by itself, as the buttons of large providers do. */
const WIDGET = `<!doctype html><body style="margin:0"><button style="width:300px;height:40px" onclick="
  parent.postMessage('Wait', '*'); setTimeout(() => window.open('/callback', '_blank'), 1500)">Sign in there</button>
  <script>onmessage = ({ data }) => parent.postMessage(data, '*')</script>`

/** Page of another site where somebody signs in, and the one to which that site returns. */
const PROVIDER = `<!doctype html><title>Provider</title>
  <script>location = location.origin.replace('localhost', '127.0.0.1') + '/callback'</script>`
const CALLBACK = `<!doctype html><title>Callback</title><script>opener.postMessage('Grace', '*'); close()</script>`

const ORDER = `<!doctype html><title>Order</title><body style="margin:0"><form method="post" action="/ordered" style="margin:0">
  <button style="display:block;width:300px;height:40px">Buy</button></form>
  <input aria-label="Note" style="display:block;width:300px;height:40px" oninput="onbeforeunload = () => 'Unsaved'">
  <a href="/two" style="display:block;width:300px;height:40px">Second page</a>`

/** Service worker that answers all requests itself, as those of many sites do. */
const WORKER = `oninstall = () => skipWaiting(); onactivate = event => event.waitUntil(clients.claim())
  onfetch = event => event.respondWith(fetch(event.request))`
const FRAMED = `<!doctype html><title>Framed</title><body style="margin:0">
  <a href="/two" target="inner" style="display:block;width:300px;height:40px">Second page</a>
  <iframe name="inner" src="/order" style="border:0;width:300px;height:200px"></iframe>`

beforeEach(async () => {
  asked = []
  server = createServer(({ headers, method, url }, response) => {
    asked.push(method === 'GET' ? url! : `${method} ${url}`)
    const pages: Record<string, string> = {
      '/two': '<title>Second</title>',
      '/order': ORDER,
      '/framed': FRAMED,
      '/ordered': '<title>Ordered</title>Thank you',
      '/sign-in': SIGN_IN,
      '/widget': WIDGET,
      '/account': '<title>Account</title>Who are you?',
      '/provider': PROVIDER,
      '/callback': CALLBACK,
    }
    if (url === '/old') return void response.writeHead(302, { location: '/' }).end()
    if (url === '/film') {
      response.writeHead(200, { 'content-disposition': 'attachment; filename="film.mp4"' })
      // The browser decides by the first kilobyte what the file is.
      const sending = setInterval(() => response.write('film'.repeat(500)), 100)
      return void response.on('close', () => clearInterval(sending))
    }
    if (url === '/locked') {
      const [, sent] = headers.authorization?.split(' ') ?? []
      if (!sent) return void response.writeHead(401, { 'www-authenticate': 'Basic' }).end()
      return void response.end(Buffer.from(sent, 'base64'))
    }
    if (url === '/member') {
      response.writeHead(200, { 'content-type': 'text/html', 'set-cookie': 'member=Ada; HttpOnly' })
      return void response.end(`<title>${headers.cookie ?? 'Stranger'}</title>`)
    }
    if (url === '/worker.js')
      return void response.writeHead(200, { 'content-type': 'text/javascript' }).end(WORKER)
    const file = url === '/report.csv' && { 'content-disposition': 'attachment; filename="report.csv"' }
    response.writeHead(200, { 'content-type': 'text/html', ...file })
    response.end(file ? 'a,b' : (pages[url!] ?? SHOP))
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  web = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project, { recursive: true })
  app = await openApp({ folder, env, settings: { defaultAiProvider: 'scripted' }, projects: [project] })
  page = app.page
})
afterEach(async () => {
  await app.quit()
  server.close()
  await removeFolder(app.folder)
})

async function run(command: string): Promise<void> {
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog').getByRole('combobox').fill(command)
  await page.getByRole('option', { name: command }).first().click()
}
const address = () => page.getByRole('textbox', { name: 'Address' })
async function openShop(): Promise<void> {
  await page.getByRole('button', { name: 'Search' }).waitFor()
  await run('Open browser')
  await address().fill(web)
  await address().press('Enter')
  await page.getByRole('region', { name: 'Shop' }).waitFor()
}
/** Evaluates an expression in the embedded page, which has its own process, as the toolbar does. */
const inPage = (expression: string) =>
  page.evaluate(async code => {
    const id = document.querySelector<HTMLElement>('[data-browser-view-slot]')!.dataset.browserViewSlot!
    return (await window.sidecar!.browserView!.act(id, { type: 'evaluate', expression: code })).value
  }, expression)
/** Clicks into the embedded page. The click isn't awaited, as the page confirms it only after its dialog was answered. */
async function press(y: number, below = 0): Promise<void> {
  const [left, top] = await reachInPage(page.locator('[data-browser-viewport]').first(), inPage, [100, y])
  void page.mouse.click(left, top + below).catch(() => {})
}

test('dialogs, popups and downloads of a page are visible, and typed text survives a split', async () => {
  await openShop()
  await address().fill(`${web}old`)
  await address().press('Enter')
  await expect.poll(() => address().inputValue()).toBe(web)
  // A selected address stays selected when the page navigates.
  await address().click()
  // Focusing the field again selects the address.
  await address().blur()
  await address().click()
  await inPage('history.replaceState(null, "", "/?later")')
  await expect.poll(() => address().inputValue()).toBe(`${web}?later`)
  await page.keyboard.type('shop')
  expect(await address().inputValue()).toBe('shop')
  await page.keyboard.press('Escape')
  await inPage('history.replaceState(null, "", "/")')
  await press(20)
  await expect.poll(() => inPage('document.activeElement.id')).toBe('name')
  await page.keyboard.type('Ada')
  await expect.poll(() => inPage('document.querySelector("#name").value')).toBe('Ada')

  // A shortcut that the page doesn't use is handled by the window.
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog').getByRole('combobox').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await expect.poll(() => inPage('document.hasFocus()')).toBe(true)
  await page.keyboard.type(' L')
  await expect.poll(() => inPage('document.querySelector("#name").value')).toBe('Ada L')
  // A shortcut that the page only simulates isn't handled.
  await inPage(
    `dispatchEvent(new KeyboardEvent('keydown', { key: 'k', code: 'KeyK', ctrlKey: true, bubbles: true }))`,
  )
  const width = Number(await inPage('innerWidth'))
  await page.getByRole('region', { name: 'Shop' }).getByRole('button', { name: 'Pane actions' }).click()
  await page.getByRole('menuitem', { name: 'Split horizontally' }).click()
  await expect.poll(() => inPage('innerWidth')).toBeLessThan(width)
  // Another pane is active now, and clicking the page focuses it.
  await press(20)
  await page.locator('[data-pane-focused="true"]', { has: page.locator('[data-browser-pane]') }).waitFor()
  await page.keyboard.type('!')
  await expect.poll(() => inPage('document.querySelector("#name").value')).toBe('Ada L!')

  await press(60)
  const question = page.getByRole('alertdialog')
  await question.getByRole('textbox').fill('Grace')
  await question.getByRole('button', { name: 'OK' }).click()
  await expect.poll(() => inPage('out.textContent')).toBe('You are Grace')

  await question.waitFor({ state: 'hidden' })
  await press(130)
  await page.getByText('Saved to your downloads').waitFor()
  const saved = join(app.folder, 'home', 'Downloads')
  expect(readFileSync(join(saved, 'report.csv'), 'utf8')).toBe('a,b')
  // Downloads without a click need a confirmation.
  await inPage(`void document.querySelector('[href="/report.csv"]').click()`)
  await page.getByText('wants to save more files').waitFor()
  expect(readdirSync(saved)).toEqual(['report.csv'])
  await page.getByRole('button', { name: 'Allow' }).click()
  await expect.poll(() => readdirSync(saved)).toContain('report (1).csv')
  await page.getByText('report (1).csv').waitFor()
  // Links for other programs don't affect the page.
  await inPage(
    `{ const link = document.createElement('a'); link.href = 'other:program'; document.body.append(link); link.click() }`,
  )

  await press(90)
  await expect.poll(() => address().inputValue()).toBe(`${web}two`)
  await page.getByRole('button', { name: 'Back' }).click()
  await expect.poll(() => address().inputValue()).toBe(web)
  await expect.poll(() => inPage('document.readyState + document.title')).toBe('completeShop')
  await inPage('document.title = "Cart"')
  await page.getByRole('region', { name: 'Cart' }).waitFor()
})

test('a download that goes on after a reload of the window can be seen and cancelled', async () => {
  await openShop()
  await inPage(`{ document.querySelector('[href="/report.csv"]').href = '/film' }`)
  await press(130)
  const cancel = page.getByRole('button', { name: 'Cancel film.mp4' })
  await cancel.waitFor()
  await page.reload()
  // The pane can cancel a download once its web page is back.
  await expect.poll(() => inPage('document.title').catch(() => '')).toBe('Shop')
  await cancel.click()
  await page.getByRole('button', { name: 'Dismiss film.mp4' }).waitFor()
  expect(existsSync(join(app.folder, 'home', 'Downloads', 'film.mp4'))).toBe(false)
})

test('a click from a web page into a field takes the keyboard along', async () => {
  await openShop()
  const session = await page.context().newCDPSession(page)
  // The test tool simulates a permanent focus, which is disabled here.
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  // The browser took the focus from the field only in some of the rounds.
  for (let round = 0; round < 8; round++) {
    await address().fill(web)
    await address().press('Enter')
    await expect.poll(() => inPage('document.hasFocus()')).toBe(true)
    await address().click()
    await typeByHand(page, ...'shop')
    expect(await address().inputValue()).toBe('shop')
  }
})

test("a browser's keys work from the toolbar of a page, too, while an agent is open beside it", async () => {
  await openShop()
  await run('New AI session')
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.click()
  asked = []
  await page.getByRole('button', { name: 'Reload' }).click()
  await expect.poll(() => asked).toEqual(['/'])
  await typeByHand(page, 'Control+l', ...`${web}two`, 'Enter')
  await page.getByRole('region', { name: 'Second' }).waitFor()
  expect(await prompt.textContent()).toBe('')
  await page.getByRole('button', { name: 'Reload' }).focus()
  await typeByHand(page, 'Alt+ArrowLeft')
  await page.getByRole('region', { name: 'Shop', exact: true }).waitFor()
})

test('a site that wants a password asks for it in its pane, and takes no keys from elsewhere', async () => {
  await openShop()
  await address().click()
  await inPage(`void setTimeout(() => (location.href = '/locked'), 300)`)
  await typeByHand(page, ...'secret')
  const question = page.getByRole('alertdialog')
  await question.getByText(`Sign in to ${new URL(web).origin}`).waitFor()
  await typeByHand(page, ...'word')
  expect(await address().inputValue()).toBe('secretword')
  await question.getByRole('textbox', { name: 'User name' }).fill('ada')
  await question.getByRole('textbox', { name: 'Password' }).fill('lovelace')
  await question.getByRole('button', { name: 'Sign in' }).click()
  await expect.poll(() => inPage('document.body.textContent').catch(() => '')).toBe('ada:lovelace')
})

test('a video fills the window, and returns to its pane', async () => {
  await openShop()
  const sizes = async () => [await inPage('innerWidth'), await page.evaluate(() => innerWidth)]
  const [width, whole] = await sizes()
  await press(170)
  await expect.poll(sizes).toEqual([whole, whole])
  expect(await inPage('document.fullscreenElement.id')).toBe('film')
  await inPage('void document.exitFullscreen()')
  await expect.poll(sizes).toEqual([width, whole])

  // A shortcut ends full screen, so that what it opens is visible and has the keyboard.
  await press(170)
  await expect.poll(sizes).toEqual([whole, whole])
  await page.keyboard.press('Control+k')
  const search = page.getByRole('dialog').getByRole('combobox')
  await search.waitFor()
  await typeByHand(page, ...'settings')
  expect(await search.inputValue()).toBe('settings')
  await expect.poll(sizes).toEqual([width, whole])
})

test('a page that has left full screen covers nothing, even if the browser keeps it over the window', async () => {
  await openShop()
  const covers = () => page.evaluate(() => document.fullscreenElement !== null)
  // A maximised window stays in this state after Escape. With a test attached, the browser cleans up by itself.
  await page.evaluate(() => document.querySelector('controlledframe')!.requestFullscreen())
  expect(await covers()).toBe(true)
  await inPage('void document.dispatchEvent(new Event("fullscreenchange"))')
  await expect.poll(covers).toBe(false)
})

test('a page in a frame is replaced only once the person agrees', async () => {
  await openShop()
  await address().fill(`${web}framed`)
  await address().press('Enter')
  await page.getByRole('region', { name: 'Framed' }).waitFor()
  await press(100)
  await expect.poll(() => inPage('frames[0].document.activeElement.tagName')).toBe('INPUT')
  await typeByHand(page, ...'nuts')
  const question = page.getByRole('alertdialog')
  for (const answer of ['Stay', 'Leave']) {
    await press(20)
    await question.getByText('Leave this page?').waitFor()
    expect(asked).not.toContain('/two')
    await question.getByRole('button', { name: answer }).click()
    await question.waitFor({ state: 'detached' })
  }
  await expect.poll(() => asked).toContain('/two')
})

test.each([
  ['', false],
  [' with a service worker', true],
])(
  'a page%s is left, its form sent again or the window reloaded only once the person agrees',
  async (_, hasWorker) => {
    await openShop()
    if (hasWorker)
      await inPage(`new Promise(done => {
      navigator.serviceWorker.oncontrollerchange = () => done(1)
      navigator.serviceWorker.register('/worker.js')
    })`)
    await address().fill(`${web}order`)
    await address().press('Enter')
    const shown = (name: string) => page.getByRole('region', { name }).waitFor()
    await shown('Order')
    const question = page.getByRole('alertdialog')
    const answer = async (text: string, button: string) => {
      await question.getByText(text).waitFor()
      await question.getByRole('button', { name: button }).click()
      await question.waitFor({ state: 'detached' })
    }
    await press(60)
    await expect.poll(() => inPage('document.activeElement.tagName')).toBe('INPUT')
    await typeByHand(page, ...'nuts')
    await press(100)
    await answer('Leave this page?', 'Stay')
    await address().fill(`${web}two`)
    await address().press('Enter')
    await answer('Leave this page?', 'Stay')
    expect(await address().inputValue()).toBe(`${web}order`)
    await page.getByRole('tab', { name: 'Scripts' }).press('Shift+F5')
    const reloads = page.getByRole('dialog', { name: 'Reload the window?' })
    await reloads.getByText('Unsaved changes in the page “Order”').waitFor()
    await reloads.getByRole('button', { name: 'Cancel' }).click()
    await reloads.waitFor({ state: 'detached' })
    const choose = async (action: string) => {
      await page.getByRole('button', { name: 'Pane actions' }).click()
      await page.getByRole('menuitem', { name: action }).click()
    }
    const replace = async () => {
      await choose('Replace pane with...')
      await page.getByRole('option', { name: 'Library screenshots' }).first().click()
    }
    const close = () => page.getByRole('button', { name: 'Close pane' }).click()
    for (const end of [close, () => choose('Clear pane'), replace]) {
      await end()
      await page.getByRole('region', { name: 'Order' }).waitFor({ state: 'detached' })
      await page.getByRole('tab', { name: 'Scripts' }).press('Control+z')
      await shown('Order')
    }
    expect(await inPage('document.querySelector("input").value')).toBe('nuts')
    expect(asked).not.toContain('/two')
    await press(100)
    await answer('Leave this page?', 'Leave')
    await shown('Second')
    // Nothing was entered here, so the page would end with its pane.
    await inPage(`onbeforeunload = () => 'Unsaved'; 0`)
    await close()
    const closes = page.getByRole('dialog', { name: 'Close the pane?' })
    await closes.getByText('Unsaved changes in the page “Second”').waitFor()
    await closes.getByRole('button', { name: 'Cancel' }).click()
    await closes.waitFor({ state: 'detached' })
    await inPage('onbeforeunload = null')

    await address().fill(`${web}order`)
    await address().press('Enter')
    await shown('Order')
    await press(20)
    await shown('Ordered')
    const countOrders = () => asked.filter(url => url === 'POST /ordered').length
    const reload = () => page.getByRole('button', { name: 'Reload' }).click()
    await reload()
    await answer('sends the form again', 'Cancel')
    expect([countOrders(), await inPage('document.title')]).toEqual([1, 'Ordered'])
    await reload()
    await answer('sends the form again', 'OK')
    await expect.poll(countOrders).toBe(2)

    await address().fill(`${web}two`)
    await address().press('Enter')
    await shown('Second')
    await inPage('document.title = "Old"')
    await shown('Old')
    await reload()
    await shown('Second')
    expect(await inPage('Boolean(navigator.serviceWorker.controller)')).toBe(hasWorker)
  },
)

test('a popup communicates with its opener, also if it is filled later, and "back" returns to that', async () => {
  await openShop()
  await address().fill(`${web}sign-in`)
  await address().press('Enter')
  const openWindow = async (y: number, last = '/account', below = 0) => {
    await page.getByRole('region', { name: 'Sign in' }).waitFor()
    asked = []
    await press(y, below)
    await expect.poll(() => inPage('document.body.innerText')).toContain('Wait')
    // The test tool would pause the popup and its opener.
    await page.context().browser()!.close()
    await expect.poll(() => asked).toContain(last)
    page = await connectPage(app.folder)
  }
  const isAtAccount = () => expect.poll(() => address().inputValue()).toBe(`${web}account`)
  await openWindow(20)
  await isAtAccount()
  await inPage(`onbeforeunload = () => 'Unsaved'; 0`)
  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click()
  await expect.poll(() => address().inputValue()).toBe(`${web}sign-in`)
  expect(await page.getByRole('alert').count()).toBe(0)

  await inPage('location.reload()')
  await openWindow(60)
  await isAtAccount()
  await inPage(`opener.postMessage('Ada', '*'); setTimeout(close, 100); 0`)
  await page.getByRole('region', { name: 'Hello Ada' }).waitFor()
  await expect.poll(() => address().inputValue()).toBe(`${web}sign-in`)

  await inPage('location.reload()')
  await openWindow(60)
  await isAtAccount()
  await page.keyboard.press('Control+w')
  await expect.poll(() => address().inputValue()).toBe(`${web}sign-in`)

  await inPage('location.reload()')
  // The second button is in the frame below the first, which hears nothing of the pointer there.
  for (const below of [0, 40]) {
    await openWindow(100, '/callback', below)
    await page.getByRole('region', { name: 'Hello Grace' }).waitFor()
    await expect.poll(() => address().inputValue()).toBe(`${web}sign-in`)
    await inPage('location.reload()')
  }
})

test('a link opens in a new tab by Ctrl+click and middle click, and in front with Shift', async () => {
  await openShop()
  await inPage(`{ document.querySelector('[href="/report.csv"]').href = '/two' }`)
  const at = await reachInPage(page.locator('[data-browser-viewport]'), inPage, [100, 130])
  const tabs = () => page.getByRole('tab', { name: 'Second' }).count()
  await page.mouse.click(...at, { button: 'middle' })
  await expect.poll(tabs).toBe(1)
  expect(await address().inputValue()).toBe(web)
  await page.keyboard.down('Control')
  await page.mouse.click(...at)
  await expect.poll(tabs).toBe(2)
  expect(await address().inputValue()).toBe(web)
  await page.keyboard.down('Shift')
  await page.mouse.click(...at)
  await expect.poll(tabs).toBe(3)
  await expect.poll(() => address().inputValue()).toBe(`${web}two`)
})

test('Ctrl+W closes only the page in front, and its form is there again when it is reopened', async () => {
  await openShop()
  await press(20)
  await expect.poll(() => inPage('document.activeElement.id')).toBe('name')
  await typeByHand(page, ...'Ada')
  await run('Open browser')
  await expect.poll(() => page.locator('[data-browser-pane]').count()).toBe(2)
  await press(20)
  await expect.poll(() => inPage('document.hasFocus()')).toBe(true)
  asked = []
  await page.keyboard.press('Control+w')
  await expect.poll(() => page.locator('[data-browser-pane]').count()).toBe(1)
  const toast = page.getByRole('listitem').filter({ hasText: 'Pane closed' })
  await toast.getByRole('button', { name: 'Close' }).click()
  await toast.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+Shift+T')
  await page.getByRole('region', { name: 'Shop' }).waitFor()
  expect([await inPage('document.querySelector("#name").value'), asked]).toEqual(['Ada', []])
})

test('a duplicated tab keeps its web page when the first tab is closed', async () => {
  await openShop()
  const tabs = page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab')
  await tabs.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Duplicate tab' }).click()
  await expect.poll(() => tabs.count()).toBe(2)
  await tabs.first().click({ button: 'middle' })
  await expect.poll(() => tabs.count()).toBe(1)
  await page.getByRole('region', { name: 'Shop' }).waitFor()
  const isPageThere = () =>
    page.locator('[data-browser-viewport]').evaluate(place => {
      const { height, left, top, width } = place.getBoundingClientRect()
      const shown = document.elementFromPoint(left + width / 2, top + height / 2)
      return shown?.closest('[data-browser-view-slot]') != null
    })
  await expect.poll(isPageThere).toBe(true)
})

test("an agent waits until the person has finished typing, and a hidden page can't have the keyboard", async () => {
  await openShop()
  await press(20)
  await expect.poll(() => inPage('document.activeElement.id')).toBe('name')
  const writing = page.keyboard.type('Grace Hopper', { delay: 100 })
  await page.evaluate(async () => {
    const id = document.querySelector<HTMLElement>('[data-browser-view-slot]')!.dataset.browserViewSlot!
    await window.sidecar!.browserView!.act(id, { type: 'awaitPause' })
  })
  expect(await inPage('document.querySelector("#name").value')).toBe('Grace Hopper')
  await writing
  await page.getByRole('button', { name: 'New workspace' }).click()
  await page.locator('[data-browser-viewport]').waitFor({ state: 'hidden' })
  // The hidden page lies behind the window's last control. If Tab entered it, Enter could submit a form there.
  await page.getByRole('button', { name: 'Orvo menu' }).focus()
  await page.keyboard.press('Shift+Tab')
  expect(await inPage('document.hasFocus()')).toBe(false)
})

test("an agent uses a page of its own, and never the person's, also after a reload of the window", async () => {
  await openShop()
  await run('New AI session')
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const said = (text: string) => page.locator('[data-ai-transcript]').getByText(text).last().waitFor()
  const ask = async (text: string) => {
    await prompt.click()
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  const bought = () =>
    page.evaluate(async () => {
      const slots = [...document.querySelectorAll<HTMLElement>('[data-browser-view-slot]')]
      const action = { type: 'evaluate', expression: 'document.querySelector("#out").textContent' } as const
      const act = (slot: HTMLElement) =>
        window.sidecar!.browserView!.act(slot.dataset.browserViewSlot!, action)
      return (await Promise.all(slots.map(act))).map(({ value }) => value)
    })
  await ask('use browser_click {"selector":"#buy"}')
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  await said('You have no browser pane open')
  await ask(`use browser_navigate {"url":"${web}"}`)
  await expect.poll(bought).toEqual(['', ''])
  await said('"title":"Shop"')
  await page.reload()
  await ask('use browser_click {"selector":"#buy"}')
  await expect.poll(bought).toEqual(['', 'Bought'])

  await page.getByRole('region', { name: 'Shop' }).last().getByRole('button', { name: 'Close pane' }).click()
  await ask('use browser_click {"selector":"#buy"}')
  const refused = page.locator('[data-ai-transcript]').getByText('You have no browser pane open')
  await expect.poll(() => refused.count()).toBe(2)
  expect((await bought())[0]).toBe('')
})

test('an agent clicks in a page without taking the focus, and the window counts as active while a page in it has the focus', async () => {
  await openShop()
  await address().click()
  await page.keyboard.type('first')
  await page.evaluate(async () => {
    const id = document.querySelector<HTMLElement>('[data-browser-view-slot]')!.dataset.browserViewSlot!
    await window.sidecar!.browserView!.act(id, { type: 'click', target: { selector: '#buy' } })
  })
  await page.keyboard.type(' second')
  expect([await inPage('out.textContent'), await address().inputValue()]).toEqual(['Bought', 'first second'])

  // The test tool simulates a permanent focus, which is disabled here.
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  await press(20)
  await expect.poll(() => inPage('document.hasFocus()')).toBe(true)
  const isInUse = () =>
    page.evaluate(() => [document.hasFocus(), document.documentElement.dataset.windowInactive])
  await expect.poll(isInUse).toEqual([false, undefined])
  expect(await page.evaluate(() => window.sidecar!.window.isFocused())).toBe(true)
})

test('somebody who is signed in by a session cookie still is after a restart', async () => {
  await openShop()
  await address().fill(`${web}member`)
  await address().press('Enter')
  await page.getByRole('region', { name: 'Stranger' }).waitFor()
  await app.quit()
  app = await openApp({ folder: app.folder, env })
  page = app.page
  await expect.poll(() => inPage('document.title').catch(() => '')).toBe('member=Ada')
})

test('a page that crashes or hangs affects only its own pane, and can be reloaded', async () => {
  await openShop()
  const session = await page.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  const before = new Set(processInfo.map(({ id }) => id))
  await run('Open browser')
  await address()
    .last()
    .fill(`${web.replace('127.0.0.1', 'localhost')}two`)
  await address().last().press('Enter')
  await page.getByRole('region', { name: 'Second' }).waitFor()
  const { processInfo: after } = await session.send('SystemInfo.getProcessInfo')
  for (const { id, type } of after) if (type === 'renderer' && !before.has(id)) process.kill(id, 'SIGKILL')

  await expect.poll(() => inPage('document.title')).toBe('Shop')
  await page.getByRole('region', { name: 'Second' }).getByRole('button', { name: 'Reload' }).click()
  const inSecond = (code: string) =>
    page.evaluate(async expression => {
      const [, slot] = document.querySelectorAll<HTMLElement>('[data-browser-view-slot]')
      const action = { type: 'evaluate', expression } as const
      return (await window.sidecar!.browserView!.act(slot!.dataset.browserViewSlot!, action)).value
    }, code)
  await expect.poll(() => inSecond('document.title')).toBe('Second')

  const busy = page.getByRole('region', { name: 'Busy' })
  const hang = async () => {
    await inSecond('document.title = "Busy"; void setTimeout(() => { for (;;); }, 500)')
    await busy.waitFor()
    await page.waitForTimeout(1000)
  }
  await hang()
  await busy.getByRole('button', { name: 'Reload' }).click()
  await page.getByRole('region', { name: 'Second' }).waitFor()
  await page.getByText("The page didn't answer, so it was ended").first().waitFor()

  await hang()
  await address()
    .last()
    .fill(`${web.replace('127.0.0.1', 'localhost')}account`)
  // The key press isn't awaited, as the page that hangs gets the focus and never confirms that the key was released.
  void address()
    .last()
    .press('Enter')
    .catch(() => {})
  await page.getByRole('region', { name: 'Account' }).waitFor()
})
