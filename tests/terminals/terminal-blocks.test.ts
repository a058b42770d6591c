import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

let app: OpenApp | undefined
afterEach(async () => {
  await app?.quit()
  if (app) await removeFolder(app.folder)
  app = undefined
})

async function openShell(folder: string, shell: string): Promise<Page> {
  const project = join(folder, 'home', 'shop')
  mkdirSync(project)
  app = await openApp({ folder, env: { SHELL: shell }, projects: [project] })
  const { page } = app
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  return page
}
const composer = (page: Page) => page.getByLabel('Command', { exact: true }).first()
async function run(page: Page, command: string): Promise<void> {
  await composer(page).fill(command)
  await composer(page).press('Enter')
}
/** The header of each command, followed by its output. */
const shown = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('[data-block-header], [data-row]')].map(element =>
      element.hasAttribute('data-row')
        ? element.textContent
        : `# ${element.querySelector('.block-command')?.textContent ?? ''}`,
    ),
  )

test('errors and cleared output have their place between commands, also after a restart', async () => {
  const folder = makeTestFolder()
  writeFileSync(join(folder, 'home', '.bashrc'), `PS1='$ '\n`)
  let page = await openShell(folder, '/bin/bash')

  // Bash would tell the end of a job that it knows, after whichever command runs then.
  await run(page, '(sleep 0.5; echo late) & disown')
  await expect
    .poll(() => shown(page))
    .toEqual(['# (sleep 0.5; echo late) & disown', expect.stringMatching(/^\[1\]/)])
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
  await app!.quit()
  app = await openApp({ folder, env: { SHELL: '/bin/bash' } })
  ;({ page } = app)
  await expect.poll(() => shown(page)).toEqual(before)
  const newShell = page.getByText('New shell', { exact: true })
  await newShell.waitFor()
  await run(page, 'seq 1')
  await expect.poll(() => newShell.count()).toBe(0)
})

test('Tab completes an alias that only the shell knows, and Enter runs it', async () => {
  const folder = makeTestFolder()
  writeFileSync(join(folder, 'home', '.bashrc'), `alias shop-start='echo started'\n`)
  const page = await openShell(folder, '/bin/bash')
  await composer(page).click()
  await page.keyboard.type('shop-s', { delay: 80 })
  await page.keyboard.press('Tab', { delay: 80 })
  await page.keyboard.press('Enter')
  await expect.poll(() => shown(page)).toEqual(['# shop-start', 'started'])
})

test('pasted commands with comments run, and a typed question goes to an agent', async () => {
  const page = await openShell(makeTestFolder(), '/usr/bin/zsh')
  await composer(page).click()
  for (const snippet of ['# 1. install\necho installed # by hand', '# 2. done']) {
    await page.evaluate(text => navigator.clipboard.writeText(text), snippet)
    await page.keyboard.press('Control+v')
    await page.keyboard.press('Enter')
    await expect.poll(() => composer(page).innerText()).not.toContain('#')
  }
  await expect.poll(() => shown(page)).toEqual(['# # 1. install ↵ echo installed # by hand', 'installed'])
  await page.keyboard.type('#')
  await page.keyboard.press('Enter')
  await page.getByLabel('What the command should do').waitFor()
})

test('a search that a full-screen program has covered takes no keys after the program has ended', async () => {
  const page = await openShell(makeTestFolder(), '/bin/bash')
  await run(page, 'seq 300 > numbers')
  await page.keyboard.press('Control+f')
  await page.getByPlaceholder('Search terminal...').waitFor()
  await run(page, 'less numbers')
  const program = page.locator('[data-fills-screen]')
  await program.waitFor()
  await typeByHand(page, 'q')
  await program.waitFor({ state: 'detached' })
  await typeByHand(page, ...'seq 2')
  await expect.poll(() => composer(page).innerText()).toBe('seq 2')
})

test.each(['bash', 'zsh', 'fish'])(
  'text typed while a command runs in %s becomes the next command',
  async shell => {
    const page = await openShell(makeTestFolder(), `/usr/bin/${shell}`)
    await run(page, 'sleep 1')
    await page.keyboard.type('echo one two three', { delay: 80 })
    await expect.poll(() => composer(page).textContent()).toContain('echo one two three')
    await page.keyboard.press('Enter')
    await expect
      .poll(async () => (await shown(page)).slice(-2))
      .toEqual(['# echo one two three', 'one two three'])
  },
)

test.each([
  ['bash', '.bashrc', `PROMPT_COMMAND='sleep 1.5'\n`],
  ['zsh', '.zshrc', 'precmd() { sleep 1.5 }\n'],
])(
  'a line typed while %s ends a command and prepares its prompt runs completely',
  async (shell, file, text) => {
    const folder = makeTestFolder()
    writeFileSync(join(folder, 'home', file), text)
    const page = await openShell(folder, `/usr/bin/${shell}`)
    await run(page, 'sleep 1')
    await page.keyboard.type('echo one two three\r', { delay: 100 })
    await expect
      .poll(async () => (await shown(page)).slice(-2))
      .toEqual(['# echo one two three', 'one two three'])
  },
)

test('after scrolling up, only the command in view is folded, and the next command comes into view', async () => {
  const page = await openShell(makeTestFolder(), '/bin/bash')
  for (const command of ['seq 201', 'seq 202', 'seq 203']) {
    await run(page, command)
    await expect.poll(() => shown(page)).toContain(`# ${command}`)
  }
  const list = page.getByRole('log', { name: 'Commands' })
  await list.hover()
  await page.mouse.wheel(0, -20_000)
  await expect.poll(() => list.evaluate(({ scrollTop }) => scrollTop)).toBe(0)
  await page.mouse.wheel(0, 1000)
  await page.getByText(/^line \d+ of 201$/).waitFor()
  await page.getByRole('button', { name: 'Fold command output' }).last().click()
  await expect.poll(async () => (await shown(page)).slice(0, 3)).toEqual(['# seq 201', '# seq 202', '1'])

  await run(page, 'echo short')
  await expect.poll(() => shown(page)).toContain('short')

  // Of a log this long, the first lines are lost, which its header tells.
  await run(page, 'seq 100100')
  await expect.poll(() => shown(page)).toContain('100100')
  await page.getByText(/^line \d+ of the last \d+$/).waitFor()
})

test('the whole selection is copied, also rows that are no longer rendered', async () => {
  const page = await openShell(makeTestFolder(), '/bin/bash')
  for (const command of ['seq 40000', 'seq 40001']) {
    await run(page, command)
    await expect.poll(() => shown(page)).toContain(command.slice(4))
  }
  await page.getByRole('log', { name: 'Commands' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Select all' }).click()
  const copied = () => page.evaluate(async () => (await navigator.clipboard.readText()).split('\n'))
  for (const keys of ['Control+Shift+C', 'Control+c']) {
    await page.evaluate(() => navigator.clipboard.writeText(''))
    await page.keyboard.press(keys)
    await expect.poll(async () => (await copied()).length).toBe(80_003)
    expect((await copied()).slice(39_999, 40_003)).toEqual(['39999', '40000', '$ seq 40001', '1'])
  }

  const list = (await page.getByRole('log', { name: 'Commands' }).boundingBox())!
  const middle = [list.x + list.width / 2, list.y + list.height / 2] as const
  await page.mouse.click(...middle)
  await expect.poll(() => page.evaluate(() => getSelection()!.toString())).toBe('')
  await page.locator('[data-row]').getByText('39990', { exact: true }).click()
  await page.mouse.move(...middle)
  await page.mouse.wheel(0, -20_000)
  const rowThere = () =>
    page.evaluate(
      ([x, y]) => Number(document.elementFromPoint(x, y)?.closest('[data-row]')?.textContent),
      middle,
    )
  await expect.poll(rowThere).toBeLessThan(39_000)
  await page.keyboard.down('Shift')
  await page.mouse.click(...middle)
  await page.keyboard.up('Shift')
  await page.keyboard.press('Control+c')
  await expect.poll(async () => (await copied()).length).toBeCloseTo(39_990 - (await rowThere()), -1)

  // A triple click selects a line with all its rows.
  const line = `${'0'.repeat(299)}1`
  await run(page, 'printf %0300d 1')
  await page.locator('[data-row]').filter({ hasText: /^0+1$/ }).click({ clickCount: 3 })
  await page.keyboard.press('Control+c')
  await expect.poll(async () => (await copied())[0]).toBe(line)
})

test('copying a line out of quickly running output does not stop the program', async () => {
  const page = await openShell(makeTestFolder(), '/bin/bash')
  await run(page, 'for i in $(seq 2000); do echo "line $i"; sleep 0.03; done')
  const lines = page.getByRole('log', { name: 'Commands' })
  await expect.poll(() => shown(page)).toContain('line 60')
  const { height, x, y } = (await lines.boundingBox())!
  const copyLine = async (wait: number) => {
    await page.evaluate(() => navigator.clipboard.writeText(''))
    await page.mouse.move(x + 18, y + height / 2)
    await page.mouse.down()
    await page.mouse.move(x + 250, y + height / 2, { steps: 10 })
    await page.waitForTimeout(300)
    await page.mouse.up()
    await page.waitForTimeout(wait)
    await page.keyboard.press('Control+c')
    await page.waitForTimeout(800)
    return page.evaluate(() => navigator.clipboard.readText())
  }
  // Copies at once, and later when the line has moved from the terminal into the list above it. Sometimes the pointer is on the
  // edge between the two, where there is no line.
  for (const wait of [0, 3000]) await expect.poll(() => copyLine(wait)).toMatch(/^l?ine \d+$/)
  const running = () => page.locator('.block-tint-running').count()
  expect(await running()).toBeGreaterThan(0)
  // The first press may copy a selection again.
  const stopped = async () => {
    await page.keyboard.press('Control+c')
    await page.waitForTimeout(500)
    return (await running()) === 0
  }
  await expect.poll(stopped).toBe(true)
  await expect.poll(() => shown(page)).toContain('^C')
})

test('after a click beside the command line or into the output, the next command can be typed and comes into view', async () => {
  const page = await openShell(makeTestFolder(), '/bin/bash')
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
  await expect.poll(() => composer(page).textContent()).not.toContain('012')
  // Ctrl+K opens the window's search everywhere.
  await page.keyboard.press('Control+k')
  const search = page.getByRole('combobox', { name: 'Search' })
  const first = page.getByRole('option').first()
  await search.fill('stop all')
  await expect.poll(() => first.getAttribute('aria-selected')).toBe('true')
  await search.press('Escape')
  await search.waitFor({ state: 'hidden' })

  await list.click()
  await page.keyboard.type('echo one\n')
  await expect.poll(() => shown(page)).toContain('one')
  await expect.poll(hidden).toBeLessThan(2)
  await page.keyboard.press('PageUp')
  await expect.poll(hidden).toBeGreaterThan(100)
  await page.keyboard.type('echo two\n')
  await expect.poll(() => shown(page)).toContain('two')
  await expect.poll(hidden).toBeLessThan(2)

  await page.keyboard.type('clear\n')
  await expect.poll(() => shown(page)).toEqual([])
  await run(page, 'cat')
  await page.getByText('Keys go to the running process').waitFor()
  // This click hits the empty area below the program's output.
  await list.click()
  await page.keyboard.type('heard\n')
  await page.getByRole('button', { name: 'Fold command output' }).click()
  await page.keyboard.type('still\n')
  await list.click()
  await page.keyboard.press('Control+c')
  await page.getByRole('button', { name: 'Expand command output' }).click()
  await expect.poll(() => shown(page)).toEqual(['# cat', 'heard', 'heard', 'still', 'still', '^C'])
})

test('a program that fills its rows is completely visible below its command', async () => {
  const page = await openShell(makeTestFolder(), '/bin/bash')
  const list = page.getByRole('log', { name: 'Commands' })
  const heightOf = (selector: string) =>
    list
      .locator(selector)
      .last()
      .evaluate(({ clientHeight }) => clientHeight)
  /** The height of a program that fills its rows, as a part of the room for it. */
  async function measure(): Promise<number> {
    const before = (await shown(page)).length
    await run(page, 'stty size')
    const answer = async () => (await shown(page)).slice(before).at(-1)
    await expect.poll(answer).toMatch(/^\d+ \d+$/)
    const [rows] = (await answer())!.split(' ')
    const height = Number(rows) * (await heightOf('[data-row]')) + (await heightOf('[data-block-header]'))
    return height / (await list.evaluate(({ clientHeight }) => clientHeight))
  }
  // A new shell is told how many rows it has only after it has started.
  await expect.poll(measure).toBeLessThan(1)
  expect(await measure()).toBeGreaterThan(0.8)
})

test('a command can be continued after a menu and after a change of folder', async () => {
  const page = await openShell(makeTestFolder(), '/bin/bash')
  const line = composer(page).and(page.locator(':focus'))
  await run(page, 'cd /')
  await expect.poll(() => shown(page)).toContain('# cd /')
  await composer(page).pressSequentially('git comm', { delay: 50 })

  await page.getByRole('button', { name: 'Pane actions' }).click()
  await page.getByRole('menuitem', { name: 'Search...' }).waitFor()
  await page.keyboard.press('Escape')
  await line.waitFor()
  await page.keyboard.type('it')

  await page.getByRole('button', { name: 'Working directory' }).click()
  await page.getByRole('menuitem', { name: 'shop' }).click()
  await expect.poll(async () => (await shown(page)).at(-1)).toContain('shop')
  await line.waitFor()
  await page.keyboard.type(' -m', { delay: 50 })
  await expect.poll(() => composer(page).textContent()).toBe('git commit -m')

  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Shift+Tab')
  await page.getByRole('button', { name: 'Copy output' }).last().and(page.locator(':focus')).waitFor()
})
