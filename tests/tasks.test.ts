import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder, openApp } from './open-app.ts'
import { removeFolder } from './remove-folder.ts'

test('tasks are written, sorted by dragging, deleted and brought back, and are the same after a restart', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  let app = await openApp({ folder })
  const card = (title: string) => app.page.getByRole('group', { name: title })
  const order = () =>
    app.page
      .locator('[data-task-column=backlog] [data-task-card]')
      .evaluateAll(cards => cards.map(one => one.getAttribute('aria-label')))
  try {
    const { page } = app
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await page.getByRole('button', { name: 'Add project' }).first().click()
    await page.getByRole('button', { name: 'Open folder' }).click()
    await page.getByLabel('Folder').fill(path)
    await page.keyboard.press('Enter')
    await page.getByRole('treeitem', { name: 'hello' }).waitFor()
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox').fill('view all tasks')
    await page.getByRole('option', { name: 'View all tasks shop' }).click()
    for (const title of ['First', 'Second', 'Third']) {
      await page.getByRole('button', { name: 'New task', exact: true }).click()
      await page.getByPlaceholder('Title').fill(title)
      await page.keyboard.press('Control+Enter')
      await page.getByText(title, { exact: true }).waitFor()
    }
    await expect.poll(order).toEqual(['#1 First', '#2 Second', '#3 Third'])
    await card('#3 Third').dragTo(card('#1 First'), { targetPosition: { x: 40, y: 3 } })
    await expect.poll(order).toEqual(['#3 Third', '#1 First', '#2 Second'])

    await card('#1 First').focus()
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press('Shift+F10')
    await page.getByRole('menuitem', { name: 'Delete…' }).click()
    await page.getByRole('button', { name: 'Delete', exact: true }).click()
    await expect.poll(order).toEqual(['#3 Third', '#1 First'])
    await page.getByRole('button', { name: 'Undo' }).click()
    await expect.poll(order).toEqual(['#3 Third', '#1 First', '#2 Second'])

    await app.quit()
    app = await openApp({ folder })
    await expect.poll(order, { timeout: 10_000 }).toEqual(['#3 Third', '#1 First', '#2 Second'])
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})
