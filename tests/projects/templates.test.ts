import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp, trustOwnFolders } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
let page: Page

beforeEach(async () => {
  app = await openApp({ folder: makeTestFolder() })
  page = app.page
  await page.getByRole('tab', { name: 'Scripts' }).click()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

const script = (name: string) => page.getByRole('treeitem', { name })
const pane = (name: string) => page.getByRole('region', { name, exact: true })
async function addProject(name: string, makefile: string): Promise<void> {
  const path = join(app.folder, 'home', name)
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), makefile)
  trustOwnFolders(app.folder)
  await page.getByRole('button', { name: 'Add project' }).first().click()
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByLabel('Folder').fill(path)
  await page.keyboard.press('Enter')
}
async function chooseForTab(item: string): Promise<void> {
  await page.getByRole('button', { name: 'More actions' }).first().click()
  await page.getByRole('menuitem', { name: item }).click()
}

test("a tab's layout is saved as a template, applied to another project and used for new panes", async () => {
  await addProject('shop', 'serve:\n\t@echo shop\ncheck:\n\t@echo ok\n')
  await script('serve').click()
  await pane('serve').waitFor()
  await chooseForTab('New terminal')
  await pane('shop').waitFor()
  await chooseForTab('Save as template')
  await page.getByLabel('Template name').fill('Server')
  await page.getByRole('button', { name: 'Save template' }).click()

  await addProject('blog', 'start:\n\t@echo blog\nwatch:\n\t@echo on\n')
  await script('start').waitFor()
  await chooseForTab('Apply template')
  const gallery = page.getByRole('dialog', { name: 'Apply template' })
  await gallery.getByRole('button', { name: /^Server/ }).click()
  await gallery.getByLabel('Target project').click()
  await page.getByRole('option', { name: 'blog' }).click()
  await gallery.getByRole('button', { name: 'Apply', exact: true }).click()
  await pane('blog').waitFor()
  const picker = pane('Missing: serve').getByRole('button', { name: 'Pick a script…' })
  await picker.and(page.locator(':focus')).press('Enter')
  await page.getByPlaceholder('Search scripts…').fill('st')
  await page.keyboard.press('Enter')
  await pane('start').waitFor()

  await chooseForTab('Manage templates')
  await page.getByRole('switch', { name: 'Global default' }).click()
  await page.keyboard.press('Escape')
  // An open script is activated, whatever else its tab contains.
  await script('start').click()
  await expect.poll(() => pane('start').count()).toBe(1)
  await script('watch').click()
  await page.getByText('Applied "Server".', { exact: true }).waitFor()
  await pane('watch').waitFor()
  await expect.poll(() => page.getByRole('tab', { name: '2 panes', selected: true }).count()).toBe(1)
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('tab', { name: 'watch', selected: true }).waitFor()
})
