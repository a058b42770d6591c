/*
 * Drives one window through a failing script, an agent's request, two changed lines of a diff and
 * a folder that can't be added, and waits for the text that reports each. The steps share one
 * window and one git repository, so a later step starts with the panes and the focus that an
 * earlier one left. Git itself confirms what was staged.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
// The app quits first, as it works in this folder until then.
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

test('results of scripts, agents and git commands are announced to screen readers', async () => {
  const folder = makeTestFolder()
  const shop = join(folder, 'home', 'shop')
  const git = (...args: string[]) => execFileSync('git', args, { cwd: shop, encoding: 'utf8' }).trim()
  const write = (...prices: string[]) => writeFileSync(join(shop, 'price.txt'), prices.join('\n'))
  mkdirSync(shop, { recursive: true })
  // Make exits with 2 when a recipe fails, whatever the recipe's own code is, so the 3 here is
  // announced as 2.
  writeFileSync(join(shop, 'Makefile'), 'check:\n\t@exit 3\n')
  const others = Array.from({ length: 30 }, (_, at) => `plum ${at}`)
  write('figs', 'dates', 'apples 1', ...others, 'pears 2')
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@example.org')
  git('add', '.')
  git('commit', '-qm', 'First prices')
  write('figs', 'dates', 'apples 3', ...others, 'pears 4')
  app = await openApp({
    folder,
    env: { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '20' },
    // F8 usually focuses the toasts. A command with this key takes precedence.
    settings: { defaultAiProvider: 'scripted', keyboardShortcuts: { gitDiffNextHunk: 'F8' } },
    projects: [shop],
  })
  const { page } = app
  const { keyboard } = page
  await page.setViewportSize({ width: 1400, height: 800 })
  // Text for screen readers is hidden from view, so being attached is enough. The whole text must
  // match.
  const hears = (text: string) =>
    page.locator('.sr-only[aria-live]').getByText(text, { exact: true }).waitFor({ state: 'attached' })

  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('treeitem', { name: 'check' }).click()
  await page.getByRole('button', { name: 'Run script' }).first().click()
  await hears('Makefile · make check: Failed, exit code 2')

  await keyboard.press('Control+Shift+A')
  await page.getByRole('textbox', { name: 'Prompt' }).waitFor()
  await keyboard.type('edit notes.md')
  await keyboard.press('Enter')
  await keyboard.type('and then')
  await hears('The agent waits for you: Edit a file, notes.md. Ctrl+Shift+Y leads there.')
  await keyboard.press('Control+Shift+Y')
  await page.getByRole('region', { name: 'Edit a file' }).and(page.locator(':focus')).waitFor()

  await keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill('Open commit pane')
  await page.getByRole('option', { name: 'Open commit pane' }).first().click()
  await page.getByText('pears 4').waitFor()
  await keyboard.press('F8')
  await hears('price.txt, unstaged, line 3. Removed: apples 1. Added: apples 3')
  await keyboard.press('F8')
  await hears('price.txt, unstaged, line 34. Removed: pears 2. Added: pears 4')
  // This applies to the change that the second F8 reached, so the index gets the pears and not the
  // apples.
  await keyboard.press('Alt+s')
  await hears('Staged a change in price.txt')
  expect(git('diff', '--cached')).toContain('+pears 4')
  expect(git('diff', '--cached')).not.toContain('+apples 3')

  await page.getByRole('button', { name: 'Add project' }).first().click()
  await page.getByRole('button', { name: 'Open folder' }).click()
  // The folder doesn't exist, so adding it fails.
  await page.getByLabel('Folder').fill(join(shop, 'none'))
  await keyboard.press('Enter')
  await page.getByRole('alert').getByText('Could not add folder').waitFor()
})
