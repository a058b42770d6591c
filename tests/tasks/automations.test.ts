import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

test('an automation is created, runs, and is restored after a restart', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  let app = await openApp({ folder })
  const node = (text: string) => app.page.locator('.vue-flow__node', { hasText: text })
  try {
    const { page } = app
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await page.getByRole('button', { name: 'Add project' }).first().click()
    await page.getByRole('button', { name: 'Open folder' }).click()
    await page.getByLabel('Folder').fill(path)
    await page.keyboard.press('Enter')
    await page.getByRole('treeitem', { name: 'hello' }).waitFor()
    await page.getByRole('tab', { name: 'Automations' }).click()
    await page.getByRole('button', { name: /^(Create automation|New automation for shop)$/ }).click()

    await node('Run script').click()
    await page.keyboard.press('Delete')
    await expect.poll(() => node('Run script').count()).toBe(0)
    await page.getByRole('button', { name: 'Add automation node' }).click()
    await page.getByPlaceholder('Add automation node...').fill('run shell command')
    await page.keyboard.press('Enter')
    await page.getByRole('textbox', { name: 'Command' }).fill('echo made > made')
    const from = node('Manual trigger').locator('.vue-flow__handle.source')
    await from.dragTo(node('Run shell command').locator('.vue-flow__handle.target'))
    await expect.poll(() => page.locator('.vue-flow__edge').count()).toBe(1)

    // Selecting the trigger doesn't run it.
    await node('Manual trigger').click()
    await page.getByRole('textbox', { name: 'Label' }).waitFor()
    expect(await node('Run shell command').getByText('Done').count()).toBe(0)
    await page.getByRole('button', { name: 'Run Manual trigger' }).click()
    await node('Run shell command').getByText('Done').waitFor()
    expect(existsSync(join(path, 'made'))).toBe(true)

    await app.quit()
    app = await openApp({ folder })
    await node('Run shell command').click()
    await app.page.getByRole('option', { name: /^Run / }).waitFor()
    await app.page.getByRole('radio', { name: 'Configure' }).click()
    const command = app.page.getByRole('textbox', { name: 'Command' })
    await expect.poll(() => command.textContent()).toBe('echo made > made')
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})
