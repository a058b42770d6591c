/*
 * Drives the settings from the creation of an agent to its answer in a thread, and checks on the
 * way that the form and the agent's Markdown file follow each other. The steps build on one
 * another: the file has to exist before it can be rewritten, and the agent before it can be tried.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

test('an agent is created in the settings, changed there and in its file, and answers when mentioned', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path)
  const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '0' }
  const app = await openApp({ folder, env, settings: { defaultAiProvider: 'scripted' }, projects: [path] })
  const { page } = app
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const press = (name: string, within: Locator = settings) =>
    within.getByRole('button', { name, exact: true }).last().click()
  try {
    await page.getByRole('button', { name: 'Settings', exact: true }).click()
    await settings.locator('[data-settings-nav-item=agents]').click()
    await press('New agent')
    await press('Reviewer', page.getByRole('dialog', { name: 'New agent' }))
    await press('Agents')
    await press('Open Reviewer')

    const file = join(folder, 'home', '.config', 'orvo', 'agents', 'reviewer.md')
    // Rewrites the first description line and keeps the rest of the file. Without such a line,
    // nothing would change.
    const write = (line: string) =>
      writeFileSync(file, readFileSync(file, 'utf8').replace(/^description: .*$/m, `description: ${line}`))
    const description = settings.getByRole('textbox', { name: 'Description' })
    write('By hand')
    // The form must have taken over the first change before the next step makes both sides differ.
    await expect.poll(() => description.inputValue()).toBe('By hand')
    // File and form change at the same time: the person decides which version is kept.
    await description.fill('Here')
    write('By hand again')
    await press('Keep my changes')
    await expect.poll(() => readFileSync(file, 'utf8')).toContain('description: Here')

    await press('Try in a thread')
    await page.getByText('@reviewer').waitFor()
    await page.keyboard.type('say I found nothing.')
    await page.keyboard.press('Enter')
    // The text only has to exist in the document, not be visible, so a collapsed part will do.
    await page.getByText('reported back').first().waitFor({ state: 'attached' })
    await page.getByText('I found nothing.', { exact: true }).first().waitFor()
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})
