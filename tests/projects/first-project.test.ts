/*
 * Follows the app from its first project through restarts and failures: a normal restart, a
 * backend that can't start, one that is killed, and an error shown to the person. Tests open the
 * app themselves, because some need a prepared folder, a special environment or a second start on
 * the same data. The current app is kept in `app` so that it is closed afterwards even if a test
 * fails midway.
 */
import { chmodSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp | undefined
// If opening failed, there is nothing to quit. Clearing the variable keeps the next clean-up from
// quitting the same app again when its own test never got one.
afterEach(async () => {
  await app?.quit()
  if (app) await removeFolder(app.folder)
  app = undefined
})

function makeProject(folder: string): string {
  const path = join(folder, 'home', 'shop')
  // If the packages are installed, the project needs no setup.
  mkdirSync(join(path, 'node_modules'), { recursive: true })
  writeFileSync(join(path, 'package.json'), '{"name":"shop","scripts":{"dev":"vite"}}')
  return path
}
async function addProject(page: Page, path: string): Promise<void> {
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Add project' }).first().click()
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByLabel('Folder').fill(path)
  await page.keyboard.press('Enter')
}
const explorer = (page: Page) => page.getByLabel('Project explorer', { exact: true })
/**
 * Rounded to whole pixels, so tiny differences in layout don't matter. The explorer must be
 * visible, as there is no box otherwise.
 */
const width = async (page: Page) => Math.round((await explorer(page).boundingBox())!.width)

test('projects, layout and colours are restored after a restart', async () => {
  const folder = makeTestFolder()
  app = await openApp({ folder })
  await addProject(app.page, makeProject(folder))
  await explorer(app.page).getByText('dev', { exact: true }).waitFor()

  const divider = app.page.getByRole('separator', { name: 'Resize' })
  const before = await width(app.page)
  const at = (await divider.boundingBox())!
  // The pointer takes the divider at its middle and at a fixed height. The first drag is given up
  // with Escape, so releasing the button afterwards must leave the old width. The second one is
  // completed.
  const center = [at.x + at.width / 2, 400] as const
  await app.page.mouse.move(...center)
  await app.page.mouse.down()
  await app.page.mouse.move(center[0] + 200, 400, { steps: 5 })
  await app.page.keyboard.press('Escape')
  await app.page.mouse.up()
  expect(await width(app.page)).toBe(before)
  await app.page.mouse.move(...center)
  await app.page.mouse.down()
  await app.page.mouse.move(center[0] + 200, 400, { steps: 5 })
  await app.page.mouse.up()
  await divider.press('ArrowLeft')
  const after = await width(app.page)
  // The drag covers 200 pixels, and the arrow key then changes the width slightly. Asking for more
  // than 100 leaves room for that.
  expect(after).toBeGreaterThan(before + 100)

  const color = () =>
    app!.page.evaluate(() => getComputedStyle(document.body).getPropertyValue('--ui-primary'))
  const light = await color()
  await app.page.evaluate(async () => {
    const settings = { colorScheme: 'dark', primaryColor: 'teal', neutralTone: 'warm', brandMigration: 1 }
    await window.sidecar!.invoke('save_settings', { settings })
  })
  // Saving the settings and repainting the page happen one after the other, so class and colour
  // are polled before `dark` is recorded.
  await expect.poll(() => app!.page.evaluate(() => document.documentElement.className)).toContain('dark')
  await expect.poll(color).not.toBe(light)
  const dark = await color()
  // The window is closed by the window manager, which must not lose the last change.
  await divider.press('ArrowLeft')
  const last = await width(app.page)
  await app.page.close()
  // The next start uses the same folder, so the first host has to be gone before it.
  await new Promise(ended => app!.host.once('exit', ended))

  app = await openApp({ folder })
  await explorer(app.page).getByText('shop').first().waitFor()
  // The width may differ by a pixel from rounding, while the colour must be the same.
  expect(Math.abs((await width(app.page)) - last)).toBeLessThan(2)
  await expect.poll(color).toBe(dark)
})

test("a backend that can't be started is reported, and the page loads once it can", async () => {
  const folder = makeTestFolder()
  const program = resolve(import.meta.dirname, '..', '..', 'target', 'debug', 'velmora-sidecar')
  const elsewhere = join(folder, 'bin', 'velmora-sidecar')
  mkdirSync(join(folder, 'bin'))
  // The file is neither a program nor marked as executable, so starting it fails.
  writeFileSync(elsewhere, 'half an installation')
  app = await openApp({ folder, env: { SIDECAR_PATH: elsewhere } })
  await app.page.getByText('Sidecar failed to start').waitFor()
  // The replacement is written and made executable under another name and then renamed. The app
  // may try again at any moment and so finds either the broken file or the finished script. `exec`
  // puts the real backend in place of the shell.
  writeFileSync(`${elsewhere}.new`, `#!/bin/sh\nexec ${quoteWord(program)}\n`)
  chmodSync(`${elsewhere}.new`, 0o755)
  renameSync(`${elsewhere}.new`, elsewhere)
  await explorer(app.page).getByText('No projects yet').waitFor()
  expect(await app.page.getByText('Sidecar failed to start').count()).toBe(0)
})

test('a killed backend is reported, and everything is restored afterwards', async () => {
  const folder = makeTestFolder()
  app = await openApp({ folder })
  await addProject(app.page, makeProject(folder))
  await explorer(app.page).getByText('shop').first().waitFor()
  // The message is only visible for about a second, so the test begins to wait for it before the kill.
  const told = app.page.getByText('Backend reconnecting.').waitFor()
  // A round trip to the page gives the wait above time to be in place before the backend dies.
  await app.page.title()
  process.kill(app.backendPid(), 'SIGKILL')
  await told
  await app.page.getByText('Backend reconnecting.').waitFor({ state: 'detached' })
  await explorer(app.page).getByText('shop').first().waitFor()

  // The restored backend must also watch project folders again, which shows when one disappears.
  rmSync(join(folder, 'home', 'shop'), { recursive: true })
  const missing = explorer(app.page).getByText('Folder missing').first()
  await expect.poll(() => missing.isVisible()).toBe(true)
})

test('an error is shown in a persistent toast whose details can be copied', async () => {
  app = await openApp()
  const { page } = app
  await page.getByText('No projects yet').waitFor()
  // An editor that doesn't exist makes opening the project fail. Its name has to turn up in the
  // copied details.
  await page.evaluate(() =>
    window.sidecar!.invoke('save_settings', { settings: { terminalLinkEditor: 'no-such-editor' } }),
  )
  await addProject(page, makeProject(app.folder))
  await page.getByRole('button', { name: 'Project actions' }).click()
  await page.getByRole('menuitem', { name: 'Open in editor' }).click()
  await page.getByRole('button', { name: 'Show error details' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Copy' }).click()
  await page.getByText('Copied', { exact: true }).first().waitFor()
  expect(await page.evaluate(() => window.sidecar!.clipboard.readText())).toContain('no-such-editor')
})
