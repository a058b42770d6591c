import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp | undefined
afterEach(async () => {
  await app?.quit()
  if (app) await removeFolder(app.folder)
  app = undefined
})

const composer = (page: Page) => page.getByLabel('Command', { exact: true }).first()
async function openTerminal(page: Page, project: string): Promise<void> {
  await page.evaluate(path => window.sidecar!.invoke('add_project', { path }), project)
  await page.reload()
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
}
async function run(page: Page, command: string): Promise<void> {
  await composer(page).fill(command)
  await composer(page).press('Enter')
}
/** The header of each command, and below it what it has printed. */
const shown = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('[data-block-header], [data-row]')].map(element =>
      element.hasAttribute('data-row')
        ? element.textContent
        : `# ${element.querySelector('.block-command')?.textContent ?? ''}`,
    ),
  )

test('nothing that a shell prints is lost between its commands, and all is there after a restart', async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project)
  writeFileSync(join(folder, 'home', '.bashrc'), `PS1='$ '\n`)
  const env = { SHELL: '/bin/bash' }
  app = await openApp({ folder, env })
  let { page } = app
  await openTerminal(page, project)

  await run(page, '(sleep 0.5; echo late) &')
  await expect
    .poll(() => shown(page))
    .toEqual(['# (sleep 0.5; echo late) &', expect.stringMatching(/^\[1\]/), '# ', 'late'])
  await run(page, 'clear')
  await run(page, 'echo )')
  await expect.poll(() => shown(page)).toContainEqual(expect.stringContaining('syntax error'))
  await run(page, 'echo "open')
  await expect.poll(() => composer(page).innerText()).toContain('echo "open\n')
  await run(page, 'seq 3')
  await expect.poll(async () => (await shown(page)).slice(-4)).toEqual(['# seq 3', '1', '2', '3'])
  await page.getByRole('button', { name: 'Fold command output' }).last().click()
  const before = await shown(page)
  expect(before.at(-1)).toBe('# seq 3')

  await page.waitForTimeout(1000)
  await app.quit()
  app = await openApp({ folder, env })
  ;({ page } = app)
  await expect.poll(() => shown(page)).toEqual(before)
})

test.each(['bash', 'zsh', 'fish'])(
  'what is typed until a command in %s ends begins the next one',
  async shell => {
    const folder = makeTestFolder()
    const project = join(folder, 'home', 'shop')
    mkdirSync(project)
    app = await openApp({ folder, env: { SHELL: `/usr/bin/${shell}` } })
    const { page } = app
    await openTerminal(page, project)
    await run(page, 'sleep 1')
    await page.keyboard.type('echo one two three', { delay: 80 })
    await expect.poll(() => composer(page).textContent()).toContain('echo one two three')
    await page.keyboard.press('Enter')
    await expect
      .poll(async () => (await shown(page)).slice(-2))
      .toEqual(['# echo one two three', 'one two three'])
  },
)

test('after a click beside the command line or into the output the next command is written and seen', async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project)
  app = await openApp({ folder, env: { SHELL: '/bin/bash' } })
  const { page } = app
  await openTerminal(page, project)
  await run(page, 'seq 200')
  const list = page.getByRole('log', { name: 'Commands' })
  const hidden = () => list.evaluate(area => area.scrollHeight - area.clientHeight - area.scrollTop)
  await expect.poll(() => shown(page)).toContain('200')

  const line = (await composer(page).boundingBox())!
  for (const [index, y] of [line.y - 4, line.y - 20, line.y + line.height + 12].entries()) {
    await page.mouse.click(line.x + line.width / 2, y)
    await page.keyboard.type(`${index}`)
  }
  await expect.poll(() => composer(page).textContent()).toContain('012')
  await page.keyboard.press('Control+u')

  await list.click()
  await page.keyboard.type('echo one\n')
  await expect.poll(() => shown(page)).toContain('one')
  await expect.poll(hidden).toBeLessThan(2)
  await page.keyboard.press('PageUp')
  await expect.poll(hidden).toBeGreaterThan(100)
  await page.keyboard.type('echo two\n')
  await expect.poll(() => shown(page)).toContain('two')
  await expect.poll(hidden).toBeLessThan(2)
})
