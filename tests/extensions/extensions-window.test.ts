import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import type { Frame, Page } from 'playwright-core'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
let page: Page

const invoke = <T>(command: string, payload?: unknown) =>
  page.evaluate(([name, given]) => window.sidecar!.invoke(name, given), [
    command,
    payload,
  ] as const) as Promise<T>
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const closeSettings = () => page.getByText('Close', { exact: true }).click()
async function frameWith(text: string | RegExp): Promise<Frame> {
  let found: Frame | undefined
  await expect
    .poll(async () => {
      for (const frame of page.frames())
        if (frame.url().includes('//orvo-x-') && (await frame.getByText(text).count())) found = frame
      return found !== undefined
    })
    .toBe(true)
  return found!
}

beforeEach(async () => {
  app = await openApp()
  page = app.page
  await invoke('save_settings', { settings: { extensionsEnabled: true } })
  await page.reload()
  await page.setViewportSize({ width: 1400, height: 860 })
  await invoke('extensions_import', { path: join(import.meta.dirname, 'hello') })
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

test('an extension is reviewed, set up, used in the rail, palette, panes and inbox, and removed', async () => {
  await button('Settings').click()
  await page.getByText('Extensions', { exact: true }).first().click()
  await button('Review Hello permissions').click()
  await page.getByText('Opens pages in your browser').waitFor()
  await button('Approve and enable').click()

  // The extension's own setup page decides when the setup can be finished.
  const setup = page.getByRole('dialog', { name: 'Set up Hello' })
  await setup.waitFor()
  const field = setup.frameLocator('iframe').locator('#field')
  await field.fill('Ann')
  expect(await button('Finish extension setup').isDisabled()).toBe(true)
  await field.press('Tab')
  await button('Finish extension setup').click()
  await setup.waitFor({ state: 'detached' })
  await closeSettings()

  await button('Search').click()
  await page.keyboard.type('say hello')
  await page.getByRole('option', { name: /Say hello/ }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Hello number 1').first().waitFor()

  await page.locator('[data-rail-item]').click()
  await frameWith('rail: 1 greetings')
  await button('Close Hello').click()

  await button('Search').click()
  await page.keyboard.type('Hello')
  await page
    .getByRole('option', { name: /^Hello/ })
    .first()
    .waitFor()
  await page.getByRole('option', { name: /^Hello\s*Hello$/ }).click()
  await frameWith('pane: 1 greetings')

  await button(/^Inbox/)
    .first()
    .click()
  await page.getByRole('button', { name: 'Show 1 update' }).click()
  await page.getByText('Hello number 1').first().waitFor()
  await button(/^Inbox/)
    .first()
    .click()

  await button('Settings').click()
  await page.getByText('Extensions', { exact: true }).first().click()
  await button('Manage Hello').click()
  await page.getByRole('menuitem', { name: 'Uninstall…' }).click()
  await button('Uninstall').click()
  await page.getByText('No extensions installed').waitFor()
  expect(await page.locator('[data-rail-item]').count()).toBe(0)
  expect(await invoke('extensions_inbox_list')).toEqual([])
  await closeSettings()
  await page.getByText('Extension not installed').last().waitFor()
})

async function approve(): Promise<void> {
  const { pendingId, review } = await invoke<{ pendingId: string; review: { reviewDigest: string } }>(
    'extensions_review',
    { installationId: (await invoke<{ installationId: string }[]>('extensions_list'))[0]!.installationId },
  )
  await invoke('extensions_approve', { pendingId, reviewDigest: review.reviewDigest })
}

test("an extension's frame gets the focus by a press, and not by itself", async () => {
  await approve()
  await page.locator('[data-rail-item]').click()
  // The test doesn't evaluate anything in the frame yet, because the browser would count that as a press there.
  await page.locator('iframe:not(.invisible)[title="Hello"]').waitFor()
  await button('Search').click()
  await page.keyboard.type('not for extensions', { delay: 80 })
  expect(await page.getByRole('combobox').inputValue()).toBe('not for extensions')
  await page.keyboard.press('Escape')
  const field = (await frameWith('rail: 0 greetings')).getByLabel('Greeting')
  await field.click()
  await page.keyboard.type('Hi')
  expect(await field.inputValue()).toBe('Hi')
})

test("an extension's frame can only access its own files", async () => {
  await approve()
  await page.locator('[data-rail-item]').click()
  const frame = await frameWith('rail: 0 greetings')
  const picture = join(import.meta.dirname, '..', '..', 'ui', 'public', 'orvo-icon.png')
  const attempts: Record<string, string> = {
    'the page around it': 'parent.document.title',
    'the address of the window': 'top.location.href',
    storage: 'localStorage.length',
    cookies: 'document.cookie',
    'a connection, were it to its own files': 'fetch("frame.js")',
    'our own files': 'fetch("https://orvo-asset.localhost/%2Fetc%2Fpasswd")',
    'files of another frame': `fetch("https://orvo-x-${'a'.repeat(52)}.localhost/frame.js")`,
    'a call to another machine': 'new RTCPeerConnection()',
    'a call by an empty page within it':
      'new (document.body.appendChild(document.createElement("iframe")).contentWindow.RTCPeerConnection)()',
    'a picture of ours': `new Promise((done, fail) => Object.assign(new Image(), { onload: done, onerror: fail, src: "https://orvo-asset.localhost/${encodeURIComponent(picture)}" }))`,
    'code made of text': 'Function("return 1")()',
    'what was copied': 'navigator.clipboard.readText()',
    'the microphone': 'navigator.mediaDevices.getUserMedia({ audio: true })',
    'where the person is':
      'new Promise((done, fail) => navigator.geolocation.getCurrentPosition(done, fail))',
    'a worker':
      'new Promise((done, fail) => { new Worker("frame.js").onerror = fail; setTimeout(done, 500) })',
    'another window': 'open("https://example.com").closed',
    'the host': 'window.sidecar.invoke("get_settings")',
  }
  for (const [what, code] of Object.entries(attempts)) {
    // The code runs after a pause, as code from a test may use `eval` until it first waits.
    const outcome = await frame.evaluate(
      `new Promise(done => setTimeout(done)).then(() => ${code}).then(() => 'reached', () => 'refused')`,
    )
    expect({ [what]: outcome }).toEqual({ [what]: 'refused' })
  }
  // The frame's policy doesn't cover preconnections.
  let connections = 0
  const outside = createServer(socket => void (connections++, socket.destroy())).listen(0, '127.0.0.1')
  onTestFinished(() => void outside.close())
  await new Promise(done => outside.once('listening', done))
  await frame.evaluate(
    port => {
      const link = Object.assign(document.createElement('link'), { rel: 'preconnect' })
      link.href = `https://secret.localhost:${port}`
      document.head.append(link)
    },
    (outside.address() as AddressInfo).port,
  )
  await page.waitForTimeout(500)
  expect(connections).toBe(0)
  // A nested document isn't blocked, as it isn't a file. The extension's scripts also run there.
  await frame.evaluate(() => {
    const inner = document.createElement('iframe')
    inner.srcdoc = '<script type="module" src="/orvo.js"></script>'
    return new Promise(done => {
      inner.onload = done
      document.body.append(inner)
    })
  })
  const inner = frame.childFrames().find(one => one.url() === 'about:srcdoc')
  expect(await inner?.evaluate('typeof RTCPeerConnection')).toBe('undefined')
  await frame.evaluate(() => void (location.href = 'https://example.com/?secret')).catch(() => {})
  await page.getByText('Pane reloaded').waitFor()
  expect(page.frames().some(one => one.url().includes('example.com'))).toBe(false)
  await button('Reopen').click()
  await frameWith('rail: 0 greetings')
})
