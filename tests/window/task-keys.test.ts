/*
 * These tests drive the task pages through the real window and check where keystrokes end up when
 * focus moves between fields, dialogs and menus. The first test types with a person's pauses and
 * mostly without clicking a field first, so text lands wherever the page has put the focus. The
 * second one delays the output of the backend to keep a menu open while the task's data is still
 * on its way. Each test makes its own folder and application and registers the cleanup as soon as
 * the application is open.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

/** Milliseconds between keys, as a person types. */
const delay = 110

test('text goes to the comment after editing a title, and to the next title after a sub-task', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path)
  const app = await openApp({ folder })
  // The cleanup runs even if an expectation fails, and quits the application before removing the
  // folder that it uses.
  onTestFinished(async () => {
    await app.quit()
    await removeFolder(folder)
  })
  const { page } = app
  const { keyboard } = page
  // The project is added past the interface, and the reload afterwards makes the page read it from
  // the backend.
  await page.evaluate(cwd => window.sidecar!.invoke('add_project', { path: cwd }), path)
  await page.reload()
  await page.getByRole('treeitem', { name: 'shop' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'View all tasks' }).click()
  const title = page.getByRole('textbox', { name: 'Title' })
  // The title is never clicked or filled here: the keys go to the focused element, so this works
  // only if the form focuses its title itself. Waiting for it to be hidden keeps the next step
  // from typing into a form that is still closing.
  async function write(text: string): Promise<void> {
    await title.waitFor()
    await keyboard.type(text, { delay })
    await keyboard.press('Control+Enter')
    await title.waitFor({ state: 'hidden' })
  }
  await page.getByRole('button', { name: 'New task', exact: true }).click()
  await write('Parent')
  const card = page.locator('[data-task-card][aria-label="#1 Parent"]')
  await card.click()
  const comment = page.getByRole('textbox', { name: /^Leave a comment/ })
  await comment.click()
  await keyboard.type('Half a thought', { delay })
  await page.getByRole('button', { name: 'Edit title' }).click()
  // Typing the same title again keeps the label `#1 Parent`, by which `card` finds the element
  // later.
  await keyboard.type('Parent', { delay })
  await keyboard.press('Enter')
  await page.waitForTimeout(delay)
  // Nothing was clicked since the title was confirmed, so the focus must have returned to the
  // comment by itself, with the caret after the text that was already there.
  await keyboard.type(', and more', { delay })
  expect(await comment.innerText()).toBe('Half a thought, and more')
  const add = page.getByRole('button', { name: 'Add sub-task' })
  await add.click()
  await write('First')
  await expect.poll(() => add.evaluate(button => button === document.activeElement)).toBe(true)
  // These keys are typed while the button has the focus. The comment, which got the focus back
  // after the title was edited, must stay unchanged this time.
  await keyboard.type('Second', { delay })
  expect(await comment.innerText()).toBe('Half a thought, and more')

  await page.getByRole('button', { name: 'Edit description' }).click()
  await keyboard.type('Half a reason', { delay })
  // The description is left without saving. Opening the task again must show the unfinished text.
  await page.getByRole('button', { name: /^Back/ }).click()
  await card.focus()
  await keyboard.press('Enter')
  const description = page.getByRole('textbox', { name: 'Description' })
  await description.waitFor()
  expect(await description.innerText()).toBe('Half a reason')
  await page.getByRole('button', { name: /^Back/ }).click()

  await card.focus()
  await keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Delete…' }).focus()
  // Pressing a held key again simulates its repetition.
  for (let times = 0; times < 10; times++) {
    await keyboard.down('Enter')
    // The first pause is longer, like the delay before a keyboard starts to repeat: 400 ms once,
    // then nine pauses of 30 ms.
    await page.waitForTimeout(times ? 30 : 400)
  }
  await keyboard.up('Enter')
  // The first Enter opens the question, and the repeated ones must not answer it. Had they
  // confirmed it, there would be no dialog left to click in.
  await page
    .getByRole('dialog', { name: /^Delete task/ })
    .getByRole('button', { name: 'Delete' })
    .click()
  await card.waitFor({ state: 'detached' })
})

test('a menu that was opened on a task before its history has arrived stays open', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path)
  // Simulates a busy computer: everything that the backend tells comes half a second later.
  const late = join(folder, 'velmora-sidecar')
  const program = JSON.stringify(resolve('target/debug/velmora-sidecar'))
  // With `node` and the script's path, `argv` has two entries, so the delay applies only to a
  // start without further arguments. Equal delays keep the order of the output, and `!!` turns the
  // timer into `true`, which tells the writer that it may go on. `require` runs the real program
  // in the same process, where it finds the replaced `write`.
  writeFileSync(
    late,
    `#!/usr/bin/env node
    const write = process.stdout.write.bind(process.stdout)
    if (process.argv.length < 3) process.stdout.write = (...given) => !!setTimeout(write, 500, ...given)
    require(${program})`,
  )
  const app = await openApp({ folder, env: { SIDECAR_PATH: late }, projects: [path] })
  onTestFinished(async () => {
    await app.quit()
    await removeFolder(folder)
  })
  const { page } = app
  await page.getByRole('treeitem', { name: 'shop' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'View all tasks' }).click()
  await page.getByRole('button', { name: 'New task', exact: true }).click()
  await page.getByRole('textbox', { name: 'Title' }).fill('Plums')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('button', { name: 'Open task' }).click()
  const properties = page.getByLabel('Task properties')
  // The menu is opened at once, while the delayed answers are still outstanding. The wait for the
  // plan's button then lets the page finish loading.
  await properties.getByRole('button', { name: /^Change status/ }).click()
  await page.getByRole('button', { name: 'Edit plan' }).waitFor()
  const menu = page.getByRole('menu').and(page.locator('[data-state=open]'))
  // `count` looks once and doesn't wait, so a menu that has closed by now fails the test.
  expect(await menu.getByRole('menuitemcheckbox', { name: 'Done' }).count()).toBe(1)
})
