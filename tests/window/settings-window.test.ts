import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
let page: Page
let file: string

beforeEach(async () => {
  const folder = makeTestFolder()
  file = join(folder, 'mine.json')
  // Simulates the desktop's dialog for new files, which prints the chosen path.
  const tools = join(folder, 'tools')
  mkdirSync(tools)
  writeFileSync(join(tools, 'zenity'), `#!/bin/sh\necho ${quoteWord(file)}\n`)
  chmodSync(join(tools, 'zenity'), 0o755)
  const env = {
    PATH: `${tools}:${process.env.PATH}`,
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
  }
  // Without a choice, the window itself chooses an agent that can run here, and saves that in the middle of a test.
  app = await openApp({ folder, env, settings: { defaultAiProvider: 'scripted' } })
  page = app.page
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

const settings = (): Locator => page.getByRole('dialog', { name: 'Settings' })
const row = (field: string): Locator => settings().locator(`[data-settings-field="${field}"]`)
const openTab = (tab: string) => settings().locator(`[data-settings-nav-item="${tab}"]`).click()
const status = (text: string) => settings().getByRole('status').filter({ hasText: text }).waitFor()
/** Selects `file` in the browser's file dialog. Playwright's own method would provide a copy without a path. */
async function answerFileChooser(): Promise<void> {
  const session = await page.context().newCDPSession(page)
  session.once('Page.fileChooserOpened', ({ backendNodeId }) => {
    void session.send('DOM.setFileInputFiles', { files: [file], backendNodeId })
  })
  await session.send('Page.enable')
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
}
async function openSettings(): Promise<void> {
  if (!(await settings().isVisible()))
    await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await settings().waitFor()
}

test('a setting is found by its description, highlighted, and reset', async () => {
  await openSettings()
  await page.keyboard.press('/')
  await page.keyboard.insertText('hidden past')
  await settings()
    .getByRole('row', { name: /Scrollback/ })
    .waitFor()
  await page.keyboard.press('Enter')
  await row('terminal.scrollback').and(page.locator('[data-settings-flash]')).waitFor()

  const lines = row('terminal.scrollback').getByRole('spinbutton')
  await lines.fill('4000')
  await lines.blur()
  await row('terminal.scrollback').getByLabel('Changed from default').waitFor()
  await status('Saved')
  await settings().getByRole('button', { name: 'Undo settings change' }).click()
  await expect.poll(() => lines.inputValue()).toBe('900')
  await expect.poll(() => row('terminal.scrollback').getByLabel('Changed from default').count()).toBe(0)

  // In a text field the undo shortcuts apply to its text.
  await settings().getByRole('button', { name: 'Redo settings change' }).focus()
  await page.keyboard.press('Control+Shift+Z')
  await expect.poll(() => lines.inputValue()).toBe('4000')
  await row('terminal.scrollback').getByRole('button', { name: 'Reset Scrollback to default' }).click()
  await expect.poll(() => lines.inputValue()).toBe('900')
})

test('selected settings are imported from a file, and what would replace something only on request', async () => {
  const agent = { id: 'custom-till', name: 'Till', command: 'till', args: [], env: { KEY: 'x' }, icon: null }
  await page.evaluate(
    async customAgents => {
      await window.sidecar!.invoke('save_settings', {
        settings: { customAgents },
        base: { customAgents: [] },
      })
    },
    [agent],
  )
  await openSettings()
  const choose = async (item: string) => {
    await settings().getByRole('button', { name: 'More settings actions' }).click()
    await page.getByRole('menuitem', { name: item }).click()
  }
  await choose('Export settings…')
  await page.getByRole('button', { name: 'Export', exact: true }).click()
  await page.getByText('Settings exported').first().waitFor()
  const exported = JSON.parse(readFileSync(file, 'utf8')) as { settings: { customAgents: object[] } }
  expect(exported).toMatchObject({ format: 'orvo-settings', version: 2 })
  exported.settings.customAgents = [{ ...agent, env: {}, command: 'other' }]
  writeFileSync(file, JSON.stringify(exported))

  await openTab('general')
  const rescan = 'Rescan script manifests on change'
  await settings().getByRole('switch', { name: rescan }).click()
  await openTab('appearance')
  const dim = 'Dim window when unfocused'
  await settings().getByRole('switch', { name: dim }).click()
  await settings().getByRole('radio', { name: 'Warm' }).click()
  await status('Saved')

  await answerFileChooser()
  await choose('Import settings…')
  const dialog = page.getByRole('dialog', { name: 'Import settings' })
  await dialog.getByText('Replaces or removes Till').waitFor()
  await dialog.getByRole('switch', { name: rescan }).click()
  await dialog.getByRole('button', { name: 'Apply 2 changes' }).click()
  await page.getByText('Settings imported').first().waitFor()
  await expect
    .poll(() => settings().getByRole('radio', { name: 'Neutral', exact: true }).getAttribute('aria-checked'))
    .toBe('true')
  const isOn = (name: string) => settings().getByRole('switch', { name }).getAttribute('aria-checked')
  expect(await isOn(dim)).toBe('true')
  await openTab('general')
  expect(await isOn(rescan)).toBe('false')
  const stored = await page.evaluate(() => window.sidecar!.invoke('get_settings'))
  expect(stored).toMatchObject({ customAgents: [agent] })
})

test('a shortcut is recorded by pressing it, and a conflict is shown at once', async () => {
  await openSettings()
  await openTab('shortcuts')
  const reload = row('shortcuts.new-workspace')
  await reload.getByRole('button', { name: /^Record shortcut/ }).click()
  await page.keyboard.press('Control+K')
  await status('Fix errors to save changes')
  await reload.getByRole('button', { name: 'Same as App › Command palette' }).click()
  await row('shortcuts.command-palette').waitFor()
  await expect.poll(() => settings().locator('[data-shortcut-action]').count()).toBe(2)
  await reload.getByRole('button', { name: /^Reset / }).click()
  await status('Saved')
  await settings().getByRole('button', { name: 'Clear key filter' }).click()

  await reload.getByRole('button', { name: /^Record shortcut/ }).click()
  await page.keyboard.press('Control+Alt+F9')
  await reload.getByRole('button', { name: /currently Ctrl Alt F9/ }).waitFor()
  await status('Saved')
})

test('notifications are switched individually, and all changes of a page can be reset', async () => {
  await openSettings()
  await openTab('notifications')
  const success = settings().getByRole('checkbox', { name: 'Scripts success', exact: true })
  await success.click()
  const threads = row('notifications.ai-threads')
  await threads.getByRole('button', { name: 'Session error' }).click()
  await threads.getByRole('button', { name: 'Session error', pressed: false }).waitFor()
  await status('Saved')
  await settings().getByRole('button', { name: 'Reset Runs to default' }).click()
  await threads.getByRole('button', { name: 'Reset AI threads to default' }).click()
  await expect.poll(() => success.getAttribute('aria-checked')).toBe('true')
  await threads.getByRole('button', { name: 'Session error', pressed: true }).waitFor()
})

test('the interface follows the selected colours', async () => {
  await openSettings()
  await openTab('appearance')
  const colors = () =>
    page.evaluate(() => {
      const style = getComputedStyle(document.documentElement)
      const { backgroundColor } = getComputedStyle(document.querySelector('[role="dialog"]')!)
      return [style.getPropertyValue('--ui-primary'), backgroundColor, document.documentElement.className]
    })
  await settings().getByRole('radio', { name: 'Light' }).click()
  const before = await colors()
  await settings().getByRole('radio', { name: 'Dark' }).click()
  await settings().getByRole('radio', { name: 'Blue' }).click()
  await settings().getByRole('radio', { name: 'Cold' }).click()
  await status('Saved')
  await expect.poll(async () => (await colors())[2]).toContain('dark')
  const after = await colors()
  expect(after[1]).not.toBe(before[1])
  await page.keyboard.press('Escape')
  await settings().waitFor({ state: 'hidden' })
})
