import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '20' }
let app: OpenApp
let page: Page
let script: string
const errors: string[] = []

beforeEach(async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project, { recursive: true })
  writeFileSync(join(project, 'Makefile'), 'serve:\n\t@while :; do echo tick; sleep 1; done\n')
  errors.length = 0
  app = await openApp({ folder, env, settings: { defaultAiProvider: 'scripted' } })
  page = app.page
  page.on('pageerror', error => errors.push(error.message))
  script = await page.evaluate(async path => {
    const bridge = window.sidecar!
    const { settings } = (await bridge.invoke('get_app_state')) as { settings: object }
    const server = {
      id: 'files',
      name: 'Files',
      transport: { kind: 'stdio', command: 'true', args: [], env: { API_TOKEN: 'a-secret-of-mine' } },
    }
    await bridge.invoke('save_settings', {
      settings: { ...settings, mcpServers: [server] },
    })
    const { projects } = (await bridge.invoke('add_project', { path })) as { projects: { id: string }[] }
    const { id } = projects[0]!
    await bridge.invoke('scan_project', { projectId: id })
    return `${id}:make::serve`
  }, project)
  await page.reload()
  await page.getByRole('button', { name: /^Orvo AI/ }).click()
  const first = page.getByRole('textbox', { name: 'Message Orvo…' })
  await first.click()
  await page.keyboard.type('use open_settings {"tab":"terminal"}')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Terminal', exact: true }).waitFor()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

const rail = () => page.getByRole('region', { name: 'Orvo AI' })
const strip = () => rail().getByRole('alertdialog')
const prompt = () => rail().getByRole('textbox', { name: 'Prompt' })
async function ask(text: string): Promise<void> {
  await prompt().click()
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}
const said = (text: string | RegExp) => rail().locator('[data-ai-transcript]').getByText(text).last()
const isRunning = () =>
  page.evaluate(async () => {
    const items = (await window.sidecar!.invoke('list_activity')) as { key: string; displayStatus: string }[]
    return items.some(({ displayStatus, key }) => displayStatus === 'running' && key.startsWith('script:'))
  })

async function runScript(): Promise<void> {
  await ask(`use run_script {"script_id":"${script}"}`)
  await strip().getByText('make serve').waitFor()
  expect(await isRunning()).toBe(false)
  await strip().getByRole('button', { name: 'Run' }).click()
  await expect.poll(isRunning).toBe(true)
}

test("the assistant changes a setting, which can be undone, and can't read secrets", async () => {
  // The agent has opened the settings, but the person may go on writing.
  const isWriting = () => prompt().evaluate(field => field === document.activeElement)
  expect(await isWriting()).toBe(true)
  await ask('use set_setting {"key":"terminalScrollbackLines","value":1234}')
  const scrollback = () => page.getByRole('spinbutton', { name: 'Scrollback' }).inputValue()
  await expect.poll(scrollback).toBe('1234')
  await rail().getByRole('button', { name: 'Undo' }).click()
  await expect.poll(scrollback).toBe('900')
  // The focus returns to the assistant's prompt after its buttons and the settings have closed.
  await expect.poll(isWriting).toBe(true)
  await page.getByRole('dialog', { name: 'Settings' }).getByRole('button', { name: 'Close' }).first().click()
  await expect.poll(isWriting).toBe(true)
  await ask('use get_setting {"key":"mcpServers"}')
  await said(/"command":"true"/).waitFor()
  expect(await rail().innerText()).not.toContain('a-secret-of-mine')
  expect(errors).toEqual([])
})

test('a script is only stopped by an intended confirmation', async () => {
  await runScript()

  await ask(`use stop_script {"script_id":"${script}"}`)
  await strip().getByText('Stop "serve"?').waitFor()
  // While the person is typing, the key for sending doesn't confirm the question.
  await prompt().click()
  await page.keyboard.type('say more')
  await page.keyboard.press('Control+Enter')
  await page.waitForTimeout(500)
  expect([await strip().count(), await isRunning()]).toEqual([1, true])
  await rail()
    .locator('[data-ai-transcript]')
    .click({ position: { x: 5, y: 5 } })
  await page.waitForTimeout(500)
  await page.keyboard.press('Escape')
  await said('User cancelled the action').waitFor()
  expect(await isRunning()).toBe(true)
  await said('more').waitFor()

  // The question survives a reload and is asked once.
  await ask(`use stop_script {"script_id":"${script}"}`)
  await strip().waitFor()
  await page.reload()
  await strip().getByRole('button', { name: 'Run' }).press('Enter')
  await expect.poll(isRunning).toBe(false)
  // The answered question must not take the focus along.
  await prompt().and(page.locator(':focus')).waitFor()
  await said(/^\{"stopped"/).waitFor()
  expect(errors).toEqual([])
})

test('a question is closed when the agent is stopped', async () => {
  await runScript()
  await ask(`use stop_script {"script_id":"${script}"}`)
  await strip().waitFor()
  await rail().getByRole('button', { name: /^Stop/ }).click()
  await expect.poll(() => strip().count()).toBe(0)
  expect(await isRunning()).toBe(true)
})
