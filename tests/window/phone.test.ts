import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'

let app: OpenApp
/** While the mouse is a finger, the browser never answers a click. */
const tap = (target: Locator) => target.dispatchEvent('click')
beforeAll(async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project, { recursive: true })
  writeFileSync(
    join(project, 'package.json'),
    JSON.stringify({ name: 'shop', scripts: { dev: 'echo at work; sleep 60' } }),
  )
  app = await openApp({ folder })
  await app.page.evaluate(path => window.sidecar!.invoke('add_project', { path }), project)
  await app.page.evaluate(async () => {
    const settings = (await window.sidecar!.invoke('get_settings')) as object
    await window.sidecar!.invoke('save_settings', { settings: { ...settings, mobilePreview: true } })
  })
  await app.page.reload()
})
afterAll(() => app.quit())

test('on a phone a script runs from its page, and the way back leads out step by step', async () => {
  const { page } = app
  const tab = (name: string) =>
    page.getByRole('navigation', { name: 'Mobile navigation' }).getByRole('button', { name })
  await tap(tab('More'))
  await tap(page.getByRole('button', { name: 'Scripts' }))
  await tap(page.getByRole('button', { name: 'Rescan project' }))
  await tap(page.getByRole('treeitem', { name: 'dev' }))
  const stop = page.getByRole('button', { name: 'Stop script' })
  await tap(page.getByRole('button', { name: 'Start script', exact: true }))
  await expect.poll(() => stop.isEnabled()).toBe(true)
  await tap(page.locator('[data-test=mobile-script-open-terminal]'))
  await page.getByRole('toolbar', { name: 'Terminal keys' }).waitFor()

  await page.evaluate(() => history.back())
  await tap(stop)
  await expect.poll(() => stop.isEnabled()).toBe(false)
  await page.evaluate(() => history.back())
  await page.getByRole('treeitem', { name: 'dev' }).waitFor()
  await page.evaluate(() => history.back())
  await page.getByRole('navigation', { name: 'More' }).waitFor()
  expect(await tab('More').getAttribute('aria-current')).toBe('page')
})
