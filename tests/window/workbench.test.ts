/*
 * These tests use the workbench as a person does: they run scripts, arrange panes and search
 * output, mostly through accessible names. `start` prepares a project on disk and adds it through
 * the interface, while `open` only launches the application on a folder, so it also serves for a
 * restart. Both set the shared `app` and `page`, which the small locator functions read at each
 * call and which therefore keep working after a restart. `read` turns a terminal's rows into plain
 * text for the expectations.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
let page: Page
/**
 * Uncaught errors of the page are collected here, and `open` empties the list. A restart therefore
 * drops the errors of the previous window.
 */
const errors: string[] = []
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

/**
 * The output of `build` names a file that exists, one that doesn't and a web address, which the
 * test for links needs. `dev` keeps running until it is stopped, and `fail` ends with an error
 * code.
 */
const SCRIPTS = {
  build: 'echo src/main.c:12:5; echo gone/away.c:3:1; echo https://orvo.test/docs; echo built',
  dev: 'echo ready; sleep 60',
  fail: 'exit 3',
}
/** Starts the application with one project, whose scripts are loaded. */
async function start(folder = makeTestFolder()): Promise<void> {
  const path = join(folder, 'home', 'shop')
  mkdirSync(join(path, 'src'), { recursive: true })
  // Of the two files that `build` prints, only this one is created.
  writeFileSync(join(path, 'src', 'main.c'), '')
  // The dependency isn't installed, which leads to the offer that is skipped below.
  const manifest = { name: 'shop', scripts: SCRIPTS, dependencies: { left: '1' } }
  writeFileSync(join(path, 'package.json'), JSON.stringify(manifest))
  await open(folder)
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Add project' }).first().click()
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByLabel('Folder').fill(path)
  await page.keyboard.press('Enter')
  // Skips the offer to install the packages.
  await page.getByRole('button', { name: 'Skip' }).click()
  await page.getByRole('treeitem', { name: 'build' }).waitFor()
}
async function open(folder: string): Promise<void> {
  app = await openApp({ folder, settings: { terminalBlocksEnabled: false } })
  page = app.page
  errors.length = 0
  page.on('pageerror', error => errors.push(error.message))
}
const pane = (name: string) => page.getByRole('region', { name, exact: true })
const row = (name: string) => page.getByRole('treeitem', { name })
const tab = (name: string | RegExp) =>
  page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab', { name })
/**
 * Non-breaking spaces become normal ones and the padding at the end of each row is cut.
 * Expectations such as `\nbuilt` start with a line break, so they match a row that begins with the
 * word, and not the command `echo built`.
 */
async function read(name: string): Promise<string> {
  const rows = await pane(name).locator('.xterm-rows > div').allTextContents()
  return rows.map(row => row.replaceAll('\u00a0', ' ').trimEnd()).join('\n')
}
async function openPalette(query: string): Promise<void> {
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill(query)
  await page.keyboard.press('Enter')
}

test('a script is run and stopped, and its output and tab are restored after a reload and a restart', async () => {
  await start()
  await page.getByRole('treeitem', { name: 'build' }).click()
  await pane('build').getByRole('button', { name: 'Run script' }).last().click()
  await expect.poll(() => read('build')).toContain('\nbuilt')
  await page.getByRole('treeitem', { name: 'fail' }).hover()
  // The script is started from the list, while the pane of `build` is in front. It must run and
  // fail without taking that place.
  await page.getByRole('button', { name: 'Run fail' }).click()
  await row('fail').getByRole('img', { name: 'Failed' }).waitFor()
  expect(await pane('build').isVisible()).toBe(true)
  await tab('fail').click()
  await pane('fail').getByText('exit 3', { exact: true }).waitFor()

  await page.getByRole('treeitem', { name: 'dev' }).click()
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => read('dev')).toContain('\nready')
  await row('dev').getByRole('img', { name: 'Running' }).waitFor()
  await page.keyboard.press('Control+.')
  await row('dev').getByRole('img', { name: 'Running' }).waitFor({ state: 'detached' })

  await page.reload()
  await expect.poll(() => read('dev')).toContain('\nready')
  // There is no click after the reload, so the shortcut reaches `dev` only if its pane is active
  // again.
  await page.keyboard.press('Control+Enter')
  await row('dev').getByRole('img', { name: 'Running' }).waitFor()
  // `dev` is still running when the application quits. After the restart it is offered again, and
  // running it must leave `build` in front.
  const { folder } = app
  await app.quit()
  await open(folder)
  await tab('build').click()
  await expect.poll(() => read('build')).toContain('\nbuilt')
  await page.getByRole('button', { name: 'Run again' }).click()
  await row('dev').getByRole('img', { name: 'Running' }).waitFor()
  expect(await pane('build').isVisible()).toBe(true)
  expect(errors).toEqual([])
})

test('panes are split, stacked, moved and closed, and their programs keep running', async () => {
  await start()
  await openPalette('new terminal')
  const shell = () => pane('shop')
  // Keys typed through `page` go to the focused element, so the test first waits until the input
  // of this terminal has the focus. `attached` is enough, as the input needn't be visible.
  const keyboard = shell().getByLabel('Terminal input').and(page.locator(':focus'))
  await keyboard.waitFor({ state: 'attached' })
  // The shell calculates the result, so `42` can't come from the typed command itself.
  await page.keyboard.type('echo $((40+2))')
  await page.keyboard.press('Enter')
  await expect.poll(() => read('shop')).toContain('\n42')
  await page.getByRole('button', { name: 'New workspace' }).click()
  await tab('shop').click()

  // The size is measured before the split. Dropping 40 pixels from the right edge places `dev`
  // beside the shell, whose width must then fall below 60 % of this value.
  const area = (await shell().boundingBox())!
  await page
    .getByRole('treeitem', { name: 'dev' })
    .dragTo(shell(), { targetPosition: { x: area.width - 40, y: area.height / 2 } })
  await pane('dev').waitFor()
  expect((await shell().boundingBox())!.width).toBeLessThan(area.width * 0.6)

  const header = (name: string) => pane(name).locator('header')
  // Dropping near the top, on the header, stacks the two panes. Dropping a stacked tab near the
  // lower edge further down separates them again.
  await header('dev').dragTo(shell(), { sourcePosition: { x: 60, y: 18 }, targetPosition: { x: 100, y: 10 } })
  const stack = page.getByRole('tablist', { name: 'Stacked panes' })
  await stack.getByRole('tab', { name: 'shop' }).click()
  await expect.poll(() => read('shop')).toContain('\n42')
  await stack
    .getByRole('tab', { name: 'dev' })
    .dragTo(shell(), { targetPosition: { x: 300, y: area.height - 80 } })
  await stack.waitFor({ state: 'detached' })

  await header('shop').dragTo(tab('Workspace'), { sourcePosition: { x: 60, y: 18 } })
  await expect.poll(() => read('shop')).toContain('\n42')
  await shell().getByRole('button', { name: 'Close pane' }).click()
  await shell().waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => read('shop')).toContain('\n42')
  await keyboard.waitFor({ state: 'attached' })
  // The old output alone could be a restored copy. A new command with an answer shows that the
  // shell accepts input after the pane was closed and brought back.
  await page.keyboard.type('echo still $((1+1))')
  await page.keyboard.press('Enter')
  await expect.poll(() => read('shop')).toContain('\nstill 2')
  expect(errors).toEqual([])
})

test('output is searched, and only existing targets are links', async () => {
  await start()
  await page.getByRole('treeitem', { name: 'build' }).click()
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => read('build')).toContain('\nbuilt')
  await page.keyboard.press('Control+f')
  await page.getByPlaceholder('Search terminal...').fill('.c:')
  const match = page.locator('[aria-live]').getByText(/^\d of \d$/)
  // The counter, such as `1 of 2`, is remembered, because the test needs only that F3 moves to
  // another match.
  const last = await match.innerText()
  await page.keyboard.press('F3')
  await expect.poll(() => match.innerText()).not.toBe(last)
  await page.keyboard.press('Escape')

  const rows = pane('build').locator('.xterm-rows > div')
  const link = pane('build').locator('.xterm-cursor-pointer')
  const hover = async (text: string) => {
    // The command shown above the output contains the same text, so the last matching row is the
    // one that was printed.
    const { x, y } = (await rows.filter({ hasText: text }).last().boundingBox())!
    // The pointer first moves 200 pixels below the row, so a link from an earlier call disappears
    // and can't be mistaken for a new one. It then returns in steps, as real movement does.
    await page.mouse.move(x + 20, y + 200)
    await link.waitFor({ state: 'detached' })
    await page.mouse.move(x + 20, y + 8, { steps: 3 })
  }
  await hover('main.c:12:5')
  await link.waitFor()
  await hover('away.c:3')
  // There is no sign of an unsuccessful search, so the test waits.
  await page.waitForTimeout(800)
  expect(await link.count()).toBe(0)
  await hover('orvo.test')
  await link.waitFor()
})
