import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from './open-app.ts'
import { removeFolder } from './remove-folder.ts'

// Each test in a file that imports this starts in a window with one project and an empty thread.

const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '20' }
const second = {
  id: 'custom-second',
  name: 'Second agent',
  command: process.execPath,
  args: [env.ORVO_SCRIPTED_AGENT],
  env: {},
  icon: null,
}
const settings = { defaultAiProvider: 'scripted', customAgents: [second] }

let app: OpenApp
export let page: Page
/** Path of the project's folder. */
export let project: string
export const errors: string[] = []

export const prompt = () => page.getByRole('textbox', { name: 'Prompt' })
export const said = (text: string) => page.locator('[data-ai-transcript]').getByText(text).first()

function show(opened: OpenApp): void {
  app = opened
  page = app.page
  page.on('pageerror', error => errors.push(error.message))
}
export async function reopen(): Promise<void> {
  await app.quit()
  show(await openApp({ folder: app.folder, env }))
}

beforeEach(async () => {
  const folder = makeTestFolder()
  project = join(folder, 'home', 'shop')
  mkdirSync(join(project, 'src'), { recursive: true })
  writeFileSync(join(project, 'Makefile'), 'hello:\n\t@echo hi\n')
  writeFileSync(join(project, 'src', 'main.ts'), 'export {}\n')
  errors.length = 0
  show(await openApp({ folder, env, settings, projects: [project] }))
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('treeitem', { name: 'hello' }).waitFor()
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'AI agent' }).click()
  await prompt().waitFor()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})
