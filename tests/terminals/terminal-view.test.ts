/*
 * Drives the app through Playwright and checks terminals by the text that xterm has drawn. Each
 * test opens the app on a test folder of its own and keeps the handle in the shared `app`, so that
 * the hook can quit it and then remove the folder. Output arrives at its own pace, so the checks
 * poll the screen or wait for elements.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp | undefined
afterEach(async () => {
  await app?.quit()
  if (app) await removeFolder(app.folder)
  app = undefined
})

async function openShell(): Promise<Page> {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project)
  writeFileSync(join(folder, 'home', '.bashrc'), `PS1='$ '\n`)
  app = await openApp({
    folder,
    env: { SHELL: '/bin/bash', ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs') },
    settings: { defaultAiProvider: 'scripted', terminalBlocksEnabled: false },
    projects: [project],
  })
  const { page } = app
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  await expect.poll(() => screenText(page)).toContain('$ ')
  return page
}
/**
 * Without a terminal in the page the result is an empty string, so a poll goes on during a start
 * or reload instead of failing.
 */
const screenText = (page: Page) =>
  page.evaluate(() => (document.querySelector('.xterm-rows') as HTMLElement | null)?.innerText ?? '')

test('a shell runs typed commands, and shows the same after the page is reloaded', async () => {
  const page = await openShell()
  // A query to the terminal: the program gets the reply once, and no reply follows when its output is shown again.
  await page.keyboard.type(
    `printf '\\033[6n'; read -rsd R place; echo "asked at \${place#?}"; seq 3; echo é✓\r`,
  )
  // The reply is ESC, `[row;column` and `R`. `read` stops at the `R` and `${place#?}` drops the
  // ESC, so a cursor at the start of row 2 gives `[2;1`.
  await expect.poll(() => screenText(page)).toMatch(/asked at \[\d+;1\s+1\s+2\s+3\s+é✓\s+\$ /)
  const before = (await screenText(page)).trimEnd()

  await page.reload()
  await expect.poll(async () => (await screenText(page)).trimEnd()).toBe(before)
  await page.locator('.xterm').click()
  await page.keyboard.type('echo still $((6 * 7))\r')
  await expect.poll(() => screenText(page)).toMatch(/\$ echo still \$\(\(6 \* 7\)\)\s+still 42\s+\$ /)
})

test('an agent writes the command that a person describes at the prompt', async () => {
  const page = await openShell()
  await page.keyboard.type('begun already')
  await page.keyboard.press('Control+i')
  await page.getByLabel('What the command should do').fill('say something')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Run', exact: true }).click()
  // The `^` requires that the suggestion has replaced `begun already` instead of being added to
  // it.
  await expect.poll(() => screenText(page)).toMatch(/^\$ echo suggested\s+suggested\s+\$ /)
})

test('closing waits for a program that saves, and names it', async () => {
  const folder = makeTestFolder()
  const shop = join(folder, 'home', 'shop')
  mkdirSync(shop)
  // The SIGINT handler keeps Node from ending at once: the program asks its question, then looks
  // every 50 ms for a file `go`, and only then writes `model` and exits. The empty interval at the
  // end keeps it alive until the signal.
  const train = `const { existsSync, writeFileSync } = require('fs')
process.on('SIGINT', () => {
  process.stdout.write('Stop the training (y/[n])? ')
  setInterval(() => existsSync('go') && process.exit(writeFileSync('model', 'whole')), 50)
})
console.log('training')
setInterval(() => {}, 1000)`
  writeFileSync(join(shop, 'train.cjs'), train)
  app = await openApp({ folder, env: { SHELL: '/bin/bash' }, projects: [shop] })
  const { host, page } = app
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  await page.getByLabel('Command', { exact: true }).first().fill('node train.cjs')
  await page.keyboard.press('Enter')
  await page.locator('.xterm-rows').getByText('training').waitFor()
  // Listening starts before the close, so the exit can't be missed.
  const closed = new Promise(done => host.once('exit', done))
  await page.evaluate(() => void window.sidecar!.window.close())
  await page.getByRole('button', { name: 'End and close' }).click()
  await page
    .getByRole('dialog', { name: 'Waiting for programs to end' })
    .getByText(/node train\.cjs.*: .*Stop the training \(y\/\[n\]\)\?/)
    .waitFor()
  // The app has to be still waiting here, as the program can't save before this file exists.
  writeFileSync(join(shop, 'go'), '')
  await closed
  expect(readFileSync(join(shop, 'model'), 'utf8')).toBe('whole')
})
