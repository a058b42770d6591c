import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

test('the explorer pushes commits and switches the branch', async () => {
  const folder = makeTestFolder()
  const [shop, origin] = ['shop', 'origin.git'].map(name => join(folder, 'home', name)) as [string, string]
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd, encoding: 'utf8' })
  mkdirSync(shop, { recursive: true })
  git(folder, 'init', '-q', '--bare', origin)
  git(shop, 'init', '-q', '-b', 'main')
  git(shop, 'commit', '-q', '--allow-empty', '-m', 'first')
  git(shop, 'remote', 'add', 'origin', origin)
  git(shop, 'push', '-q', '-u', 'origin', 'main')
  git(shop, 'branch', 'login')
  writeFileSync(join(shop, 'cart.ts'), '')
  git(shop, 'add', '.')
  git(shop, 'commit', '-q', '-m', 'second')
  app = await openApp({ folder, projects: [shop] })
  const { page } = app

  await page.getByRole('tab', { name: 'Git', exact: true }).click()
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true })
  await row('second').waitFor()
  await row('shop').hover()
  await page.getByRole('button', { name: 'Push', exact: true }).click()
  await expect.poll(() => git(origin, 'log', '-1', '--format=%s', 'main').trim()).toBe('second')

  await row('login').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Checkout' }).click()
  await expect.poll(() => git(shop, 'branch', '--show-current').trim()).toBe('login')
  // The panel now lists the commits of the other branch.
  await expect.poll(() => row('second').count()).toBe(0)
  await row('first').waitFor()

  // A pane that is opened from the explorer gets the focus, even if it was open before.
  const message = page.getByRole('textbox', { name: 'Commit message' })
  async function chooseInMenu(): Promise<void> {
    await row('shop').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Create commit' }).click()
  }
  async function press(): Promise<void> {
    await row('shop').hover()
    await page.getByRole('button', { name: 'Create commit' }).click()
  }
  for (const [open, typed] of [
    [chooseInMenu, 'Log'],
    [chooseInMenu, ' in'],
    [press, ' again'],
  ] as const) {
    await open()
    await expect.poll(() => message.evaluate(field => field === document.activeElement)).toBe(true)
    await page.keyboard.type(typed)
  }
  await expect.poll(() => message.inputValue()).toBe('Log in again')

  // The context menu still refers to the line after the pointer has left it.
  await page.setViewportSize({ width: 1440, height: 900 })
  const files = ['a.ts', 'b.ts'].map(name => join(shop, name))
  for (const file of files) writeFileSync(file, 'one\n')
  git(shop, 'add', '.')
  git(shop, 'commit', '-q', '-m', 'third')
  for (const file of files) writeFileSync(file, 'one\nmore\n')
  const changes = page.locator('[data-test="diff-continuous-viewer"]')
  await changes.getByText('more', { exact: true }).nth(1).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Stage change' }).click()
  await expect.poll(() => git(shop, 'diff', '--cached', '--name-only').trim()).toBe('b.ts')

  // A menu that is opened by key refers to the marked change, not to the one in the middle of the diff.
  await page.getByRole('button', { name: 'Unstage all changes' }).waitFor()
  await expect.poll(() => changes.getByText('more', { exact: true }).count()).toBe(2)
  const staged = () => git(shop, 'diff', '--cached', '--name-only').trim().split('\n')
  await changes.focus()
  await page.keyboard.press('Alt+Shift+N')
  const marked = changes.locator('[data-subject]')
  const path = (await marked.getAttribute('data-subject'))!
  const wasStaged = staged().includes(path)
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: wasStaged ? 'Unstage change' : 'Stage change' }).click()
  await expect.poll(() => staged().includes(path)).toBe(!wasStaged)
  // Orvo's command may still hold the index.
  await expect.poll(() => existsSync(join(shop, '.git', 'index.lock'))).toBe(false)
  git(shop, 'reset', '-q')

  // Another repository at the same place is asked about, in the explorer and the pane.
  const trust = page.getByRole('button', { name: 'Trust shop' })
  cpSync(join(shop, '.git'), join(folder, 'other'), { recursive: true })
  rmSync(join(shop, '.git'), { recursive: true })
  renameSync(join(folder, 'other'), join(shop, '.git'))
  writeFileSync(files[0]!, 'one\nmore\nstill\n')
  await expect.poll(() => trust.count()).toBe(2)
  await trust.last().click()
  await row('third').waitFor()
  await changes.getByText('more', { exact: true }).first().waitFor()
  expect(await trust.count()).toBe(0)
})
