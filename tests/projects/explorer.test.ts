/*
 * Tests the project explorer and the tabs of project spaces in the running app, mostly by
 * keyboard. Two projects with generated scripts are open before each test: a small one, and one
 * long enough that its last scripts need scrolling. Both tests open `large-57` through the search
 * and then look at the explorer or the tabs. They share `app`, which `row` reads when it is
 * called, so it has to be assigned first.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
beforeEach(async () => {
  const folder = makeTestFolder()
  // `small` gets the scripts `small-0` and `small-1`, `large` gets `large-0` to `large-59`. The
  // names are unique across both projects, so a search or row can't mean the wrong one.
  const projects = Object.entries({ small: 2, large: 60 }).map(([name, count]) => {
    const path = join(folder, 'home', name)
    mkdirSync(path)
    const scripts = Array.from({ length: count }, (_, n) => [`${name}-${n}`, 'true'])
    writeFileSync(join(path, 'package.json'), JSON.stringify({ scripts: Object.fromEntries(scripts) }))
    return path
  })
  app = await openApp({ folder, projects })
  await app.page.getByRole('tab', { name: 'Scripts' }).click()
  // Once this row is there, the scripts have been read and a test can begin.
  await row('small-0').waitFor()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

const row = (name: string) => app.page.getByRole('treeitem', { name, exact: true }).first()
async function findScript(): Promise<void> {
  await app.page.keyboard.press('Control+k')
  await app.page.getByRole('combobox', { name: 'Search' }).fill('large-57')
  // Enter accepts a result, so one must be listed before the key is pressed.
  await app.page.getByRole('option').first().waitFor()
  await app.page.keyboard.press('Enter')
  await row('large-57').waitFor()
}

test('projects are moved by keyboard, and an opened script is scrolled into view', async () => {
  const { page } = app
  const focusedRow = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  await page.keyboard.press('Control+Alt+2')
  await expect.poll(focusedRow).toBe('small')
  await page.keyboard.press('Alt+Shift+ArrowDown')
  // `small` was first and has moved down by one place, which puts `large` at the top.
  await expect
    .poll(() => page.getByRole('treeitem').first().textContent(), { message: 'the order' })
    .toContain('large')
  // The moved row keeps the focus.
  await expect.poll(focusedRow).toBe('small')

  await findScript()
  expect(await row('large-57').isVisible()).toBe(true)
})

test('each project space has its own tabs, and the rail switches, previews and accepts them', async () => {
  const { page } = app
  await findScript()
  const rail = page.getByRole('navigation', { name: 'Project spaces' })
  const tabs = page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab')
  // `evaluateAll` reads the tabs as they are at that moment without waiting, so the callers poll
  // it.
  const names = () => tabs.evaluateAll(all => all.map(tab => tab.getAttribute('aria-label')))
  const small = rail.getByRole('button', { name: /^small/ })
  await small.click()
  await expect.poll(names).not.toContain('large-57')

  await rail.getByRole('button', { name: /^large/ }).hover()
  await page.getByRole('group', { name: 'large space' }).getByRole('button', { name: 'large-57' }).click()
  await expect.poll(names).toEqual(['large-57'])
  // The previous check has shown that a single tab is left, and `dragTo` needs a locator that
  // matches exactly one element. Dropped on the other space, the tab leaves `large` and is found
  // in `small`.
  await tabs.dragTo(small)
  await expect.poll(names).not.toContain('large-57')
  await page.getByRole('button', { name: 'Back to small' }).click()
  await expect.poll(names).toContain('large-57')
})
