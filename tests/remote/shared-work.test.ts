import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import type { CommandResult } from '@shared/contract/index.ts'
import type { RemoteControlPermissions } from '@shared/settings/agent-settings.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { findBrowser } from '@system/browsers.mjs'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

let app: OpenApp
let browser: Browser | undefined
afterEach(async () => {
  await browser?.close()
  await app.quit()
  await removeFolder(app.folder)
})

async function openBoth(settings: Partial<AppSettings>): Promise<{ desk: Page; phone: Page }> {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project)
  writeFileSync(join(project, 'Makefile'), 'hello:\n\t@echo hi\n')
  const agent = resolve('tests/support/scripted-agent.mjs')
  app = await openApp({
    folder,
    env: { ORVO_TEST_ADDRESS: '127.0.0.1', ORVO_SCRIPTED_AGENT: agent, ORVO_SCRIPTED_STEP_MS: '20' },
    settings: { defaultAiProvider: 'scripted', ...settings },
    projects: [project],
  })
  const { url } = (await app.page.evaluate(() =>
    window.sidecar!.invoke('create_remote_pairing_link'),
  )) as CommandResult<'create_remote_pairing_link'>
  browser = await chromium.launch({ executablePath: findBrowser().path })
  const phone = await browser.newPage({
    ignoreHTTPSErrors: true,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  })
  await phone.goto(url)
  return { desk: app.page, phone }
}

test('a prompt begun at the computer stays there, whatever is begun, emptied or closed on the phone', async () => {
  const remoteControlPermissions = { allowAiSessions: true } as RemoteControlPermissions
  const { desk, phone } = await openBoth({ remoteControlPermissions })
  const at = (page: Page) => page.getByRole('textbox', { name: 'Prompt' })
  await desk.keyboard.press('ControlOrMeta+Shift+A')
  await at(desk).click()
  await typeByHand(desk, ...'half')

  await phone.getByRole('button', { name: 'Agents', exact: true }).tap()
  await phone.getByRole('button', { name: 'New AI session' }).tap()
  await phone.getByRole('menuitem', { name: 'shop' }).tap()
  const begun = phone.getByRole('button', { name: 'half not sent' })
  await begun.waitFor()
  expect((await at(phone).innerText()).trim()).toBe('')
  await begun.tap()
  await expect.poll(() => at(phone).innerText()).toBe('half')
  await at(phone).tap()
  await typeByHand(phone, 'ControlOrMeta+A', 'Backspace')
  await expect.poll(async () => (await at(desk).innerText()).trim()).toBe('')
  await phone.getByRole('button', { name: 'Back to tree' }).tap()
  await phone.getByRole('button', { name: 'New AI session' }).waitFor()

  await at(desk).click()
  await typeByHand(desk, ...'say whole', 'Enter')
  await desk.locator('[data-ai-transcript]').getByText('say whole').first().waitFor()
})

test('"Undo" on the phone reverts its own change, not the lists that it got to see with a permission', async () => {
  const lists = {
    globalVariables: [{ id: 'v', name: 'TOKEN', description: '', value: 'x' }],
    customAgents: [{ id: 'custom-a', name: 'A', command: 'a', args: [], env: {}, icon: null }],
    mcpServers: [
      {
        id: 's',
        name: 'S',
        enabled: true,
        transport: { kind: 'http', url: 'https://a.example', headers: {} },
      },
    ],
  } as unknown as Partial<AppSettings>
  const { desk, phone } = await openBoth(lists)
  const stored = () => desk.evaluate(() => window.sidecar!.invoke('get_settings')) as Promise<AppSettings>
  await phone.getByRole('button', { name: 'More', exact: true }).tap()
  await phone.getByRole('button', { name: 'Settings', exact: true }).tap()
  await phone.getByRole('button', { name: 'General' }).tap()
  const field = phone.getByRole('spinbutton', { name: 'Recent artifacts' })
  await field.tap()
  await typeByHand(phone, 'ControlOrMeta+A', '7', 'Tab')
  await expect.poll(async () => (await stored()).libraryRecentArtifactCount).toBe(7)
  await desk.evaluate(async () => {
    const settings = { remoteControlPermissions: { allowTerminals: true } }
    await window.sidecar!.invoke('save_settings', { settings, base: { remoteControlPermissions: {} } })
  })
  const sees = () =>
    phone.evaluate(async () => 'mcpServers' in ((await window.sidecar!.invoke('get_settings')) as object))
  await expect.poll(sees).toBe(true)
  await phone.getByRole('button', { name: 'Undo settings change: Recent artifacts' }).last().tap()
  await expect.poll(async () => (await stored()).libraryRecentArtifactCount).not.toBe(7)
  expect(await phone.getByRole('button', { name: 'Undo settings change' }).last().isDisabled()).toBe(true)
  expect(await stored()).toMatchObject(lists)
})
