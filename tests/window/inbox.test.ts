/*
 * Checks how requests and questions of a scripted agent reach the inbox, and how they are
 * answered, snoozed, marked done and opened from there. Before each test a new window gets two
 * projects, and the tests start threads through the window's bridge, so no pane shows them at
 * first. The current window is kept in `app` and `page`, which the helpers read at each call, so
 * they also work after a restart within a test. Errors thrown in the page are collected, and the
 * tests end by expecting none.
 */
import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '5' }
let app: OpenApp
let page: Page
const errors: string[] = []

/**
 * The page function can't see variables of the test and takes one argument, so the name and the
 * payload travel as a pair. The result is unknown, and callers cast it where they need its fields.
 */
const invoke = (name: string, payload?: unknown) =>
  page.evaluate(([command, sent]) => window.sidecar!.invoke(command as never, sent as never), [
    name,
    payload,
  ] as const) as Promise<unknown>
/**
 * Replaces `app` and `page`, so the cleanup quits the window that was opened last. A caller that
 * opens a second one must quit the first.
 */
async function open(folder: string, projects: string[] = []): Promise<void> {
  app = await openApp({ folder, env, projects })
  page = app.page
  page.on('pageerror', error => errors.push(error.message))
}
beforeEach(async () => {
  const folder = makeTestFolder()
  const projects = ['shop', 'docs'].map(name => join(folder, 'home', name))
  for (const path of projects) mkdirSync(path)
  await open(folder, projects)
  // Notifications are shown a moment after the window, as is this card.
  await page.getByRole('status', { name: 'Getting started' }).waitFor()
  // The array is emptied, not replaced, and that after the start, so errors from the first start
  // don't count, but those from a restart within a test do.
  errors.length = 0
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

/** Starts an agent in a thread without a pane. */
async function ask(project: string, threadId: string, prompt: string): Promise<void> {
  const cwd = join(app.folder, 'home', project)
  const spec = { agentId: 'scripted', label: 'New thread', threadId, cwd, projectRootPath: cwd }
  await invoke('ensure_ai_session_view', { spec })
  await invoke('send_ai_session_prompt', { threadId, request: { prompt } })
}
const tile = () => page.getByRole('button', { name: /^Inbox/ }).first()
const row = (title: string) => page.locator('[data-inbox-key]', { hasText: title })
/**
 * Gives undefined while the focus is outside the inbox rows, so polling for a truthy value waits
 * until a row has it.
 */
const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).dataset.inboxKey)
const turnsOf = async (threadId: string) => {
  const view = (await invoke('get_ai_session_view', { threadId })) as { turns: unknown[] }
  return view.turns.length
}

test("a request is answered in the inbox once, and the next key doesn't answer another one", async () => {
  await ask('shop', 'one', 'commands lint build')
  // The answer to one request doesn't take away the notice of the next one.
  for (const command of ['lint', 'build']) {
    const notice = page.getByRole('listitem').filter({ hasText: `· ${command}` })
    await notice.getByRole('button', { name: 'Allow once' }).click()
  }
  // The lists must have the same length, so this expects one thread with no request left.
  await expect.poll(() => invoke('list_ai_thread_summaries')).toMatchObject([{ pending: [] }])

  await ask('shop', 'two', 'edit b.md Second')
  await ask('docs', 'three', 'edit c.md Third')
  await expect.poll(() => tile().getAttribute('aria-label')).toContain('2 need you')
  await tile().click()
  await row('b.md').click()
  const detail = page.getByRole('region', { name: 'Inbox detail' })
  await detail.getByText('b.md').first().waitFor()
  await detail.getByRole('button', { name: /Allow$/ }).click()
  await detail.getByRole('button', { name: /Allow$/ }).waitFor({ state: 'detached' })
  // The other thread has the same request, but typed text goes to the answered one.
  await page.keyboard.type('every price, too', { delay: 20 })
  await expect.poll(() => detail.locator('[contenteditable="true"]').innerText()).toBe('every price, too')
  // An answer that was read in the inbox isn't marked as unread.
  await expect
    .poll(() => invoke('list_ai_thread_summaries'))
    .toContainEqual(expect.objectContaining({ threadId: 'two', busy: false, unreadBadge: null }))
  await row('c.md').click()
  await detail.getByRole('button', { name: /Allow$/ }).waitFor()
  // The list must hold exactly one request, so neither the click nor the typing above has answered
  // it.
  expect(await invoke('list_ai_thread_summaries')).toContainEqual(
    expect.objectContaining({ threadId: 'three', pending: [expect.anything()] }),
  )
  expect(await turnsOf('two')).toBe(2)
  expect(errors).toEqual([])
})

test("an agent's question is told while the person looks at something else", async () => {
  await ask('shop', 'one', 'ask')
  await page.locator('[data-slot=description]', { hasText: 'Which colour?' }).waitFor()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  await page.getByText('Before I begin:').waitFor()
  expect(errors).toEqual([])
})

test('the list is used by keyboard, and snoozed items stay snoozed after a restart', async () => {
  await ask('shop', 'one', 'ask me something')
  await ask('docs', 'two', 'ask me something else')
  await expect.poll(() => tile().getAttribute('aria-label')).toContain('2 need you')
  await tile().click()
  await expect.poll(focused).toBeTruthy()
  const first = await focused()
  await page.keyboard.press('j')
  await expect.poll(focused).not.toBe(first)
  await page.keyboard.press('k')
  await expect.poll(focused).toBe(first)
  await page.keyboard.press('x')
  await page.getByText('1 selected').waitFor()
  await page.keyboard.press('Escape')
  // Each step is undone separately, and the next key applies to the restored item.
  await page.keyboard.press('e')
  // The first item is done now, and the focus has gone to the other one, which is snoozed next.
  await expect.poll(focused).not.toBe(first)
  const second = await focused()
  await page.keyboard.press('h')
  await page.getByRole('menuitem', { name: 'Next reply' }).click()
  await page.getByText('Nothing needs you').waitFor()
  // Undo goes backwards: the snoozed second item returns first, then the first one, which was
  // marked done.
  await page.keyboard.press('ControlOrMeta+z')
  await expect.poll(focused).toBe(second)
  await page.keyboard.press('ControlOrMeta+z')
  await expect.poll(focused).toBe(first)
  // This time the first item is snoozed and the second one marked done, so after the restart one
  // snoozed item with the key `first` is expected.
  await page.keyboard.press('h')
  await page.getByRole('menuitem', { name: 'Next reply' }).click()
  await expect.poll(() => page.locator('[data-inbox-key]').count()).toBe(1)
  await page.keyboard.press('e')
  await page.getByText('Nothing needs you').waitFor()
  // The focused button disappears when it is clicked, but the keys must still work.
  await page.getByRole('button', { name: 'Undo' }).first().click()
  await page.locator('[data-inbox-key]').waitFor()
  await page.keyboard.press('j')
  await expect.poll(focused).toBeTruthy()
  await page.keyboard.press('e')
  await page.getByText('Nothing needs you').waitFor()
  // An earlier notice with the same text may still be there, so the last one is taken.
  await page.getByText('1 item marked done', { exact: true }).last().waitFor()
  // Changes are stored after a short delay.
  await page.waitForTimeout(400)

  await app.quit()
  // The same folder is used again, so the app finds what it stored before.
  await open(app.folder)
  await page.getByText('Nothing needs you').waitFor()
  await page.getByRole('radio', { name: 'Snoozed 1' }).click()
  await expect.poll(() => page.locator('[data-inbox-key]').getAttribute('data-inbox-key')).toBe(first)
  await page
    .getByRole('button', { name: /^Unsnooze/ })
    .last()
    .click()
  await expect.poll(() => tile().getAttribute('aria-label')).toContain('1 need you')
  expect(errors).toEqual([])
})

test("fast keys open items in their own space, and the notice for the next item doesn't cover the prompt", async () => {
  const space = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) }).first()
  const openNext = async () => {
    await tile().click()
    await expect.poll(focused).toBeTruthy()
    // Enter follows at once, without a wait for the focus to move.
    await page.keyboard.press('j')
    await page.keyboard.press('Enter')
    await page.getByRole('button', { name: /Allow$/ }).waitFor()
  }
  const tabs = () => page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab').allInnerTexts()
  await space('shop').click()
  for (const name of ['a', 'b', 'c']) await ask('shop', name, `edit ${name}.md`)
  await expect.poll(() => tile().getAttribute('aria-label')).toContain('3 need you')
  await openNext()
  // This stores the first tab as the last active one of the project.
  await space('docs').click()
  await space('shop').click()
  await page.keyboard.press('ControlOrMeta+t')
  await openNext()
  // Exactly two tabs are expected, so the second item has to use the new tab instead of adding a
  // third.
  await expect.poll(() => tabs()).toEqual([expect.stringMatching('edit'), expect.stringMatching('edit')])

  await page.getByRole('button', { name: /Allow$/ }).click()
  const card = page.getByRole('status', { name: 'Next in inbox' })
  await card.waitFor()
  const send = page.getByRole('button', { name: 'Send message' })
  await send.waitFor()
  // A box's `y` is its top edge, so the card must begin more than 50 pixels above the button: with
  // the button at 700, a card at 640 passes and one at 660 doesn't.
  await expect.poll(async () => (await card.boundingBox())!.y + 50 < (await send.boundingBox())!.y).toBe(true)
  expect(errors).toEqual([])
})
