import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'

let app: OpenApp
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
  await app.page.setViewportSize({ width: 390, height: 844 })
  await app.page.reload()
})
afterAll(() => app.quit())

test('on a phone a script runs from its page, and the way back leads out step by step', async () => {
  const { page } = app
  const tab = (name: string) =>
    page.getByRole('navigation', { name: 'Mobile navigation' }).getByRole('button', { name })
  await tab('More').click()
  await page.getByRole('button', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Rescan project' }).click()
  await page.getByRole('treeitem', { name: 'dev' }).click()
  await page.getByRole('button', { name: 'Start script', exact: true }).click()
  await page.getByRole('button', { name: 'Open terminal' }).click()
  await page.getByText('at work', { exact: true }).waitFor()
  await page.getByRole('toolbar', { name: 'Terminal keys' }).getByRole('button', { name: 'Ctrl+C' }).click()

  await page.evaluate(() => history.back())
  await expect.poll(() => page.getByRole('button', { name: 'Stop script' }).isDisabled()).toBe(true)
  await page.evaluate(() => history.back())
  await page.getByRole('treeitem', { name: 'dev' }).waitFor()
  await page.evaluate(() => history.back())
  await page.getByRole('navigation', { name: 'More' }).waitFor()
  expect(await tab('More').getAttribute('aria-current')).toBe('page')
})
