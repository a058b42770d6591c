import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

test('the keyboard stays out of what the settings cover, and comes back to where it was', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  const app = await openApp({ folder })
  onTestFinished(async () => {
    await app.quit()
    await removeFolder(folder)
  })
  const { page } = app
  const { keyboard } = page
  const focused = page.locator(':focus')
  const script = page.getByRole('treeitem', { name: 'hello' })
  const settings = page.getByRole('dialog', { name: 'Settings' })

  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Add project' }).first().press('Enter')
  await page.getByRole('button', { name: 'Open folder' }).press('Enter')
  await page.getByLabel('Folder').fill(path)
  await keyboard.press('Enter')
  await script.waitFor()
  await script.press('Enter')
  await focused.and(page.getByLabel('Terminal input')).waitFor({ state: 'attached' })

  await script.focus()
  await keyboard.press('Control+,')
  await settings.and(page.locator(':focus-within')).waitFor()
  await page.getByRole('separator', { name: 'Resize' }).first().focus()
  await keyboard.press('Tab')
  expect(await settings.locator(':focus').count()).toBe(1)
  await keyboard.press('Escape')
  await settings.waitFor({ state: 'hidden' })
  await focused.and(page.getByLabel('Terminal input')).waitFor({ state: 'attached' })

  await script.focus()
  await keyboard.press('Control+,')
  await settings.and(page.locator(':focus-within')).waitFor()
  await keyboard.press('Escape')
  await focused.and(script).waitFor()
})
