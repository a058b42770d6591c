import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join, resolve } from 'node:path'
import type { BrowserViewAction } from '@shared/browser-views.ts'
import type { Locator, Page } from 'playwright-core'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { reachInPage } from '../support/reach-in-page.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '20' }
let app: OpenApp
let page: Page

const listPage = (title: string) => `<!doctype html><title>${title}</title><h1>${title}</h1>
<form><input name="text" autofocus><button>Add</button></form><ul></ul>
<a href="https://shop.test/milk">Shop</a>
<script type="module">
  import { collection } from '/_orvo/data.js'
  const entries = collection('entries')
  document.querySelector('form').onsubmit = event => {
    event.preventDefault()
    void entries.add({ text: event.target.text.value })
    event.target.reset()
  }
  entries.subscribe(docs => {
    document.querySelector('ul').replaceChildren(...docs.map(({ data }) => {
      const row = document.createElement('li')
      row.textContent = data.text
      return row
    }))
  })
</script>`

beforeEach(async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project, { recursive: true })
  writeFileSync(join(project, 'Makefile'), 'hello:\n\t@echo hi\n')
  app = await openApp({ folder, env, settings: { defaultAiProvider: 'scripted' } })
  page = app.page
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Add project' }).first().click()
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByLabel('Folder').fill(project)
  await page.keyboard.press('Enter')
  await page.getByRole('treeitem', { name: 'hello' }).waitFor()
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'AI agent' }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).waitFor()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

async function useTool(name: string, args: object): Promise<void> {
  await page.getByRole('textbox', { name: 'Prompt' }).click()
  await page.keyboard.insertText(`use ${name} ${JSON.stringify(args)}`)
  await page.keyboard.press('Enter')
}
const paneOf = (title: string) => page.getByRole('region', { name: title, exact: true })
async function openArtifact(
  title: string,
  content = listPage(title),
): Promise<{ pane: Locator; view: string; id: string }> {
  await useTool('artifact_create', { title, files: [{ path: 'index.html', content }] })
  await page.getByRole('button', { name: `Open ${title}` }).click()
  const pane = paneOf(title)
  await pane.getByLabel('Page of the artifact').waitFor()
  const id = (await pane.locator('[data-artifact-id]').getAttribute('data-artifact-id'))!
  const view = `artifact:${await pane.getAttribute('data-pane-id')}`
  await expect.poll(() => run(view, 'typeof orvo')).toBe('object')
  return { pane, id, view }
}
const act = (view: string, action: BrowserViewAction) =>
  page.evaluate(([id, what]) => window.sidecar!.browserView!.act(id, what), [view, action] as const)
const run = async (view: string, expression: string) =>
  (await act(view, { type: 'evaluate', expression })).value
const entriesIn = (view: string) =>
  run(view, '[...document.querySelectorAll("li")].map(li => li.innerText).join()')
async function clickAt(pane: Locator, view: string, ...at: [number, number]): Promise<void> {
  const frame = pane.getByLabel('Page of the artifact')
  await page.mouse.click(...(await reachInPage(frame, expression => run(view, expression), at)))
}
async function begin(pane: Locator, view: string, text: string): Promise<void> {
  // Position of the input field.
  await clickAt(pane, view, 60, 85)
  await page.keyboard.type(text)
}
async function write(pane: Locator, view: string, text: string): Promise<void> {
  await begin(pane, view, text)
  await page.keyboard.press('Enter')
}
async function choose(pane: Locator, item: string): Promise<void> {
  await pane.getByRole('button', { name: 'Pane actions' }).click()
  await page.getByRole('menuitem', { name: item }).click()
}

test("an artifact's list keeps its entries, whether the page or an agent adds them", async () => {
  const { id, pane, view } = await openArtifact('Shopping')
  await write(pane, view, 'Milk')
  await write(pane, view, 'Bread')
  await expect.poll(() => entriesIn(view)).toBe('Milk,Bread')
  await pane.getByRole('button', { name: 'Reload' }).click()
  await expect.poll(() => entriesIn(view)).toBe('Milk,Bread')

  await choose(pane, 'Data')
  await page.getByRole('option', { name: 'Milk' }).click()
  await page.getByRole('textbox', { name: 'Document JSON' }).fill('{"text": "Oat milk"}')
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.poll(() => entriesIn(view)).toBe('Oat milk,Bread')
  await page.keyboard.press('Escape')

  // A changed artifact reloads with its data and the unfinished text.
  await begin(pane, view, 'Butt')
  const edits = [{ path: 'index.html', oldText: '<h1>Shopping', newText: '<h1>For today' }]
  await useTool('artifact_update', { id, edits })
  await expect.poll(() => run(view, 'document.querySelector("h1").innerText')).toBe('For today')
  await expect.poll(() => run(view, 'document.querySelector("input").value')).toBe('Butt')
  await expect.poll(() => entriesIn(view)).toBe('Oat milk,Bread')

  const link = (await run(view, 'document.querySelector("a").getBoundingClientRect().toJSON()')) as DOMRect
  await clickAt(pane, view, link.x + 5, link.y + 5)
  await expect.poll(() => page.locator('[data-browser-pane]').count()).toBe(1)
  expect(await run(view, 'location.pathname')).toBe('/')

  // A second view of the artifact is updated automatically.
  await page.getByRole('tab', { name: 'Library' }).click()
  await page.getByRole('treeitem', { name: 'Open shop web pages' }).click()
  const chosen = page.getByRole('region', { name: 'Web pages · shop' })
  await chosen.getByLabel('Page of the artifact').waitFor()
  const second = `artifact:library:${await chosen.getAttribute('data-pane-id')}:${id}`
  await expect.poll(() => entriesIn(second)).toBe('Oat milk,Bread')
  await run(view, 'orvo.collection("entries").add({ text: "Eggs" })')
  await expect.poll(() => entriesIn(second)).toBe('Oat milk,Bread,Eggs')

  // An unfinished text is still there after another selection in the library.
  await begin(chosen, second, 'Chee')
  const search = chosen.getByRole('textbox', { name: 'Search artifacts' })
  await search.fill('nothing like it')
  await chosen.getByText('No matches').waitFor()
  await search.fill('')
  await chosen.getByLabel('Page of the artifact').waitFor()
  expect(await run(second, 'document.querySelector("input").value')).toBe('Chee')
})

test('what was entered in an artifact stays when an agent changes it', async () => {
  const content = `<!doctype html><title>Trip</title><h1>Trip</h1>
    <p id="note" contenteditable>Bags</p><input id="booked" type="checkbox"><input id="day" type="date">
    <input id="share" type="range"><select id="by"><option>Train<option>Ship</select>
    <ul><li id="pass"><input type="checkbox"> Passport</ul>
    <script type="module">import '/_orvo/data.js'</script>`
  const { id, pane, view } = await openArtifact('Trip', content)
  const clickOn = async (name: string) => {
    const box = (await run(
      view,
      `document.querySelector('#${name}').getBoundingClientRect().toJSON()`,
    )) as DOMRect
    await clickAt(pane, view, box.x + box.width / 2, box.y + box.height / 2)
  }
  await clickOn('booked')
  await typeByHand(page, 'Tab', ...'07142027')
  await clickOn('share')
  await typeByHand(page, 'End', 'Tab', 's')
  await clickOn('pass input')
  await clickOn('note')
  await typeByHand(page, 'End', ...', tea')
  const entered = () =>
    run(
      view,
      '[note.innerText, booked.checked, day.value, share.value, by.value, getSelection().anchorOffset].join()',
    )
  const before = 'Bags, tea,true,2027-07-14,100,Ship,9'
  await expect.poll(entered).toBe(before)
  const changed = content
    .replace('<h1>Trip', '<h1>Our trip')
    .replace('<ul>', '<ul><li><input type="checkbox"> Tickets')
  const writes = [{ path: 'index.html', content: changed, encoding: 'utf8' }]
  const change = { id, writes, writer: { kind: 'user' } }
  await page.evaluate(given => window.sidecar!.invoke('write_library_artifact_files', given), change)
  await expect.poll(() => run(view, 'document.querySelector("h1").innerText')).toBe('Our trip')
  await expect.poll(entered).toBe(before)
  // The tick stays at its item, and doesn't move to the new one above.
  const ticks = '[...document.querySelectorAll("li input")].map(box => box.checked).join()'
  expect(await run(view, ticks)).toBe('false,true')
})

test('an artifact sends nothing to another site before the person has allowed it', async () => {
  const heard: string[] = []
  const server = createServer(({ url }, response) => {
    heard.push(url!)
    response.writeHead(200, { 'access-control-allow-origin': '*' }).end('answer')
  })
  server.on('connection', () => heard.push('a connection'))
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const content = `<title>Report</title><link rel="preconnect" href="${site}"><link rel="dns-prefetch" href="${site}">
    <img src="${site}/image?secret"><script>fetch('${site}/?secret').then(r => r.text()).then(text => (document.title = text))</script>`
  await useTool('artifact_create', { title: 'Report', files: [{ path: 'index.html', content }], open: true })
  const pane = paneOf('Report')
  const question = pane.getByRole('group', { name: 'Load from another site' })
  await question.getByText(new URL(site).host).waitFor()
  const view = `artifact:${await pane.getAttribute('data-pane-id')}`
  const frame = 'document.body.appendChild(document.createElement("iframe")).contentWindow'
  expect(await run(view, `[typeof RTCPeerConnection, typeof ${frame}.RTCPeerConnection].join()`)).toBe(
    'undefined,undefined',
  )
  await page.waitForTimeout(1000)
  expect(heard).toEqual([])
  await question.getByRole('button', { name: 'Allow' }).click()
  await expect.poll(() => run(view, 'document.title')).toBe('answer')
  expect(await question.count()).toBe(0)
})

test("an entry that is added to an artifact's data is kept while its page clears the list", async () => {
  const { id, pane, view } = await openArtifact('Plan')
  await run(view, 'orvo.collection("entries").set("a", { text: "One" })')
  await choose(pane, 'Data')
  await page.getByRole('option', { name: 'One' }).click()
  await page.getByRole('textbox', { name: 'Document JSON' }).fill('{"text": "Two"}')
  const clearing = { id, ops: [{ op: 'clear', collection: 'entries' }], writer: { kind: 'page' } }
  await page.evaluate(given => window.sidecar!.invoke('artifact_data_write', given), clearing)
  await page.getByText('Deleted elsewhere').waitFor()
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.poll(() => entriesIn(view)).toBe('Two')
})

test("a half-written document of an artifact's data is there again after a reload", async () => {
  const { pane, view } = await openArtifact('Plan')
  await run(view, 'orvo.collection("entries").set("a", { text: "One" })')
  await choose(pane, 'Data')
  await page.getByRole('option', { name: 'One' }).click()
  const field = page.getByRole('textbox', { name: 'Document JSON' })
  await field.click()
  await typeByHand(page, 'ControlOrMeta+A', ...'{"tex')
  await page.reload()
  await field.waitFor()
  expect(await field.innerText()).toContain('{"tex')
})

test("an artifact's data survives a killed backend, and other pages can't access it", async () => {
  const mine = await openArtifact('Mine')
  await run(mine.view, 'orvo.collection("entries").set("a", { text: "Kept" })')
  const other = await openArtifact('Other')

  const address = `https://orvo-a-${mine.id}.localhost`
  const outcome = (expression: string) =>
    run(other.view, `Promise.resolve(${expression}).then(answer => 'in: ' + answer, error => 'out')`)
  const api = `${address}/_orvo/api/`
  for (const attempt of [
    `fetch('${api}collections/entries/docs/a', { headers: { 'x-orvo-api': '1' } }).then(r => r.text())`,
    `fetch('${address}/index.html').then(r => r.text())`,
    `import('${address}/index.html')`,
  ])
    expect(await outcome(attempt)).toBe('out')
  // This request arrives but has no effect.
  const body = JSON.stringify({ ops: [{ op: 'clear', collection: 'entries' }] })
  await outcome(`fetch('${api}batch', { method: 'POST', mode: 'no-cors', body: '${body}' })`)
  for (const place of [address, 'https://example.com/?secret', 'file:///etc/passwd']) {
    await run(other.view, `void (location = '${place}')`)
    expect(await run(other.view, 'document.title')).toBe('Other')
  }

  // A dialog of the artifact can be answered, after which it continues.
  await run(
    other.view,
    `void setTimeout(() => (document.title = 'Sure: ' + confirm('Delete this entry?')), 500)`,
  )
  await other.pane.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(() => run(other.view, 'document.title')).toBe('Sure: false')

  // An agent can take a screenshot without an open pane.
  await other.pane.getByRole('button', { name: 'Close pane' }).click()
  await useTool('artifact_screenshot', { id: other.id })
  await page.getByText('"artifact_id"').first().waitFor()

  process.kill(app.backendPid(), 'SIGKILL')
  await expect.poll(() => entriesIn(mine.view)).toBe('Kept')
  const add = () =>
    run(mine.view, 'orvo.collection("entries").set("b", { text: "New" }).then(() => 1, () => 0)')
  await expect.poll(add).toBe(1)
  await expect.poll(() => entriesIn(mine.view)).toBe('Kept,New')
})
