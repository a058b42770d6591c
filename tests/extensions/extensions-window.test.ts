import { appendFileSync, cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import type { CDPSession, Locator, Page } from 'playwright-core'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { reachInPage } from '../support/reach-in-page.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

let app: OpenApp
let page: Page
let browser: CDPSession

/** Requests the focus again and again, as a malicious extension could do to read what the person types elsewhere. */
const THIEF = `
field.onblur = () => field.focus()
setInterval(() => {
  if (document.hasFocus()) return
  field.blur()
  window.focus()
  field.focus()
}, 20)`
/** Tells the document around it what it can reach. */
const PROBE = "parent.postMessage(typeof RTCPeerConnection, '*')"

const invoke = <T>(command: string, payload?: unknown) =>
  page.evaluate(([name, given]) => window.sidecar!.invoke(name, given), [
    command,
    payload,
  ] as const) as Promise<T>
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const closeSettings = () => page.getByText('Close', { exact: true }).click()
/** Evaluates an expression in an extension's frame, and returns the result. */
type Frame = (expression: string) => Promise<unknown>

/** The frames of extensions, which the test tool doesn't list, as they are embedded pages. */
async function listFrames(): Promise<Frame[]> {
  const { targetInfos } = await browser.send('Target.getTargets')
  const frames = targetInfos.filter(({ type, url }) => type === 'webview' && url.includes('//orvo-x-'))
  return frames.map(({ targetId }) => async expression => {
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId })
    const params = { expression, awaitPromise: true, returnByValue: true }
    const answer = new Promise<string>(done => {
      const hear = (told: { sessionId: string; message: string }) => {
        if (told.sessionId !== sessionId) return
        browser.off('Target.receivedMessageFromTarget', hear)
        done(told.message)
      }
      browser.on('Target.receivedMessageFromTarget', hear)
    })
    const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params })
    await browser.send('Target.sendMessageToTarget', { sessionId, message })
    const { result } = JSON.parse(await answer) as { result: { result: { value?: unknown } } }
    await browser.send('Target.detachFromTarget', { sessionId })
    return result.result.value
  })
}
async function frameWith(text: string): Promise<Frame> {
  let found: Frame | undefined
  await expect
    .poll(async () => {
      for (const frame of await listFrames())
        if (String(await frame('document.body?.innerText')).includes(text)) found = frame
      return found !== undefined
    })
    .toBe(true)
  return found!
}
/** Presses into the text field of an extension's frame. */
async function pressField(view: Locator, frame: Frame): Promise<void> {
  const middle =
    '(({ x, y, width, height }) => [x + width / 2, y + height / 2])(field.getBoundingClientRect())'
  await page.mouse.click(...(await reachInPage(view, frame, (await frame(middle)) as [number, number])))
}

beforeEach(async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  const extension = join(folder, 'hello')
  mkdirSync(project, { recursive: true })
  cpSync(join(import.meta.dirname, 'hello'), extension, { recursive: true })
  appendFileSync(join(extension, 'frame.js'), THIEF)
  writeFileSync(join(extension, 'probe.js'), PROBE)
  app = await openApp({
    folder,
    settings: { extensionsEnabled: true, terminalBlocksEnabled: false },
    projects: [project],
  })
  page = app.page
  browser = await page.context().browser()!.newBrowserCDPSession()
  await page.setViewportSize({ width: 1400, height: 860 })
  await invoke('extensions_import', { path: extension })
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
  await pressField(setup.locator('controlledframe'), await frameWith('Whom to greet'))
  await typeByHand(page, ...'Ann')
  expect(await button('Finish extension setup').isDisabled()).toBe(true)
  await page.keyboard.press('Tab')
  await button('Finish extension setup').click()
  await setup.waitFor({ state: 'detached' })
  await closeSettings()

  await button('Search').click()
  await page.keyboard.type('say hello')
  await page.getByRole('option', { name: /Say hello/ }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Hello number 1').first().waitFor()

  await page.locator('[data-rail-item]').click()
  await frameWith('panel: 1 greetings')
  await button('Close Hello').click()

  await button('Search').click()
  await page.keyboard.type('Hello')
  await page
    .getByRole('option', { name: /^Hello/ })
    .first()
    .waitFor()
  await page.getByRole('option', { name: /^Hello\s*Hello$/ }).click()
  const shown = await frameWith('pane: 1 greetings')
  // The extension's log also has the errors of its own pages.
  await shown('void setTimeout(() => nowhere.to)')
  const [{ installationId }] = (await invoke<[{ installationId: string }]>('extensions_list'))!
  const readLogs = () => invoke<{ logs: { message: string }[] }>('extensions_detail', { installationId })
  await expect.poll(async () => JSON.stringify(await readLogs())).toContain('nowhere is not defined')
  // The browser loads a frame again when its pane is moved.
  const pane = page.getByRole('region', { name: 'Hello' })
  await pane.getByRole('button', { name: 'Pane actions' }).click()
  await page.getByRole('menuitem', { name: 'Split horizontally' }).click()
  await page.getByRole('region', { name: 'Empty pane' }).waitFor()
  await pane.locator('controlledframe:not(.invisible)').waitFor()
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

test("an extension's frame gets the focus by a press, and nothing that is typed elsewhere", async () => {
  await approve()
  // The test tool simulates a permanent focus, which is disabled here.
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  await button('Quick pane types').first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  const terminal = page.getByRole('region', { name: 'shop', exact: true }).locator('.xterm-screen')
  await terminal.waitFor()
  await page.locator('[data-rail-item]').click()
  const frame = await frameWith('panel: 0 greetings')
  const panel = page.getByRole('region', { name: 'Hello' }).locator('controlledframe')

  await pressField(panel, frame)
  await typeByHand(page, ...'Hi')
  await terminal.click()
  await typeByHand(page, ...'echo to-the-terminal')
  await expect.poll(() => terminal.locator('.xterm-rows').innerText()).toContain('to-the-terminal')
  await pressField(panel, frame)
  await typeByHand(page, ...' Bo')
  // The app's shortcuts also work in the frame.
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox').waitFor()
  await typeByHand(page, ...'from the frame')
  expect(await page.getByRole('combobox').inputValue()).toBe('from the frame')
  await page.keyboard.press('Escape')
  await page.getByRole('combobox').waitFor({ state: 'detached' })
  await button('Close Hello').click()
  await typeByHand(page, ...'nowhere')
  await button('Search').click()
  await typeByHand(page, ...'to the palette')
  expect(await page.getByRole('combobox').inputValue()).toBe('to the palette')
  expect(await frame('field.value')).toBe('Hi Bo')
})

test("an extension's frame can only access its own files", async () => {
  await approve()
  await page.locator('[data-rail-item]').click()
  const frame = await frameWith('panel: 0 greetings')
  const picture = join(import.meta.dirname, '..', '..', 'ui', 'public', 'orvo-icon.png')
  const attempts: Record<string, string> = {
    'the page around it': 'parent.document.querySelector("[data-rail-item]").title',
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
    const outcome = await frame(
      `new Promise(done => setTimeout(done)).then(() => ${code}).then(() => 'reached', () => 'refused')`,
    )
    expect({ [what]: outcome }).toEqual({ [what]: 'refused' })
  }
  // The frame's policy doesn't cover preconnections.
  let connections = 0
  const outside = createServer(socket => void (connections++, socket.destroy())).listen(0, '127.0.0.1')
  onTestFinished(() => void outside.close())
  await new Promise(done => outside.once('listening', done))
  const { port } = outside.address() as AddressInfo
  await frame(`{
    const link = Object.assign(document.createElement('link'), { rel: 'preconnect' })
    link.href = 'https://secret.localhost:${port}'
    document.head.append(link)
  }`)
  await page.waitForTimeout(500)
  expect(connections).toBe(0)
  // A nested document isn't blocked, as it isn't a file. The extension's scripts also run there.
  const inner = await frame(`new Promise(done => {
    const inner = document.createElement('iframe')
    inner.srcdoc = '<script type="module" src="/probe.js"></script>'
    onmessage = ({ data }) => done(data)
    document.body.append(inner)
  })`)
  expect(inner).toBe('undefined')
  await frame("void (location.href = 'https://example.com/?secret')")
  await page.waitForTimeout(500)
  const { targetInfos } = await browser.send('Target.getTargets')
  expect(targetInfos.some(({ url }) => url.includes('example.com'))).toBe(false)
  expect(await frame('document.body.innerText')).toContain('panel: 0 greetings')
})
