import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

/** The window, and a folder for a project. */
async function openWindow() {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '5' }
  const { page, quit } = await openApp({ folder, env })
  onTestFinished(async () => {
    await quit()
    await removeFolder(folder)
  })
  return { page, path, keyboard: page.keyboard, focused: page.locator(':focus') }
}
/** A project with a thread, whose agent asks whether it may edit a file. */
async function openRequest() {
  const { page, path, ...keys } = await openWindow()
  await page.evaluate(async cwd => {
    const bridge = window.sidecar!
    await bridge.invoke('add_project', { path: cwd })
    const spec = { agentId: 'scripted', label: 'Notes', threadId: 'one', cwd, projectRootPath: cwd }
    await bridge.invoke('ensure_ai_session_view', { spec })
    await bridge.invoke('send_ai_session_prompt', { threadId: 'one', request: { prompt: 'edit a.md First' } })
  }, path)
  await page.reload()
  const thread = page.getByRole('treeitem', { name: /edit a\.md/ })
  return { page, ...keys, thread, request: page.getByRole('region', { name: 'Edit a file' }) }
}

test('the keyboard stays out of what the settings cover, and comes back to where it was', async () => {
  const { page, path, keyboard, focused } = await openWindow()
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  const script = page.getByRole('treeitem', { name: 'hello' })
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const run = page.getByRole('button', { name: 'Run script' })

  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Add project' }).first().press('Enter')
  // At once it would be taken for the same press, made twice; so would the one behind the dialog.
  await page.getByRole('button', { name: 'Open folder' }).waitFor()
  await page.waitForTimeout(500)
  await page.getByRole('button', { name: 'Open folder' }).press('Enter')
  await page.getByLabel('Folder').fill(path)
  await keyboard.press('Enter')
  await script.waitFor()
  await page.waitForTimeout(500)
  await script.press('Enter')
  await focused.and(run).waitFor()

  await script.focus()
  await keyboard.press('Control+,')
  await settings.and(page.locator(':focus-within')).waitFor()
  // Out of them as a hand would: until then they may still wait for the keyboard, and keep keys for themselves.
  await keyboard.press('Shift+Tab')
  const separator = page.getByRole('separator', { name: 'Resize' }).first()
  await separator.focus()
  await keyboard.press('Tab')
  await expect.poll(() => settings.locator(':focus').count()).toBe(1)
  await keyboard.press('Escape')
  await settings.waitFor({ state: 'hidden' })
  await focused.and(separator).waitFor({ state: 'attached' })

  await script.focus()
  await keyboard.press('Control+,')
  await settings.and(page.locator(':focus-within')).waitFor()
  await keyboard.press('Escape')
  await focused.and(script).waitFor()
})

test('the keyboard is never nowhere when what had it goes away, closes or is disabled', async () => {
  const { page, path, focused } = await openWindow()
  const terminal = focused.and(page.getByLabel('Terminal input'))
  const tabs = page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab')
  await page.evaluate(cwd => window.sidecar!.invoke('add_project', { path: cwd }), path)
  await page.reload()
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  await terminal.waitFor({ state: 'attached' })

  await page.getByRole('button', { name: 'Dismiss Getting started card' }).click()
  await terminal.waitFor({ state: 'attached' })

  await tabs.first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Save as dashboard…' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  await terminal.waitFor({ state: 'attached' })

  const button = page.getByRole('button', { name: 'Pane actions' })
  await button.focus()
  await button.evaluate((element: HTMLButtonElement) => (element.disabled = true))
  await expect.poll(() => focused.getAttribute('aria-label')).toBe('Terminal input')
})

test('keys lead out of a list or a sentence to what shows, and from anywhere to what an agent asks and back', async () => {
  const { page, keyboard, focused, thread, request } = await openRequest()
  const terminal = focused.and(page.getByLabel('Terminal input'))
  const prompt = focused.and(page.getByRole('textbox', { name: 'Prompt' }))

  await thread.click()
  await request.waitFor()
  await keyboard.press('Control+t')
  await keyboard.press('t')
  await terminal.waitFor({ state: 'attached' })
  for (const [key, place] of [
    // A number that begins a sentence must not answer what was asked meanwhile.
    ['Control+Tab', prompt],
    ['Control+2', terminal],
  ] as const) {
    await thread.focus()
    await keyboard.press(key)
    await place.waitFor({ state: 'attached' })
  }
  await keyboard.press('Control+1')
  await thread.focus()
  await keyboard.press('Control+Shift+y')
  await expect.poll(() => focused.getAttribute('aria-label')).toBe('Edit a file')

  await page.getByRole('textbox', { name: 'Prompt' }).click()
  await keyboard.type('and then')
  await keyboard.press('Control+Alt+t')
  await terminal.waitFor({ state: 'attached' })

  await keyboard.press('Control+Shift+y')
  await focused.and(request).waitFor()
  // Sooner nobody has read it.
  await page.waitForTimeout(1000)
  await keyboard.press('3')
  await terminal.waitFor({ state: 'attached' })
})

test('what is closed again over an empty prompt leads back there, not to what the agent asks above it', async () => {
  const { page, keyboard, focused, thread, request } = await openRequest()
  await thread.click()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await request.waitFor()

  const tab = page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab')
  const message = page.locator('[data-pane-id]').getByText('edit a.md First').first()
  const menu = (item: string) => page.getByRole('menuitem', { name: item })
  const layers: [open: () => Promise<void>, opened: Locator][] = [
    [() => message.click({ button: 'right' }), menu('Archive thread')],
    [() => page.getByRole('button', { name: 'Attach' }).click(), menu('Files…')],
    [() => keyboard.press('F2'), page.getByRole('textbox', { name: 'Thread title' })],
    [() => tab.dblclick(), page.getByRole('textbox', { name: 'Rename tab' })],
    [
      () => page.getByRole('button', { name: /^Inbox/ }).click(),
      page.getByRole('region', { name: 'Inbox items' }),
    ],
    [() => keyboard.press('Control+k'), page.getByRole('combobox', { name: 'Search' })],
  ]
  for (const [open, opened] of layers) {
    await prompt.click()
    await open()
    await opened.and(page.locator(':focus, :focus-within, [role=menu] *')).waitFor()
    await keyboard.press('Escape')
    await opened.waitFor({ state: 'hidden' })
    await focused.and(prompt).waitFor()
    await keyboard.type('2')
    await expect.poll(() => prompt.innerText()).toBe('2')
    await keyboard.press('Backspace')
  }
  expect(await request.isVisible()).toBe(true)
})

test('a step back is for the words in a prompt and for the panes elsewhere, and hides no agent at work', async () => {
  const { page, keyboard, focused, thread, request } = await openRequest()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const message = page.locator('[data-test=ai-message-list-item]').first()
  await thread.click()
  await request.waitFor()
  await prompt.click()
  await keyboard.type('words')
  await keyboard.press('Control+z')
  await expect.poll(() => prompt.innerText()).not.toContain('words')

  await keyboard.press('Control+t')
  await request.waitFor({ state: 'hidden' })
  await page.getByLabel('Drop a script or terminal here').and(focused).waitFor()
  await keyboard.press('Control+z')
  await request.waitFor()

  await message.click()
  await keyboard.press('Control+z')
  await page.getByText('stays open').first().waitFor()
  expect(await request.isVisible()).toBe(true)
  await keyboard.press('Control+Shift+z')
  await request.waitFor({ state: 'hidden' })
})

test('a list that is there after its pane hears the first arrow', async () => {
  const { page, path } = await openWindow()
  await page.evaluate(async cwd => {
    const bridge = window.sidecar!
    const added = (await bridge.invoke('add_project', { path: cwd })) as { projects: { id: string }[] }
    for (const name of ['door', 'window']) {
      const picture = { mode: 'window', name, dataBase64: 'iVBORw0KGgo=', width: 1, height: 1 } as const
      const draft = await bridge.invoke('save_annotated_screenshot', picture)
      const origin = { kind: 'manual' } as const
      await bridge.invoke('save_library_screenshot', { draft, projectId: added.projects[0]!.id, origin })
    }
  }, path)
  await page.reload()
  await page.getByRole('tab', { name: 'Library' }).click()
  await page.getByRole('treeitem', { name: /Open shop screenshots/ }).press('Enter')
  const focused = page.getByRole('option').and(page.locator(':focus'))
  const first = await focused.textContent()
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused.textContent()).not.toBe(first)
})
