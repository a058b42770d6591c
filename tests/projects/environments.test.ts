/*
 * Drives the whole app through its window to check how environments, scripts and threads work
 * together. One repository with an additional worktree is prepared before the app opens. The long
 * test then runs a script in both checkouts, deletes the worktree, and makes new ones while text
 * is typed into a prompt. Its parts build on each other: every later step relies on the selection,
 * focus and text that earlier ones left. Outcomes are checked on the disk or with git as well as
 * on the page.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

test('a script runs in two checkouts at once, and a worktree with changes is deleted only after a confirmation', async () => {
  const agent = join(import.meta.dirname, '..', 'support', 'scripted-agent.mjs')
  const folder = makeTestFolder()
  const shop = join(folder, 'home', 'shop')
  const fix = join(folder, 'home', 'fix')
  // The identity is given with each command, so commits don't depend on a git configuration.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd: shop })
  mkdirSync(shop, { recursive: true })
  // `touch started` leaves a mark in the checkout where the script runs, and the long sleep keeps
  // it running so that its stop button stays. In `fix` the same untracked file later serves as the
  // uncommitted change.
  writeFileSync(join(shop, 'package.json'), JSON.stringify({ scripts: { serve: 'touch started; sleep 99' } }))
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  git('worktree', 'add', '-q', fix)
  app = await openApp({
    folder,
    env: { ORVO_SCRIPTED_AGENT: agent },
    settings: { defaultAiProvider: 'scripted' },
    projects: [shop],
  })
  const { page } = app

  const row = (name: string) => page.getByRole('treeitem', { name, exact: true })
  const run = page.getByRole('button', { name: 'Run script' }).last()
  const stop = page.getByRole('button', { name: 'Stop script' })
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await row('serve').click()
  await run.click()
  await stop.waitFor()
  await page.getByRole('tab', { name: 'Environments' }).click()
  await row('fix').click()
  await run.click()
  await expect.poll(() => [shop, fix].map(place => existsSync(join(place, 'started')))).toEqual([true, true])
  // Back in the first checkout the script must still be running, so the second start hasn't
  // replaced it.
  await row('Local').click()
  await stop.waitFor()

  await row('fix').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete environment…' }).click()
  await page.getByText('holds uncommitted changes').waitFor()
  // Choosing the menu item only asks. The folder must still exist until the button in the question
  // is pressed.
  expect(existsSync(fix)).toBe(true)
  await page.getByRole('button', { name: 'Delete worktree' }).click()
  await expect.poll(() => existsSync(fix)).toBe(false)
  await row('Local').waitFor()
  await expect.poll(() => row('fix').count()).toBe(0)

  // Text typed after the name of a new worktree goes to the thread that is shown there.
  await page.getByRole('tab', { name: 'AI', exact: true }).click()
  await row('New session').click()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.click()
  // After this time the panes opened above no longer take the focus.
  await page.waitForTimeout(1500)
  await page.getByRole('tab', { name: 'Environments' }).click()
  const make = async (name: string) => {
    await page.getByRole('treeitem', { name: 'shop' }).first().hover()
    await page.getByRole('button', { name: 'New environment for shop' }).click()
    await page.getByPlaceholder('Worktree name (optional)').fill(name)
    await page.keyboard.press('Enter')
  }
  await make('boxes')
  const place = page.getByRole('button', { name: /^Environment: / })
  await expect.poll(() => place.getAttribute('aria-label')).toBe('Environment: boxes')
  // The prompt must have received the focus without a click, because the text is sent to whatever
  // is focused.
  await prompt.and(page.locator(':focus')).waitFor()
  await page.keyboard.type('look for boxes', { delay: 60 })
  await expect.poll(() => prompt.textContent()).toBe('look for boxes')
  // An unsent prompt moves to the next worktree.
  await make('lids')
  await prompt.click()
  await page.keyboard.press('End')
  // Nine characters at 60 ms each take about half a second, so typing can overlap with the change
  // to `lids`. No character may get lost, whichever side of the change it falls on.
  await page.keyboard.type(' and lids', { delay: 60 })
  await expect.poll(() => place.getAttribute('aria-label')).toBe('Environment: lids')
  expect(await place.innerText()).toContain('Worktree lids')
  await page
    .getByRole('button', { name: /^New thread/ })
    .getByLabel('Works in a worktree')
    .waitFor()
  expect(await prompt.textContent()).toBe('look for boxes and lids')
  // Typing on works as well for a worktree that is only created when the prompt is sent.
  const listWorktrees = () => String(git('worktree', 'list')).trim().split('\n')
  // Git lists one line per checkout, including the main one. The count must stay the same while
  // `New worktree` is merely selected and the text grows, and rise by one after the prompt is
  // sent.
  const before = listWorktrees().length
  await place.click()
  await page.getByRole('menuitemcheckbox', { name: 'New worktree' }).click()
  await page.keyboard.type(' too', { delay: 60 })
  expect(await prompt.textContent()).toBe('look for boxes and lids too')
  expect(listWorktrees()).toHaveLength(before)
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => listWorktrees().length).toBe(before + 1)
})
