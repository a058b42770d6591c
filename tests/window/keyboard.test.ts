/*
 * Checks where typed keys go in a real window: to the field that a shortcut opens, to a prompt
 * while something else appears, to a request, or back to where the focus was before a dialog. Each
 * test opens its own window through `openWindow`, or through `openThread` and `openRequest`, which
 * build on it and add a thread of the scripted agent. Keys are sent right after one another where
 * a lost or misdirected letter would show, and a plain wait often stands where something must not
 * happen.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

/** Opens a window with a folder, which is also a project unless `isAdded` is false. */
async function openWindow({ stepMs = 5, settings = {}, isAdded = true, shell = '/bin/sh' } = {}) {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  execFileSync('git', ['-C', path, 'init', '-q'])
  const env = {
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: `${stepMs}`,
    SHELL: shell,
  }
  const { page, quit } = await openApp({ folder, env, settings, projects: isAdded ? [path] : [] })
  // The cleanup is registered per window, since the window is local to the test. The app quits
  // before its folder is removed.
  onTestFinished(async () => {
    await quit()
    await removeFolder(folder)
  })
  // A locator is evaluated anew at each use, so `focused.and(x)` waits until `x` has the focus,
  // wherever the focus is when the wait begins.
  return { page, path, keyboard: page.keyboard, focused: page.locator(':focus') }
}
/** Opens a project with a thread in which `prompt` was sent to the scripted agent. */
async function openThread(prompt: string, options = {}) {
  const { page, path, ...keys } = await openWindow(options)
  // Runs in the page, which can't see the test's variables, so the path and the prompt are passed
  // in. The thread has no pane yet; tests click its row to open one.
  await page.evaluate(
    async ([cwd, text]) => {
      const bridge = window.sidecar!
      const spec = { agentId: 'scripted', label: 'Notes', threadId: 'one', cwd, projectRootPath: cwd }
      await bridge.invoke('ensure_ai_session_view', { spec })
      await bridge.invoke('send_ai_session_prompt', { threadId: 'one', request: { prompt: text } })
    },
    [path, prompt] as const,
  )
  return { page, ...keys, thread: page.getByRole('treeitem', { name: prompt }) }
}
/** Opens a thread whose agent asks for permission to edit a file. */
async function openRequest() {
  const opened = await openThread('edit a.md First')
  return { ...opened, request: opened.page.getByRole('region', { name: 'Edit a file' }) }
}

test('text that is typed right after a shortcut arrives complete in the opened field', async () => {
  const { page } = await openWindow()
  await page.getByRole('treeitem', { name: 'shop' }).first().waitFor()
  // Returns the name and the text of the focused field together, so one comparison shows both that
  // the right field has the focus and that no letter is missing.
  const readFocused = () =>
    page.evaluate(() => {
      const field = document.activeElement as HTMLElement
      // If the focused element lies in a terminal, the text of the surface around it is read, not
      // its own value. Runs of white space become one space.
      const terminal = field.closest<HTMLElement>('[data-terminal-surface]')
      const text = 'value' in field && !terminal ? field.value : (terminal ?? field).innerText
      return `${field.ariaLabel}: ${String(text).replaceAll(/\s+/g, ' ')}`
    })
  for (const [field, keys, leave] of [
    ['Search', ['Control+k'], ['Escape']],
    ['Terminal input', ['Control+t', 't'], []],
    ['Prompt', ['Control+t', 'a'], []],
    ['Commit message', ['Control+t', 'g'], []],
    ['Prompt', ['Control+Shift+a'], []],
    // No pane type has this letter, so it is searched for.
    ['Search', ['Control+t', 'z'], ['Escape']],
    ['Search settings', ['Control+,'], []],
  ] as const) {
    await typeByHand(page, ...keys, ...'hello there')
    const word = keys.at(-1) === 'z' ? 'zhello there' : 'hello there'
    // The optional group skips a shell prompt: in 'Terminal input: shop $ hello there' it matches
    // 'shop $ '. Without a prompt the text has to start with the word, so a lost first letter
    // fails.
    await expect
      .poll(readFocused, { message: keys.join(' ') })
      .toMatch(new RegExp(`^${field}: (.*[#$%>] ?)?${word}`))
    // Search has to be closed, or it could get the next shortcut. The panes may stay open.
    await typeByHand(page, ...leave)
  }
})

test('a click on the title bar or below the explorer rows takes no letters from a prompt', async () => {
  const { page } = await openWindow()
  const rows = page.getByRole('tree').first()
  await rows.getByRole('treeitem').first().waitFor()
  await typeByHand(page, 'Control+t', 'a', ...'one ')
  const { height } = (await rows.boundingBox())!
  await rows.click({ position: { x: 100, y: height - 10 } })
  await typeByHand(page, ...'two ')
  const titleBar = page.locator('.app-drag-region').last()
  const { width } = (await titleBar.boundingBox())!
  await titleBar.click({ position: { x: width - 2, y: 2 } })
  await typeByHand(page, ...'three')
  await expect.poll(() => page.getByRole('textbox', { name: 'Prompt' }).innerText()).toBe('one two three')
})

test('a question that appears while typing takes no letters, and Enter queues the text', async () => {
  // The slow agent leaves time to type before its request appears.
  const { page, thread } = await openThread('json hi', { stepMs: 400 })
  await thread.click()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const request = page.getByRole('region', { name: 'Edit a file' })
  await prompt.click()
  await typeByHand(page, ...'edit a.md First', 'Enter')
  // The digits matter: with the focus on the request, a digit is an answer.
  const sentence = 'and then 1 or 2 more files'
  await typeByHand(page, ...sentence)
  await request.waitFor()
  await typeByHand(page, ...', please')
  expect(await prompt.innerText()).toBe(`${sentence}, please`)
  await typeByHand(page, 'Enter')
  await expect.poll(() => prompt.innerText()).not.toContain('please')
  await page.getByText(`${sentence}, please`).first().waitFor()
  // The request is still open, so Enter sent the text to the queue and didn't answer it.
  expect(await request.isVisible()).toBe(true)
})

test("an answer that is pressed twice doesn't answer the next request, which nobody has read", async () => {
  const { page, thread } = await openThread('commands one two three')
  const request = (at: string) => page.getByRole('region', { name: 'Run a command' }).getByText(at)
  await thread.click()
  await request('1 of 3').waitFor()
  // The first digit answers one request, after which '1 of 3' becomes '1 of 2'. The second digit
  // arrives right behind it and must have no effect.
  await typeByHand(page, 'Control+Shift+y', '1', '1')
  await request('1 of 2').waitFor()
  // An answer that wrongly went through would need a moment to show, so the check waits before it
  // looks.
  await page.waitForTimeout(500)
  expect(await request('1 of 2').isVisible()).toBe(true)
  // The same with Enter: one press answers the second request, the other must leave the third one
  // open.
  await typeByHand(page, 'Enter', 'Enter')
  await request('1 of 2').waitFor({ state: 'hidden' })
  await page.waitForTimeout(500)
  expect(await page.getByRole('region', { name: 'Run a command' }).isVisible()).toBe(true)
})

test('a press during which the pointer slips is a click, and moves no text', async () => {
  const { page } = await openWindow()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const tabs = page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab')
  // Moves the pointer 12 pixels sideways in four steps while the button is down, as a hand does
  // that isn't quite still.
  const slip = async (x: number, y: number) => {
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x + 12, y + 2, { steps: 4 })
    await page.mouse.up()
  }
  await page.getByRole('treeitem', { name: 'shop' }).first().waitFor()
  // Selects the 'i', as a press on selected text could begin to drag it.
  await typeByHand(page, 'Control+t', 'a', ...'i said', 'Home', 'Shift+ArrowRight')
  // `toJSON` gives a plain object, which can be passed out of the page.
  const { x, y } = await page.evaluate(() => getSelection()!.getRangeAt(0).getBoundingClientRect().toJSON())
  await slip(x + 2, y + 8)
  expect(await prompt.innerText()).toBe('i said')

  const [first, second] = [tabs.first(), tabs.nth(1)]
  expect(await second.getAttribute('aria-selected')).toBe('true')
  const place = (await first.boundingBox())!
  await slip(place.x + 20, place.y + 10)
  await expect.poll(() => first.getAttribute('aria-selected')).toBe('true')
})

test('a click where "Stop" was doesn\'t send within half a second, but does afterwards', async () => {
  const { page, thread, keyboard } = await openThread('json hi')
  await thread.click()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const stop = page.getByRole('button', { name: 'Stop', exact: true })
  // The time is measured in the page, as the click may arrive late.
  await page.evaluate(() => {
    // `sendAt` is when the send button last appeared, `pressedAfter` how long after that the
    // pointer was pressed, both in milliseconds.
    const times = { sendAt: 0, pressedAfter: 0 }
    Object.assign(window, { times })
    // Only the change from absent to present sets the time. Without this flag, later changes in
    // the page would move it forward.
    let wasThere = false
    // The label is observed as well, as a button may turn from one into the other without being
    // replaced.
    new MutationObserver(() => {
      const isThere = document.querySelector('[aria-label^="Send message"]') !== null
      if (isThere && !wasThere) times.sendAt = performance.now()
      wasThere = isThere
    }).observe(document.body, { subtree: true, childList: true, attributeFilter: ['aria-label'] })
    // `timeStamp` and `performance.now()` count from the same origin, so they can be subtracted.
    const note = ({ timeStamp }: Event) => (times.pressedAfter = timeStamp - times.sendAt)
    // Capturing at the window notes the time before handlers further in can stop the event.
    addEventListener('pointerdown', note, { capture: true })
  })
  for (const delay of [100, 800]) {
    await prompt.click()
    await typeByHand(page, ...'long 9999', 'Enter')
    await stop.waitFor()
    await typeByHand(page, ...'half')
    const { x, y, width, height } = (await stop.boundingBox())!
    // The pointer already rests on the button before the agent is stopped, and isn't moved again
    // before the press.
    await page.mouse.move(x + width / 2, y + height / 2, { steps: 5 })
    await page.evaluate(() => window.sidecar!.invoke('stop_ai_session_thread', { threadId: 'one' }))
    await page.getByRole('button', { name: /^Send message/ }).waitFor()
    await page.waitForTimeout(delay)
    await page.mouse.down()
    await page.mouse.up()
    const { pressedAfter } = await page.evaluate(
      () => (window as unknown as { times: { pressedAfter: number } }).times,
    )
    await page.waitForTimeout(300)
    // The measured time decides, not the delay: a press after 130 ms must leave 'half' in the
    // prompt, one after 820 ms must send it. A press meant for 100 ms that arrives after 600 ms is
    // judged as a late one.
    expect((await prompt.innerText()).includes('half'), `${pressedAfter} ms`).toBe(pressedAfter < 500)
    // Empties the prompt, which keeps its text after an early press.
    await prompt.click()
    await keyboard.press('Control+a')
    await keyboard.press('Backspace')
  }
})

test("scripts and assistive tools can move the focus while the person types, but opened panes can't", async () => {
  const settings = { defaultAiProvider: 'scripted' }
  const { page, thread, focused } = await openThread('json hi', { stepMs: 100, settings })
  await thread.click()
  const prompt = page.locator('[data-pane-id]').getByRole('textbox', { name: 'Prompt' })
  await prompt.click()
  await typeByHand(page, ...'abc')
  // This focus comes from a script, not a press, and must take effect although the person has just
  // typed.
  await thread.focus()
  await focused.and(thread).waitFor()

  await page.getByRole('button', { name: /^Orvo AI/ }).click()
  await page.getByRole('textbox', { name: 'Message Orvo…' }).click()
  // Makes the agent open a terminal pane while the person is typing in the prompt again.
  await typeByHand(page, ...'use new_terminal_in_active_tab', 'Enter')
  await prompt.click()
  await typeByHand(page, ...'defghijklmnopqrstuvwxyz')
  await page.getByLabel('Terminal input').waitFor({ state: 'attached' })
  // Typed once the terminal is there, so these digits would go to it if it had taken the focus.
  await typeByHand(page, ...'0123')
  expect(await prompt.innerText()).toBe('abcdefghijklmnopqrstuvwxyz0123')

  await page.reload()
  await focused.and(prompt).waitFor()
  await typeByHand(page, ...' and more words than a start takes')
  expect(await prompt.innerText()).toBe('abcdefghijklmnopqrstuvwxyz0123 and more words than a start takes')
})

test('an editor that gets the focus back has its cursor at once where it was', async () => {
  const { page } = await openWindow({ shell: '/bin/bash' })
  await page.getByRole('treeitem', { name: 'shop' }).first().waitFor()
  for (const [paneKey, name] of [
    ['t', 'Command'],
    ['a', 'Prompt'],
  ] as const) {
    const editor = page.getByRole('textbox', { name, exact: true })
    await typeByHand(page, 'Control+t', paneKey)
    await editor.and(page.locator(':focus')).waitFor()
    await typeByHand(page, ...'half a')
    // Inserts the text in the same task, before any timer of the editor.
    await editor.evaluate((element: HTMLElement) => {
      // A temporary field takes the focus and the editor gets it back. A cursor that is restored
      // later could put the text at the wrong place, such as before 'half a'.
      const other = document.body.appendChild(document.createElement('input'))
      other.focus()
      element.focus()
      other.remove()
      document.execCommand('insertText', false, ' thought')
    })
    expect(await editor.innerText()).toBe('half a thought')
  }
})

test("the assistant's draft keeps its place after switching windows, and on the shelf", async () => {
  const { page, path, keyboard, focused } = await openWindow()
  await page.evaluate(cwd => window.sidecar!.invoke('add_project', { path: cwd }), path)
  await page.reload()
  await page.getByRole('treeitem', { name: 'shop' }).first().waitFor()
  await typeByHand(page, 'Control+t', 't')
  await focused.and(page.getByLabel('Terminal input')).waitFor()
  await page.getByRole('button', { name: 'Hide explorer' }).click()
  await keyboard.press('Control+j')
  // Stands for the assistant's field only while it has the focus, so waiting for it also checks
  // the focus.
  const column = focused.and(page.getByRole('textbox', { name: 'Message Orvo…' }))
  await column.waitFor()
  await typeByHand(page, ...'half')

  const session = await page.context().newCDPSession(page)
  // The test tool simulates a permanent focus, which is disabled here.
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  const { windowId } = await session.send('Browser.getWindowForTarget')
  for (const [windowState, greyed] of [
    ['minimized', 1],
    ['normal', 0],
  ] as const) {
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    await expect.poll(() => page.locator('[data-window-inactive]').count()).toBe(greyed)
  }
  // Typed without a click, so the focus and the cursor must have outlasted the minimized window.
  await typeByHand(page, ...' a thought')
  await page.getByRole('button', { name: 'Pin to shelf' }).click()
  await column.waitFor()
  await typeByHand(page, ...' on the shelf')
  expect(await column.innerText()).toContain('half a thought on the shelf')
})

test('settings keep the focus inside, and restore it when closed', async () => {
  const { page, path, keyboard, focused } = await openWindow({ isAdded: false })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  const script = page.getByRole('treeitem', { name: 'hello' })
  const settings = page.getByRole('dialog', { name: 'Settings' })
  const run = page.getByRole('button', { name: 'Run script' })

  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Add project' }).first().press('Enter')
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByLabel('Folder').fill(path)
  await keyboard.press('Enter')
  await script.click()
  await focused.and(run).waitFor()

  await script.focus()
  await keyboard.press('Control+,')
  await settings.and(page.locator(':focus-within')).waitFor()
  const separator = page.getByRole('separator', { name: 'Resize' }).first()
  // The separator lies outside the dialog. From there, Tab has to lead back into the settings.
  await separator.focus()
  await keyboard.press('Tab')
  await expect.poll(() => settings.locator(':focus').count()).toBe(1)
  await keyboard.press('Escape')
  await settings.waitFor({ state: 'hidden' })
  // The focus returns to the separator, the last element outside the dialog that had it, not to
  // the script from which the settings were opened.
  await focused.and(separator).waitFor({ state: 'attached' })

  await script.focus()
  await keyboard.press('Control+,')
  await settings.and(page.locator(':focus-within')).waitFor()
  await keyboard.press('Escape')
  await focused.and(script).waitFor()
})

test('the focus moves on when its element is removed, closed or disabled', async () => {
  const { page, focused } = await openWindow()
  const terminal = focused.and(page.getByLabel('Terminal input'))
  const tabs = page.getByRole('tablist', { name: 'Workspace tabs' }).getByRole('tab')
  await focused.and(page.getByLabel('Drop a script or terminal here')).waitFor()
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'Terminal' }).click()
  await terminal.waitFor({ state: 'attached' })

  await page.getByRole('button', { name: 'Dismiss Getting started card' }).click()
  await terminal.waitFor({ state: 'attached' })

  await tabs.first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Save as dashboard…' }).click()
  // The dialog was opened from a menu that is gone by now, so the focus can't return to the menu
  // item.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  await terminal.waitFor({ state: 'attached' })

  // If Escape led to the terminal instead, the next Enter would run what is written there.
  const row = page.getByRole('tree', { name: 'Scripts' }).getByRole('treeitem', { name: 'shop' })
  await typeByHand(page, 'Control+Alt+2')
  await focused.and(row).waitFor()
  await typeByHand(page, 'Shift+F10')
  await page.getByRole('menu').waitFor()
  await typeByHand(page, 'Escape')
  await page.getByRole('menu').waitFor({ state: 'hidden' })
  await focused.and(row).waitFor()
  // The panel of pull requests first says that it is loading.
  await typeByHand(page, 'Control+Alt+6')
  await focused.getByText('No forge').waitFor()

  const button = page.getByRole('button', { name: 'Pane actions' })
  await button.focus()
  // A disabled button can't be used by keyboard, so the focus has to move on although the element
  // is still there.
  await button.evaluate((element: HTMLButtonElement) => (element.disabled = true))
  await expect.poll(() => focused.getAttribute('aria-label')).toBe('Terminal input')
})

test('shortcuts lead from a list or text field to the visible pane, and from anywhere to a request and back', async () => {
  const { page, keyboard, focused, thread, request } = await openRequest()
  const terminal = focused.and(page.getByLabel('Terminal input'))
  const prompt = focused.and(page.getByRole('textbox', { name: 'Prompt' }))

  await thread.click()
  await request.waitFor()
  // Opens a terminal in a second tab, so Control+1 leads to the thread and Control+2 to the
  // terminal.
  await keyboard.press('Control+t')
  await keyboard.press('t')
  await terminal.waitFor({ state: 'attached' })
  for (const [key, place] of [
    // A typed digit must not answer a new request.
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
  // The digit answers the request, and the focus returns to the terminal, from which the shortcut
  // was pressed.
  await keyboard.press('3')
  await terminal.waitFor({ state: 'attached' })
})

test('closing a dialog over an empty prompt returns the focus to the prompt, not to the request above it', async () => {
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
    // A text field has the focus itself, a region contains it, and for a menu item it's enough to
    // be in a menu.
    await opened.and(page.locator(':focus, :focus-within, [role=menu] *')).waitFor()
    await keyboard.press('Escape')
    await opened.waitFor({ state: 'hidden' })
    await focused.and(prompt).waitFor()
    // On the request a digit would be an answer, so this one shows that the focus really is in the
    // prompt.
    await keyboard.type('2')
    await expect.poll(() => prompt.innerText()).toBe('2')
    await keyboard.press('Backspace')
  }
  // Six digits were typed, and none of them has answered the request.
  expect(await request.isVisible()).toBe(true)
})

test("undo applies to text in a prompt and to the layout elsewhere, and doesn't close a working agent", async () => {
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
  // The focus is now outside a text field, so this undo takes back the new tab and shows the
  // request again.
  await keyboard.press('Control+z')
  await request.waitFor()

  // The click takes the focus out of the prompt. The next undo would close the thread's pane,
  // which is refused with a notice while its agent is at work.
  await message.click()
  await keyboard.press('Control+z')
  await page.getByText('stays open').first().waitFor()
  expect(await request.isVisible()).toBe(true)
  // Redo brings the new tab back, so the refused undo hasn't used up this step.
  await keyboard.press('Control+Shift+z')
  await request.waitFor({ state: 'hidden' })
})

test('a list that loads after its pane handles the first arrow key', async () => {
  const { page } = await openWindow()
  await page.evaluate(async () => {
    const bridge = window.sidecar!
    const { data } = (await bridge.invoke('get_app_state')) as { data: { projects: { id: string }[] } }
    // Two pictures are needed, so that the arrow key has another row to go to.
    for (const name of ['door', 'window']) {
      const picture = { mode: 'window', name, dataBase64: 'iVBORw0KGgo=', width: 1, height: 1 } as const
      const draft = await bridge.invoke('save_annotated_screenshot', picture)
      const origin = { kind: 'manual' } as const
      await bridge.invoke('save_library_screenshot', { draft, projectId: data.projects[0]!.id, origin })
    }
  })
  // Before the reload, the list may only contain the first items.
  await page.reload()
  await page.getByRole('tab', { name: 'Library' }).click()
  await page.getByRole('treeitem', { name: /Open shop screenshots/ }).press('Enter')
  const focused = page.getByRole('option').and(page.locator(':focus'))
  const first = await focused.textContent()
  // Pressed once and not repeated, so a list that misses its first key fails here.
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused.textContent()).not.toBe(first)
})
