/*
 * Exercises the workspace of the window: splitting, stacking, dragging, closing and restoring
 * panes and tabs, and where the keyboard goes meanwhile. Before each test, a new app is opened on
 * a project whose Makefile offers a slow script, `count`, and a quick one, `hello`. The helpers
 * find panes by their accessible name and read `page` when called, so they work for whichever app
 * is current. Since the window reacts with a delay, the tests poll for a result before the next
 * step relies on it, and many keys are typed to prove which pane receives them.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

let app: OpenApp
let page: Page
/**
 * Collects uncaught exceptions of the page, which wouldn't fail a test by themselves. The array
 * outlives a single test, so it is emptied before each one.
 */
const errors: string[] = []

beforeEach(async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(
    join(path, 'Makefile'),
    'count:\n\t@for n in 1 2 3 4 5 6 7 8 9; do sleep 1; done\nhello:\n\t@echo hi\n',
  )
  app = await openApp({ folder, settings: { terminalBlocksEnabled: false }, projects: [path] })
  page = app.page
  errors.length = 0
  page.on('pageerror', error => errors.push(error.message))
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await script('count').waitFor()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

const script = (name: string) => page.getByRole('treeitem', { name })
/**
 * The match is exact because Playwright otherwise accepts a part of a name, in any case of
 * letters.
 */
const pane = (name: string) => page.getByRole('region', { name, exact: true })
const tabs = () => page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab')
const stack = () => page.getByRole('tablist', { name: 'Stacked panes' })
const names = (list: Locator) => list.evaluateAll(all => all.map(tab => tab.textContent?.trim()))
/**
 * The box is null for a pane that isn't visible, and reading its width then throws.
 */
const widthOf = async (name: string) => (await pane(name).boundingBox())!.width
async function choose(name: string, item: string): Promise<void> {
  await pane(name)
    .locator('header')
    .click({ button: 'right', position: { x: 60, y: 18 } })
  await page.getByRole('menuitem', { name: item }).click()
}
/**
 * The terminal draws spaces as non-breaking ones, so they are replaced to let the tests compare
 * with ordinary text.
 */
async function read(name: string): Promise<string> {
  return (await pane(name).locator('.xterm-rows').innerText()).replaceAll('\u00a0', ' ')
}
/**
 * Tells whether the focus is on the pane `shop` or anything inside it. It knows no other pane, so
 * it stops working once that pane is renamed or closed.
 */
const hasKeyboard = () => pane('shop').evaluate(element => element.contains(document.activeElement))
/**
 * Returns once the terminal has the focus. Keys typed earlier could go to another part of the
 * window.
 */
async function openTerminal(): Promise<void> {
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  await pane('shop').locator('.xterm-rows').waitFor()
  await expect.poll(hasKeyboard).toBe(true)
}

test('a terminal keeps its element when it is split, shown in full screen and moved between tabs, and gets the focus back', async () => {
  await openTerminal()
  // The variable lives in this one shell. Later sums such as 41 + 1 = 42 come out right only if
  // the same shell is still running behind the pane.
  await page.keyboard.type('VALUE=41\n')
  // Marks the element itself. If the terminal were drawn into a new element later, the mark would
  // be gone at the final check.
  await pane('shop')
    .locator('.xterm')
    .evaluate(element => (element.dataset.same = 'yes'))
  const full = await widthOf('shop')

  await choose('shop', 'Split horizontally')
  await pane('Empty pane').waitFor()
  // A precision of -1 allows a difference of less than 5 pixels. For a full width of 1000,
  // anything between 495 and 505 passes, which leaves room for the separator.
  await expect.poll(() => widthOf('shop')).toBeCloseTo(full / 2, -1)
  await expect.poll(hasKeyboard).toBe(false)
  // Waits almost as long as a person would. Right after the split, the new pane still takes the first keys for itself.
  await page.waitForTimeout(200)
  await page.getByRole('separator', { name: 'Resize panes' }).focus()
  await page.keyboard.press('ArrowRight')
  // One press of the arrow key moves the separator by five percent of the width, from 50 to 55.
  await expect.poll(() => widthOf('shop')).toBeCloseTo(full * 0.55, -1)

  await choose('shop', 'Enter fullscreen')
  await expect.poll(() => pane('shop').boundingBox()).toMatchObject({ x: 0, y: 0 })
  await expect.poll(hasKeyboard).toBe(true)
  await page.keyboard.type('echo full $((VALUE+1))\n')
  // The typed line shows `$((VALUE+1))`, so `full 42` at the start of a line can come only from
  // the shell's answer.
  await expect.poll(() => read('shop')).toContain('\nfull 42')
  await pane('shop').getByRole('button', { name: 'Exit fullscreen' }).click()
  await pane('Empty pane').waitFor()

  await page.getByRole('button', { name: 'New workspace' }).click()
  await pane('shop').waitFor({ state: 'hidden' })
  await tabs().first().click()
  await expect.poll(hasKeyboard).toBe(true)
  await page.keyboard.type('echo back $((VALUE+2))\n')
  await expect.poll(() => read('shop')).toContain('\nback 43')

  await script('hello').click()
  await pane('hello').getByRole('button', { name: 'Run script' }).last().click()
  // Two steps back lead from the script to the tab with the terminal, which must take the focus
  // without a click.
  await page.keyboard.press('Control+Alt+PageUp')
  await page.keyboard.press('Control+Alt+PageUp')
  await expect.poll(hasKeyboard).toBe(true)
  await page.keyboard.type('echo keys $((VALUE+3))\n')
  await expect.poll(() => read('shop')).toContain('\nkeys 44')
  expect(await pane('shop').locator('.xterm').getAttribute('data-same')).toBe('yes')
  expect(errors).toEqual([])
})

test('a tab can be renamed while its terminal starts', async () => {
  await openTerminal()
  await page.getByRole('button', { name: 'New workspace' }).click()
  await pane('shop').waitFor({ state: 'hidden' })
  await page.reload()
  const devtools = await page.context().newCDPSession(page)
  // Slows the page down six times, which stretches the start of the terminal over the typing of
  // the new name. A terminal that takes the focus when it is ready would then catch some of the
  // letters.
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  await tabs().first().dblclick()
  await page.keyboard.type('Day work\n', { delay: 100 })
  await expect.poll(() => names(tabs())).toContain('Day work')
  await expect.poll(hasKeyboard).toBe(true)
  // The focus belongs to the terminal by now, but none of the letters meant for the name may have
  // ended up in it.
  expect(await read('shop')).not.toContain('Day')
})

test('the description that tells tabs of the same long name apart fits into each of them', async () => {
  for (const name of ['count', 'hello']) {
    await script(name).click()
    await tabs().filter({ hasText: name }).dblclick()
    await page.getByLabel('Rename tab').fill('Prices, taxes and discounts of the shop')
    await page.keyboard.press('Enter')
  }
  // Both tabs have the same long name, which ends in `shop`. The pattern waits until `count` and
  // `hello` have been added behind it, in the order of the tabs.
  await expect.poll(async () => (await names(tabs())).join()).toMatch(/shop.*count.*shop.*hello/)
  // The content of a tab is wider than its box when this difference is above zero, so 0 for both
  // means that nothing is cut off.
  const overflows = () => tabs().evaluateAll(all => all.map(tab => tab.scrollWidth - tab.clientWidth))
  expect(await overflows()).toEqual([0, 0])
})

test('an empty pane is filled by a shortcut and a search, and a full one can be replaced', async () => {
  const search = page.getByRole('combobox', { name: 'Search' })
  await page.getByRole('button', { name: 'New workspace' }).click()
  // Simulates a person who mistakes the empty pane for a terminal.
  await page.keyboard.type('npm test\n', { delay: 120 })
  // The whole text has to arrive in the search, including the first letter, which was typed while
  // the empty pane was showing.
  await expect.poll(() => search.inputValue()).toBe('npm test')
  await search.press('Escape')
  await search.waitFor({ state: 'hidden' })
  // Further keys go to the pane that the letter has opened.
  await page.keyboard.type('techo $((40 + 2))\n')
  // The leading `t` opens the terminal and the rest is left for the shell. The result 42 doesn't
  // occur in the typed line, so the echo of the keys can't satisfy this check.
  await expect.poll(() => read('shop')).toContain('42')
  await choose('shop', 'Split horizontally')
  await pane('Empty pane').click({ position: { x: 40, y: 100 } })
  await page.keyboard.press('Enter')
  await search.press('Escape')
  await search.waitFor({ state: 'hidden' })
  // Unlike `t`, this letter opens a search, and one that is limited: `terminal` finds nothing in
  // it, while `hello` does.
  await page.keyboard.press('s')
  await search.fill('terminal')
  await page.getByText('No matches').waitFor()
  await search.fill('hello')
  await page.keyboard.press('Enter')
  // Choosing the script has to leave the focus on its start button, since the next Enter is meant
  // to press it.
  await expect
    .poll(() => pane('hello').evaluate(({ ownerDocument: { activeElement } }) => activeElement?.ariaLabel))
    .toBe('Run script')
  // Without this pause, the key would count as a double press.
  await page.waitForTimeout(500)
  await page.keyboard.press('Enter')
  await expect.poll(() => read('hello')).toContain('hi')

  await choose('shop', 'Replace pane with...')
  await search.fill('custom script')
  await page.keyboard.press('Enter')
  await page.getByLabel('Name').fill('greet')
  // Prints the name of the working directory, so the answer `from shop` shows that a custom script
  // runs in the project's folder.
  await page.getByRole('textbox', { name: 'Command' }).fill('echo "from $(basename "$PWD")"')
  await page.getByRole('button', { name: 'Create' }).click()
  await pane('greet').getByRole('button', { name: 'Run script' }).last().click()
  await expect.poll(() => read('greet')).toContain('from shop')
  // Replacing must not add a pane. There were two before, and `greet` has taken the place of
  // `shop`.
  expect(await page.locator('[data-pane-id]:visible').count()).toBe(2)
  expect(await pane('shop').count()).toBe(0)
  await pane('greet').getByRole('button', { name: 'Run script' }).last().waitFor()
  await page.keyboard.press('Control+w')
  await pane('greet').waitFor({ state: 'detached' })
  expect(errors).toEqual([])
})

test('shortcuts act on the focused pane, also when it was reached with Tab, and stay in a full-screen pane', async () => {
  await openTerminal()
  await choose('shop', 'Split horizontally')
  await script('hello').dragTo(pane('Empty pane'))
  const button = (name: string) => pane('hello').getByRole('button', { name })
  await button('Run script').last().waitFor()
  await page.keyboard.press('Control+Alt+f')
  await button('Exit fullscreen').focus()
  // The focus has to go round within the full-screen pane. As soon as one Tab led out of it, no
  // focused element would be found inside and the count would be 0.
  for (let n = 0; n < 8; n++) {
    await page.keyboard.press('Tab')
    expect(await pane('hello').locator(':focus').count()).toBe(1)
  }
  await page.keyboard.press('Escape')
  await pane('shop').waitFor()

  // Going back from the first button of `hello` enters the pane before it. This makes `shop` the
  // focused pane without a click, and the shortcut to close must then hit it and spare `hello`.
  await pane('hello').getByRole('button').first().focus()
  await page.keyboard.press('Shift+Tab')
  await expect.poll(hasKeyboard).toBe(true)
  await page.keyboard.press('Control+Shift+w')
  await pane('shop').waitFor({ state: 'detached' })
  expect(await pane('hello').count()).toBe(1)
  expect(errors).toEqual([])
})

test('a stack accepts scripts, keeps their order, and its panes can be moved out', async () => {
  await openTerminal()
  await choose('shop', 'New stacked tab...')
  await script('count').dragTo(pane('Empty pane'))
  await script('hello').dragTo(stack())
  await expect.poll(() => names(stack().getByRole('tab'))).toEqual(['shop', 'count', 'hello'])

  const tab = (name: string) => stack().getByRole('tab', { name })
  // A drop close to the left edge of a tab inserts the dragged one before it, so `hello` moves
  // from the end to the front.
  await tab('hello').dragTo(tab('shop'), { targetPosition: { x: 20, y: 18 } })
  await expect.poll(() => names(stack().getByRole('tab'))).toEqual(['hello', 'shop', 'count'])
  await tab('hello').click({ button: 'right' })
  // With `hello` in front, this closes the two others. A single pane needs no stack, so the list
  // of tabs disappears too, and one Undo has to bring back all three.
  await page.getByRole('menuitem', { name: 'Close tabs to the right' }).click()
  await stack().waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => stack().getByRole('tab').count()).toBe(3)

  // The pane is dragged to one side of its own stack.
  await tab('shop').click()
  // Measured before the drop, because the pane is expected to have half of this width afterwards.
  const { width, height } = (await pane('shop').boundingBox())!
  await tab('shop').dragTo(pane('shop'), { targetPosition: { x: width - 20, y: height / 2 } })
  await expect.poll(() => names(stack().getByRole('tab'))).toEqual(['hello', 'count'])
  await expect.poll(() => widthOf('shop')).toBeCloseTo(width / 2, -1)
  // A point near the left edge, halfway down, asks for a place beside the target instead of one in
  // its stack.
  const content = { targetPosition: { x: 20, y: height / 2 } }
  await pane('shop').locator('header').dragTo(pane('hello'), content)
  // No click comes between the drop and the typing, so a moved terminal must have the focus by
  // itself.
  await page.keyboard.type('echo moved\n')
  await expect.poll(() => read('shop')).toContain('\nmoved')

  await tab('count').dragTo(page.getByRole('button', { name: 'New workspace' }))
  // `shop` and `hello` are left together in the first tab, which is therefore named after their
  // number, while `count` has a tab of its own.
  await expect.poll(() => names(tabs())).toEqual(['2 panes', 'count'])
  expect(errors).toEqual([])
})

test("a script that isn't running doesn't receive shortcuts of the window", async () => {
  await script('count').click()
  const { width, height } = (await pane('count').boundingBox())!
  await script('hello').dragTo(pane('count'), { targetPosition: { x: width - 20, y: height / 2 } })
  const focused = () => pane('hello').evaluate(element => element.contains(document.activeElement))
  await expect.poll(focused).toBe(true)
  // The window has to take this as its undo, which removes the script that was just dropped. If
  // the idle terminal swallowed the key, `hello` would stay.
  await page.keyboard.press('Control+z')
  await pane('hello').waitFor({ state: 'detached' })
  // Puts the focus right into the terminal's input, the place where a shortcut is most likely to
  // be taken for text.
  await pane('count').getByLabel('Terminal input').focus()
  await page.keyboard.press('Control+n')
  await page.getByText('New thread').first().waitFor()
  expect(errors).toEqual([])
})

test('tabs are sorted, renamed, closed and restored, in the title bar and as a column', async () => {
  await script('count').click()
  await script('hello').click()
  await expect.poll(() => names(tabs())).toContain('hello')
  const before = await names(tabs())
  // A hand that trembles moves the pointer during a press.
  const { height, width, x, y } = (await tabs().first().boundingBox())!
  // The pointer moves 9 pixels across and 8 down while the button is held. That must still count
  // as a click that selects the tab, not as the start of a drag.
  await page.mouse.move(x + width / 2, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + width / 2 + 9, y + height / 2 + 8, { steps: 3 })
  await page.mouse.up()
  await expect.poll(() => tabs().first().getAttribute('aria-selected')).toBe('true')
  await tabs()
    .last()
    .dragTo(tabs().first(), { targetPosition: { x: 3, y: 10 } })
  // The last tab comes first and the others keep their order: a, b, c becomes c, a, b.
  await expect.poll(() => names(tabs())).toEqual([before.at(-1), ...before.slice(0, -1)])

  await page.evaluate(async () => {
    const { settings } = (await window.sidecar!.invoke('get_app_state')) as { settings: object }
    // The current settings are spread first so that saving changes the position of the tabs and
    // nothing else.
    await window.sidecar!.invoke('save_settings', { settings: { ...settings, tabStripPosition: 'left' } })
  })
  await page.getByRole('button', { name: 'Collapse tabs' }).waitFor()
  await page.getByRole('tab', { name: 'hello' }).dblclick()
  await page.getByLabel('Rename tab').fill('Greeting')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Greeting' }).click({ button: 'middle' })
  await page.getByRole('tab', { name: 'Greeting' }).waitFor({ state: 'detached' })
  // A closed tab that was renamed is offered here under its new name. Its pane is still called
  // `hello`, as the name belongs to the tab.
  await page.getByRole('button', { name: 'Saved dashboards' }).click()
  await page.getByRole('menuitem', { name: 'Greeting' }).click()
  await pane('hello').waitFor()
  expect(errors).toEqual([])
})

test('a tab becomes a dashboard, which keeps its changes when closed at once, and is opened, deleted and restored', async () => {
  await openTerminal()
  await pane('shop').getByText('shop', { exact: true }).dblclick()
  // From here on, the pane has to be looked up as `server`. The helpers that are fixed to `shop`
  // no longer find it.
  await page.getByLabel('Rename pane').fill('server')
  await page.keyboard.press('Enter')
  await pane('server').waitFor()
  await page.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Save as dashboard' }).click()
  await page.getByLabel('Dashboard name').fill('Ops')
  await page.keyboard.press('Enter')
  const row = page.getByRole('treeitem', { name: 'Ops' })
  await row.waitFor()

  await choose('server', 'Split horizontally')
  await pane('Empty pane').waitFor()
  // Closes the tab as soon as the split is visible, without waiting for it to be saved. The empty
  // pane must nevertheless be there when the dashboard is opened again.
  await tabs().first().click({ button: 'middle' })
  await pane('server').waitFor({ state: 'detached' })
  await row.click()
  await pane('server').waitFor()
  await pane('Empty pane').waitFor()

  await page.getByRole('tab', { name: 'Ops' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete dashboard' }).click()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await row.waitFor({ state: 'detached' })
  // Picks the notice by its text, so that the Undo of another notice can't be pressed by mistake.
  const message = page.getByRole('listitem').filter({ hasText: 'Dashboard deleted' })
  await message.getByRole('button', { name: 'Undo' }).click()
  await row.waitFor()
  await pane('server').waitFor()
  expect(errors).toEqual([])
})

test('an Alt click shows a pane as a glance, which can be moved to a tab, and the overview map switches tabs', async () => {
  const glances = page.getByRole('dialog', { name: 'Glance' })
  await script('hello').click({ modifiers: ['Alt'] })
  await glances.getByRole('region', { name: 'hello', exact: true }).waitFor()
  // A glance lies above the workspace and must not add a tab until it is moved to one.
  expect(await tabs().count()).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(() => glances.count()).toBe(0)
  await script('hello').click({ modifiers: ['Alt'] })
  await page.keyboard.press('Control+Enter')
  // The script may ask for input.
  const hasKeyboard = () => glances.locator('.xterm').evaluate(one => one.contains(document.activeElement))
  // This is the local `hasKeyboard`, which looks at the terminal in the glance and not at the pane
  // `shop`.
  await expect.poll(hasKeyboard).toBe(true)
  await page.getByRole('button', { name: 'Open in new workspace' }).click()
  await expect.poll(() => names(tabs())).toEqual(['Workspace', 'hello'])

  await page.keyboard.press('Control+Alt+m')
  // On the map, each region stands for a tab and carries its name. The button in `Workspace` leads
  // back to the first tab while `hello` is selected.
  await page.getByRole('region', { name: 'Workspace', exact: true }).getByRole('button').first().click()
  await expect.poll(() => page.getByRole('dialog', { name: 'Overview map' }).count()).toBe(0)
  await expect.poll(() => tabs().first().getAttribute('aria-selected')).toBe('true')
  expect(errors).toEqual([])
})

test('the overview map can be used when it is opened again while its closed dialog is still there', async () => {
  const map = page.getByRole('dialog', { name: 'Overview map' })
  const tile = map.getByRole('region').first()
  const session = await page.context().newCDPSession(page)
  const playAnimations = (playbackRate: number) => session.send('Animation.setPlaybackRate', { playbackRate })
  await page.keyboard.press('Control+Alt+m')
  await tile.waitFor()
  // The UI library keeps the dialog until its animation ends, which also takes long on a busy computer.
  await playAnimations(0.1)
  await page.keyboard.press('Escape')
  // The shortcut has no effect before the map itself has closed.
  await expect
    .poll(async () => {
      await page.keyboard.press('Control+Alt+m')
      // The closing dialog still matches `map`, so its state has to be checked as well. Otherwise
      // the old dialog would pass for a newly opened one.
      return map.and(page.locator('[data-state=open]')).count()
    })
    .toBe(1)
  // Back to normal speed before the click, as Playwright waits for an element to stop moving
  // before it clicks.
  await playAnimations(1)
  await tile.getByRole('button').first().click()
  await map.waitFor({ state: 'hidden' })
  expect(errors).toEqual([])
})

test('the pane chosen on the overview map gets all keys, also while the map closes', async () => {
  await openTerminal()
  await page.getByRole('button', { name: 'New workspace' }).click()
  // The terminal is now in a tab in the background, so the first choice on the map has to switch
  // tabs as well as pass on the keys.
  await pane('shop').waitFor({ state: 'hidden' })
  const tile = page.getByRole('dialog', { name: 'Overview map' }).getByRole('region').first()
  const openMap = async () => {
    await page.keyboard.press('Control+Alt+m')
    await tile.waitFor()
    // Waits until the map has moved into place, as a person would.
    await page.waitForTimeout(500)
  }
  await openMap()
  await tile.getByRole('button').first().focus()
  // The letters follow Enter at once, while the map is still closing. They must reach the terminal
  // and not the dialog.
  await typeByHand(page, 'Enter', ...'one')
  await openMap()
  // Escape closes the map without a choice, which must give the keyboard back to the pane that had
  // it before.
  await typeByHand(page, 'Escape', ...'two')
  await openMap()
  await tile.getByRole('button', { name: 'shop, shop' }).click()
  await typeByHand(page, ...'three')
  // The three words were typed without spaces or Enter, so they form one piece on the shell's
  // line. A single lost or misplaced key in any of the three rounds would break it.
  await expect.poll(() => read('shop')).toContain('onetwothree')
  expect(errors).toEqual([])
})
