import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
/** With touch emulation the browser never confirms a click. A disabled button would ignore the event. */
const tap = (target: Locator) => target.and(app.page.locator(':not(:disabled)')).dispatchEvent('click')
beforeEach(async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project, { recursive: true })
  writeFileSync(
    join(project, 'package.json'),
    JSON.stringify({ name: 'shop', scripts: { dev: 'echo at work; sleep 60' } }),
  )
  execFileSync('git', ['init', '-q', '-b', 'main'], { cwd: project })
  const ORVO_SCRIPTED_AGENT = resolve('tests/support/scripted-agent.mjs')
  app = await openApp({
    folder,
    env: { ORVO_SCRIPTED_AGENT, ORVO_SCRIPTED_STEP_MS: '20' },
    settings: { mobilePreview: true, defaultAiProvider: 'scripted', terminalLinkEditor: 'no-such-editor' },
    projects: [project],
  })
  // The frame of the phone preview needs a wide window.
  await app.page.setViewportSize({ width: 1300, height: 900 })
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

const tab = (name: string) =>
  app.page.getByRole('navigation', { name: 'Mobile navigation' }).getByRole('button', { name })

test('on a phone a script runs from its page, and "back" closes one page after another', async () => {
  const { page } = app
  await tap(tab('More'))
  await tap(page.getByRole('button', { name: 'Scripts' }))
  await tap(page.getByRole('button', { name: 'Rescan project' }))
  await tap(page.getByRole('treeitem', { name: 'dev' }))
  const stop = page.getByRole('button', { name: 'Stop script' })
  await tap(page.getByRole('button', { name: 'Start script', exact: true }))
  await expect.poll(() => stop.isEnabled()).toBe(true)
  await tap(page.locator('[data-test=mobile-script-open-terminal]'))
  await page.getByRole('toolbar', { name: 'Terminal keys' }).waitFor()
  await page.getByText('at work', { exact: true }).waitFor()

  await page.evaluate(() => history.back())
  await tap(stop)
  await expect.poll(() => stop.isEnabled()).toBe(false)
  await page.evaluate(() => history.back())
  await page.getByRole('treeitem', { name: 'dev' }).waitFor()
  await page.evaluate(() => history.back())
  await page.getByRole('navigation', { name: 'More' }).waitFor()
  expect(await tab('More').getAttribute('aria-current')).toBe('page')
})

test("an agent's request is allowed from the list of threads, and sheets open inside the frame", async () => {
  const { page } = app
  await tap(tab('Orvo'))
  await page.getByRole('textbox').first().focus()
  await page.keyboard.type('command for me')
  await tap(page.getByRole('button', { name: 'Send message' }))
  await tab('Agents, 1 need you').waitFor()
  await tap(tab('Agents'))
  await tap(page.getByRole('button', { name: /^Allow once/ }))
  // The row stays where it is while the list is shown.
  await page.getByRole('heading', { name: 'Needs you 0' }).waitFor()

  await tap(tab('Orvo'))
  await tap(page.getByRole('button', { name: 'Switch thread' }))
  const sheet = page.locator('[data-test=mobile-preview-frame]').getByRole('dialog', { name: 'Threads' })
  await expect.poll(() => sheet.count()).toBe(1)
})

test("the Git panel is available although the explorer is hidden, and an error doesn't cover a script's buttons", async () => {
  const { page } = app
  const preview = (mobilePreview: boolean) =>
    page.evaluate(async wanted => {
      const settings = (await window.sidecar!.invoke('get_settings')) as object
      await window.sidecar!.invoke('save_settings', { settings: { ...settings, mobilePreview: wanted } })
    }, mobilePreview)
  await preview(false)
  await page.getByRole('button', { name: 'Hide explorer' }).click()
  await preview(true)
  await tap(tab('More'))
  await tap(page.getByRole('button', { name: 'Git', exact: true }))
  await page.getByRole('treeitem', { name: /^shop/ }).waitFor()

  await page.evaluate(() => history.back())
  await tap(page.getByRole('button', { name: 'Scripts' }))
  await tap(page.getByRole('button', { name: 'Project actions' }))
  await tap(page.getByRole('menuitem', { name: 'Open in editor' }))
  const notice = page.locator('li').filter({ hasText: 'no-such-editor' })
  await notice.waitFor()
  await tap(page.getByRole('treeitem', { name: 'dev' }))
  const start = page.getByRole('button', { name: 'Start script', exact: true })
  const [button, shown] = [await start.boundingBox(), await notice.boundingBox()]
  expect(shown!.y).toBeGreaterThan(button!.y + button!.height)
})
