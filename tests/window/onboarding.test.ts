/*
 * Walks through the first use of the app in one long test: the setup, a project dropped as a
 * folder, the theme, and the card that guides the user to run a script. It then quits and opens
 * the app again on the same folder to see that the card's step, the theme and the finished setup
 * were kept. `app` is shared with the cleanup, which has to quit whichever instance was opened
 * last before the folder can go.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

test('a new user drops a project into the setup and is guided to run a first script, and the progress is saved', async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'code', 'shop')
  mkdirSync(project, { recursive: true })
  execFileSync('git', ['init', '-q'], { cwd: project })
  // The sleep keeps the script alive while the test looks for its `Running` image. A command that
  // ended at once could be missed.
  writeFileSync(join(project, 'Makefile'), 'start:\n\t@echo open; sleep 60\n')
  const env = { ORVO_SCRIPTED_AGENT: join(import.meta.dirname, '..', 'support', 'scripted-agent.mjs') }
  app = await openApp({ folder, env })
  let { page } = app

  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Resume setup' }).click()
  const setup = page.getByRole('region', { name: 'Orvo setup' })
  await setup.getByText('Welcome to Orvo').waitFor()
  await page.keyboard.press('Enter')
  await setup.getByRole('button', { name: 'Add 1 project' }).waitFor()
  // Playwright's mouse can't bring files from outside the page, so the drag is sent through the
  // DevTools protocol, in the order of a real one: enter, over, drop.
  const session = await page.context().newCDPSession(page)
  const data = { items: [], files: [project], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 600, y: 300, data })
  await setup.getByRole('button', { name: 'Continue' }).click()
  await setup.getByText('Your AI agents').waitFor()
  await setup.getByRole('button', { name: 'Continue' }).click()
  await setup.getByRole('radio', { name: 'Dark' }).click()
  await setup.getByRole('button', { name: 'Finish' }).click()
  await setup.getByRole('button', { name: 'Open shop' }).click()

  const card = page.getByRole('status', { name: 'Getting started' })
  await card.getByText('Run a script').waitFor()
  await card.getByRole('button', { name: 'Show me' }).click()
  await page.getByRole('heading', { name: 'Click start to run it' }).waitFor()
  await page.getByRole('treeitem', { name: 'start' }).click()
  await page.getByRole('button', { name: 'Trust', exact: true }).click()
  await page.getByRole('treeitem', { name: 'start' }).getByRole('img', { name: 'Running' }).waitFor()
  await card.getByText('Split a pane').waitFor()

  await app.quit()
  // Reusing `folder` is what makes this a restart and not another first use.
  app = await openApp({ folder })
  page = app.page
  // The card moves for a notice, as the script was stopped with the window.
  await page.getByRole('button', { name: 'Run again' }).click()
  // The card is looked up anew because `card` is bound to the page of the instance that has quit.
  await page.getByRole('status', { name: 'Getting started' }).getByText('Split a pane').waitFor()
  expect(await page.locator('html').getAttribute('class')).toContain('dark')
  expect(await page.getByRole('button', { name: 'Resume setup' }).count()).toBe(0)
})
