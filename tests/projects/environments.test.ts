import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { AppData } from '@shared/contract/workspace.ts'
import { openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
afterAll(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

test('a script runs in two checkouts at once, and a worktree with work in it goes only when confirmed', async () => {
  app = await openApp()
  const { page, folder } = app
  const shop = join(folder, 'home', 'shop')
  const fix = join(folder, 'home', 'fix')
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd: shop })
  mkdirSync(shop, { recursive: true })
  writeFileSync(join(shop, 'package.json'), JSON.stringify({ scripts: { serve: 'touch started; sleep 99' } }))
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  git('worktree', 'add', '-q', fix)
  await page.evaluate(async path => {
    const { projects } = (await window.sidecar!.invoke('add_project', { path })) as AppData
    await window.sidecar!.invoke('scan_project', { projectId: projects[0]!.id })
  }, shop)
  await page.reload()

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
  await row('Local').click()
  await stop.waitFor()

  await row('fix').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete environment…' }).click()
  await page.getByText('holds uncommitted changes').waitFor()
  expect(existsSync(fix)).toBe(true)
  await page.getByRole('button', { name: 'Delete Worktree' }).click()
  await expect.poll(() => existsSync(fix)).toBe(false)
  await row('Local').waitFor()
  await expect.poll(() => row('fix').count()).toBe(0)
})
