import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

const NO_REPOSITORY = "This project's folder is no Git repository yet."

test('git keys and the palette act in the project in front, or say why not', async () => {
  const folder = makeTestFolder()
  const pathOf = (name: string) => join(folder, 'home', name)
  const git = (name: string, ...args: string[]) =>
    execFileSync('git', ['-C', pathOf(name), ...args], { encoding: 'utf8' })
  const [trusted, untrusted, withoutGit] = [
    ['shop', 'blog'],
    ['clone', 'fork'],
    ['notes', 'recipes'],
  ]
  const repositories = [...trusted!, ...untrusted!]
  for (const name of [...repositories, ...withoutGit!]) {
    mkdirSync(pathOf(name), { recursive: true })
    writeFileSync(join(pathOf(name), 'half-done.txt'), 'half\n')
  }
  for (const name of repositories) {
    git(name, 'init', '--quiet', '--initial-branch=main')
    git(name, 'config', 'user.name', 'Kim')
    git(name, 'config', 'user.email', 'kim@shop.test')
    git(name, 'commit', '--quiet', '--allow-empty', '--message=First')
    git(name, 'branch', 'price')
  }
  const { page, quit } = await openApp({ folder, projects: trusted!.map(pathOf) })
  onTestFinished(async () => {
    await quit()
    await removeFolder(folder)
  })
  // Repositories that are added by the test's client would be trusted.
  for (const name of [...untrusted!, ...withoutGit!])
    await page.evaluate(path => window.sidecar!.invoke('add_project', { path }), pathOf(name))
  await page.reload()
  const write = (text: string, end: string) => typeByHand(page, ...text, end)
  const openProject = async (name: string) => {
    await typeByHand(page, 'Control+k', ...name)
    await page.getByRole('option', { name }).first().waitFor()
    await typeByHand(page, 'Enter')
    await page.locator('header, nav, aside').getByText(name, { exact: true }).first().waitFor()
  }
  const readAll = () =>
    Object.fromEntries(
      repositories.map(name => [name, git(name, 'log', '-1', '--format=%s %D').trim().split(',')[0]]),
    )
  const untouched = readAll()

  for (const [name, why] of [
    ['notes', NO_REPOSITORY],
    ['recipes', NO_REPOSITORY],
    ['clone', 'Do you trust the repository of clone?'],
    ['fork', 'Do you trust the repository of fork?'],
  ] as const) {
    await openProject(name)
    for (const [key, text, end] of [
      ['Control+Shift+G', 'Price', 'Control+Enter'],
      ['Control+Alt+B', 'price', 'Enter'],
      ['Control+k', 'push', 'Enter'],
    ] as const) {
      await typeByHand(page, key)
      await write(text, end)
      await page.getByText(why).filter({ visible: true }).first().waitFor()
    }
    expect(readAll()).toEqual(untouched)
  }

  await openProject('shop')
  await typeByHand(page, 'Control+Shift+G')
  await write('Price', 'Control+Enter')
  await expect.poll(readAll, { timeout: 30_000 }).toEqual({ ...untouched, shop: 'Price HEAD -> main' })
  await typeByHand(page, 'Control+Alt+B')
  await write('price', 'Enter')
  await expect.poll(readAll, { timeout: 30_000 }).toEqual({ ...untouched, shop: 'First HEAD -> price' })
})
