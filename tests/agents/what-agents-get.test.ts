/*
 * Uses one window and one repository for all tests, which therefore run in order and start from
 * what the one before has left open. Each test triggers a command or button, waits for the
 * matching prompt in the scripted agent's record, and checks what it contains and what it must
 * leave out. A shared counter keeps prompts of earlier tests out of later checks.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

// Several buttons and commands send an agent a text that the person sees in the window. These tests compare that text with the
// prompt that has reached the agent.

let app: OpenApp
let page: Page
let record: string

beforeAll(async () => {
  const folder = makeTestFolder()
  const shop = join(folder, 'home', 'shop')
  const git = (...args: string[]) => execFileSync('git', args, { cwd: shop })
  const write = (files: Record<string, string>) => {
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(dirname(join(shop, path)), { recursive: true })
      writeFileSync(join(shop, path), text)
    }
  }
  // The script prints its message and exits with 1, so running it always fails. The @ keeps make
  // from printing the command line, so the message on the screen is real output.
  write({
    'cart/index.js': 'const cart = 1\nconst rate = 2\n',
    'price/index.js': 'const price = 1\nconst rate = 2\n',
    Makefile: 'check:\n\t@echo "AssertionError: 3 is not 4"; exit 1\n',
  })
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@example.org')
  git('add', '.')
  git('commit', '-qm', 'First')
  // Both files are called index.js and lose the same line, so only the folder and the new number
  // tell their diffs apart. The .env file is new and not added to git.
  write({
    'cart/index.js': 'const cart = 1\nconst rate = 3\n',
    'price/index.js': 'const price = 1\nconst rate = 4\n',
    '.env': 'STRIPE_KEY=hidden-key\n',
  })
  record = join(folder, 'record')
  app = await openApp({
    folder,
    env: {
      ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
      ORVO_SCRIPTED_STEP_MS: '1',
      ORVO_SCRIPTED_RECORD: record,
    },
    settings: { defaultAiProvider: 'scripted' },
    projects: [shop],
  })
  page = app.page
  await page.setViewportSize({ width: 1400, height: 900 })
  await page.getByRole('treeitem', { name: 'shop' }).waitFor()
})
afterAll(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

/** Waits until an agent has got a prompt with these words. Returns all texts that agents have got since the last call. */
let seen = 0
/**
 * The counter is in prompts, not texts: after three recorded lines, the next call starts at the
 * fourth. It moves on only once the words have arrived, so each call has to name words of the
 * newest prompt.
 */
async function received(words: string): Promise<string> {
  const read = () => (existsSync(record) ? readFileSync(record, 'utf8').split('\n').filter(Boolean) : [])
  const texts = () =>
    read()
      .slice(seen)
      .flatMap(line => (JSON.parse(line) as { texts: string[] }).texts)
      .join('\n---\n')
  await expect.poll(texts).toContain(words)
  const got = texts()
  seen = read().length
  return got
}
async function find(name: string): Promise<void> {
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill(name)
  const command = page.getByRole('option', { name }).first()
  await command.click()
  // The search has to be gone before the test goes on, or it could catch the next keys and clicks.
  await command.waitFor({ state: 'detached' })
}

test('a commit message is written without the keys in a new .env', async () => {
  await find('Open commit pane')
  await page.getByText('const rate = 4').waitFor()
  await page.getByRole('button', { name: 'Generate commit message' }).first().click()
  const got = await received('Write the message')
  expect(got).toContain('+const rate = 4')
  // The agent may learn that the file exists, but not what is in it.
  expect(got).toContain('New file .env')
  expect(got).not.toContain('hidden-key')
})

test('selected lines of a diff are sent with their signs and the whole path of their file', async () => {
  const line = (text: string) => page.locator('[data-diff-code]', { hasText: text }).last()
  // The mouse is pressed on the unchanged line and released on the added one, so the removed line
  // between them is selected too.
  await line('const price = 1').hover({ position: { x: 1, y: 8 } })
  await page.mouse.down()
  await line('const rate = 4').hover({ position: { x: 110, y: 8 } })
  await page.mouse.up()
  await page.getByRole('button', { name: 'Send to new AI thread' }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).last().click()
  await page.keyboard.type('say Why?')
  await page.keyboard.press('Enter')
  const got = await received('Why?')
  // Another file has the same name, so index.js alone wouldn't tell the agent which one is meant.
  expect(got).toContain('price/index.js lines 1-2')
  // The unchanged line keeps its leading space, as in any diff. Without the signs, the old and the
  // new rate would look like two valid lines.
  expect(got).toContain('\n const price = 1\n-const rate = 2\n+const rate = 4')
})

test('an agent that suggests a command gets only output that the person adds, without hidden commands', async () => {
  await find('New terminal')
  const composer = page.getByLabel('Command', { exact: true }).first()
  const blocks = () => page.locator('[data-block-header]').count()
  // The first command begins with a space, and its word must not reach the agent later. The index
  // gives the number of blocks to wait for: one after the first command, two after the second.
  for (const [at, command] of [' export OWN=hidden-word', 'echo seen'].entries()) {
    await composer.fill(command)
    await composer.press('Enter')
    await expect.poll(blocks).toBe(at + 1)
  }
  await composer.fill('# list all files')
  await composer.press('Enter')
  // Without the person's consent, not even harmless output is sent.
  expect(await received('list all files')).not.toContain('seen')
  await page.getByRole('button', { name: 'Modify' }).click()
  await page.getByLabel('Also send what the last commands printed').press('Space')
  // The text shown as sent along has to contain the output before Enter, since the prompt is
  // compared with it afterwards.
  await expect.poll(() => page.getByLabel('Sent along').textContent()).toContain('seen')
  await page.getByLabel('What the command should do').fill('by size')
  await page.keyboard.press('Enter')
  const got = await received('by size')
  // The command stands before its output, so the agent can tell what has printed it.
  expect(got).toContain('$ echo seen\nseen')
  expect(got).not.toContain('hidden-word')
})

test("the question why a script has failed is sent with the script's output", async () => {
  // The terminal's request from the last test may still have the focus, so it is left first.
  await page.keyboard.press('Escape')
  await page.getByLabel('Project spaces').getByRole('button', { name: 'shop' }).click()
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('treeitem', { name: 'check' }).click()
  await page.getByRole('button', { name: 'Run script' }).first().click()
  // The failure has to be on the screen before the question is chosen, as there is nothing to
  // explain until then.
  await page.getByText('AssertionError').last().waitFor()
  await page.getByRole('button', { name: /^Orvo AI/ }).click()
  await page.getByRole('button', { name: /^Explain the failure in/ }).click()
  // The output is added to the question only once it has been read.
  await page.getByRole('button', { name: 'Remove context' }).last().waitFor()
  await page.keyboard.press('Enter')
  const got = await received('Explain the failure')
  expect(got).toContain('AssertionError: 3 is not 4')
})
