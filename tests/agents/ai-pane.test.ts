/*
 * Drives the AI pane in the running application by keyboard and pointer, and checks what can be
 * seen, what lands on disk and what survives a restart. The prompts steer a scripted agent: "say
 * ..." makes it answer with those words, "edit ..." makes it change a file after permission, and
 * "use ..." makes it call a tool. The page, the project and the list of errors come from one
 * support module, and many tests end by requiring that list to be empty.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { errors, page, project, prompt, reopen, said } from '../support/ai-pane.ts'
import { typeByHand } from '../support/type-by-hand.ts'

test('a prompt with a file is sent, the agent asks before it writes, and its edit can be undone', async () => {
  // The agent tells its commands only after its start, when its first thread is already open.
  await page.getByRole('button', { name: '/long' }).waitFor()
  await prompt().click()
  await page.keyboard.type('edit notes.md about @main')
  await page.getByRole('option', { name: 'main.ts' }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Allow', exact: false }).first().click()
  await expect.poll(() => readFileSync(join(project, 'notes.md'), 'utf8')).toContain('@src/main.ts')
  // The focus returns to the prompt after the answer.
  await page.keyboard.type('thanks')
  await expect.poll(() => prompt().innerText()).toBe('thanks')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => page.getByText('Reverted').count()).toBeGreaterThan(0)
  expect(errors).toEqual([])
})

test('in a low and narrow pane, the command that the agent wants to run is read by keyboard above the answers', async () => {
  await prompt().click()
  const folders = ['api', 'cart', 'mail', 'search', 'pictures', 'payments'].map(name => `./services/${name}`)
  await page.keyboard.insertText(`command rm -rf ${folders.join(' ')} /srv/www`)
  await page.keyboard.press('Enter')
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await allow.waitFor()
  await page.setViewportSize({ width: 550, height: 350 })
  /** Which words of the command, and whether the button below them, are really in sight. */
  const inSight = () =>
    allow.evaluate(button => {
      // Looks up the topmost element at a point 3 pixels from the left edge and at half the
      // height. An element that is covered, clipped or scrolled away isn't hit, and outside the
      // window the lookup gives null, for which contains returns false.
      const isHit = ({ left, top, height }: DOMRect, element: Element) =>
        element.contains(document.elementFromPoint(left + 3, top + height / 2))
      const code = button.closest('section')!.querySelector('pre')!
      // The command is the last text directly inside the block. Each word is measured by a range
      // of its own: in a text that begins with "rm -rf", the second word runs from index 3 to 6. A
      // word that wraps is judged by its first line.
      const text = [...code.childNodes].findLast(node => node instanceof Text) as Text
      const words = [...text.data.matchAll(/\S+/g)].filter(({ index, 0: word }) => {
        const range = document.createRange()
        range.setStart(text, index)
        range.setEnd(text, index + word.length)
        return isHit(range.getClientRects()[0]!, code)
      })
      return { words: words.map(([word]) => word), button: isHit(button.getBoundingClientRect(), button) }
    })
  await expect.poll(inSight).toMatchObject({ words: expect.arrayContaining(['rm', '-rf']), button: true })
  await page.keyboard.press('Escape')
  // So far only the beginning had to be in sight together with the button. Eight presses, each
  // held for 80 ms, have to scroll as far as the last word.
  for (let presses = 0; presses < 8; presses++) await page.keyboard.press('ArrowDown', { delay: 80 })
  await expect.poll(async () => (await inSight()).words).toContain('/srv/www')
})

test('screen readers read the suggestion that Enter picks', async () => {
  // The accessibility tree is read over the DevTools protocol, which Playwright offers only for
  // Chromium.
  const devtools = await page.context().newCDPSession(page)
  /** Reads the focused field and the highlighted suggestion from the tree that the browser offers to screen readers. */
  async function heard() {
    const { nodes } = await devtools.send('Accessibility.getFullAXTree')
    // The root of the page can be reported as focused too, so it is skipped to reach the field
    // itself.
    const field = nodes.find(
      ({ properties = [], role }) =>
        role?.value !== 'RootWebArea' &&
        properties.some(({ name, value }) => name === 'focused' && value.value),
    )
    // Follows a relation of the field, such as "controls", to the node with the same DOM id and
    // returns its role and name, for example "option main.ts src". Without such a relation it
    // gives undefined, as the last check expects once Escape has closed the list.
    const related = (name: string) => {
      const target = field?.properties?.find(property => property.name === name)?.value.relatedNodes?.[0]
      const node = target && nodes.find(other => other.backendDOMNodeId === target.backendDOMNodeId)
      return node && `${node.role?.value} ${node.name?.value}`
    }
    return [`${field?.role?.value} ${field?.name?.value}`, related('controls'), related('activedescendant')]
  }
  await prompt().click()
  await page.keyboard.type('explain @main')
  await expect.poll(heard).toEqual(['combobox Prompt', 'listbox Mentions', 'option main.ts src'])
  await page.keyboard.press('ArrowDown')
  await expect.poll(heard).toEqual(['combobox Prompt', 'listbox Mentions', 'option New agent'])
  await page.keyboard.press('Escape')
  await expect.poll(heard).toEqual(['textbox Prompt', undefined, undefined])
})

test('an undo asks the person about files in which somebody else has written', async () => {
  const notes = join(project, 'notes.md')
  writeFileSync(notes, 'before\n')
  await prompt().click()
  await page.keyboard.type('edit notes.md again')
  await page.keyboard.press('Enter')
  const allow = page.getByRole('button', { name: 'Allow', exact: false }).first()
  await allow.waitFor()
  // Written while the agent waits for permission. The agent then adds its line to this newer text,
  // so the file ends up with lines of both: "mine", "before" and "again".
  writeFileSync(notes, 'mine\nbefore\n')
  await allow.click()
  const undo = page.getByRole('button', { name: 'Undo', exact: true }).last()
  await undo.waitFor()
  const dialog = page.getByRole('dialog', { name: 'Which files go back?' })
  await undo.click()
  await dialog.getByText('mine').waitFor()
  // The focused button leaves what somebody else has written.
  await page.keyboard.press('Enter')
  await dialog.waitFor({ state: 'detached' })
  await page.getByText('Nothing was undone').first().waitFor()
  expect(readFileSync(notes, 'utf8')).toBe('mine\nbefore\nagain\n')
  // Declining has changed nothing, so the same undo can be asked for again. This time the whole
  // file goes back to "before", which also takes the line "mine" away.
  await undo.click()
  await dialog.getByRole('button', { name: 'Put back: ' }).click()
  await dialog.getByRole('button', { name: 'Put back all' }).click()
  await expect.poll(() => readFileSync(notes, 'utf8')).toBe('before\n')
  await page.getByText('1 file as before the turn.').first().waitFor()
  expect(errors).toEqual([])
})

test('messages and the unsent draft are restored after a restart', async () => {
  await prompt().click()
  await page.keyboard.type('say hello to me')
  await page.keyboard.press('Enter')
  await said('say hello to me').waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await prompt().click()
  await page.keyboard.type('next: ')
  // The paste event is built by hand, so the system's clipboard isn't touched. The empty line must
  // come back as a paragraph of its own and the four spaces as indentation, which makes three
  // paragraphs in all.
  await prompt().evaluate(element => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'if (a) {\n\n    b()')
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  const written = ['next: if (a) {', '\n', '    b()']
  // The whole draft is restored, including the last letter.
  await page.reload()
  await expect.poll(() => prompt().locator('p').allInnerTexts()).toEqual(written)
  await prompt().click()
  await page.keyboard.press('ControlOrMeta+End')
  await page.keyboard.type(' // so')
  // The text is kept even if the page is busy.
  await page.evaluate(() => {
    // The timer lets evaluate return at once. The loop then blocks the page for 2.5 seconds while
    // the restart is requested, so a save that waits for an idle page would be late.
    setTimeout(() => {
      const start = performance.now()
      while (performance.now() - start < 2500);
    })
  })
  await reopen()
  await expect
    .poll(() => prompt().locator('p').allInnerTexts())
    .toEqual([...written.slice(0, 2), '    b() // so'])
  await said('say hello to me').waitFor()
  expect(errors).toEqual([])
})

test('a begun prompt stays in its thread: a new thread offers it, and "Undo" returns the pane with it', async () => {
  await prompt().click()
  // Spreading the word passes it letter by letter, while names such as "Backspace" or "Enter" are
  // passed whole as one key.
  await typeByHand(page, ...'half')
  await page.getByRole('button', { name: 'Close pane' }).click()
  await prompt().waitFor({ state: 'hidden' })
  await page.keyboard.press('ControlOrMeta+Shift+A')
  await prompt().waitFor()
  await page.getByRole('button', { name: 'half not sent' }).waitFor()
  await typeByHand(page, 'Backspace', ...'other')
  await expect.poll(() => prompt().innerText()).toBe('other')
  await page.getByRole('button', { name: 'Undo' }).last().click()
  // The pane that came back may not be the only one, so its prompt is found by the text that was
  // left in it.
  const begun = prompt().filter({ hasText: 'half' })
  await begun.click()
  await typeByHand(page, 'End', ...' more', 'Enter')
  await said('half more').waitFor()
  expect(errors).toEqual([])
})

test('a draft keeps its mention, dragged terminal output and pasted picture after a restart', async () => {
  await page.getByRole('treeitem', { name: 'hello' }).click()
  await page.getByRole('button', { name: 'Run script' }).first().click()
  await expect.poll(() => page.locator('.xterm-rows').innerText()).toMatch(/^hi/)
  await page.keyboard.press('ControlOrMeta+Shift+A')
  await prompt().waitFor()
  await page.locator('.xterm-screen').dblclick({ position: { x: 8, y: 8 } })
  await page.locator('[data-test=selection-drag-grip]').dragTo(prompt())
  await page.keyboard.type('and @main')
  await page.getByRole('option', { name: 'main.ts' }).waitFor()
  await page.keyboard.press('Enter')
  await prompt().evaluate(async element => {
    // Draws a picture of 4 by 4 pixels in the page and pastes it as a file, so no picture is
    // needed on disk.
    const canvas = new OffscreenCanvas(4, 4)
    canvas.getContext('2d')!.fillRect(0, 0, 4, 4)
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'shot.png', { type: 'image/png' }))
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await page.getByRole('button', { name: 'Remove shot.png' }).waitFor()
  // A press on the output brings the cursor back from the terminal.
  await page.locator('.xterm-screen').click()
  await prompt().locator('[data-pane-context]').click()
  await page.keyboard.type('see this')
  await expect.poll(() => prompt().innerText()).toContain('see this')
  await reopen()
  await prompt().locator('[data-pane-context]').waitFor()
  await prompt().locator('[data-mention-target="src/main.ts"]').waitFor()
  await page.getByRole('button', { name: 'Open shot.png' }).waitFor()

  await prompt().click()
  await page.keyboard.press('Enter')
  await said('main.ts').waitFor()
  await page
    .locator('[data-ai-transcript]')
    .getByRole('button', { name: /shot.png/ })
    .waitFor()
  expect(errors).toEqual([])
})

test('thread tabs keep their order when another one is selected, and the selected one is scrolled into view', async () => {
  await page.setViewportSize({ width: 960, height: 700 })
  const head = page.locator('[data-pane-id] header').first()
  const tab = (name: string) => head.getByRole('button', { name, exact: true })
  const send = async (text: string) => {
    await prompt().click()
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
    // A thread's tab takes its title from the prompt, so waiting for a tab with that text shows
    // that the prompt has arrived.
    await tab(text).waitFor()
  }
  await send('say one')
  await head.getByRole('button', { name: 'New thread', exact: true }).click()
  await send('say something with a longer name')
  await head.getByRole('button', { name: 'New thread', exact: true }).last().click()
  // Two buttons have this name now: the one that creates threads and the tab of the new, still
  // empty thread.
  await expect.poll(() => tab('New thread').count()).toBe(2)
  await prompt().click()
  await page.keyboard.type('half a sentence that waits')
  const places = () =>
    head.locator('[data-thread-id]').evaluateAll(all => all.map(one => one.getBoundingClientRect().x))
  // Holds the left edges in document order. Selecting another tab gives the unsent one a title
  // from its draft, and even so each tab must stay at its place.
  const before = await places()
  await tab('say one').click()
  await tab('half a sentence that waits').waitFor()
  expect(await places()).toEqual(before)

  await page.setViewportSize({ width: 640, height: 700 })
  await tab('say something with a longer name').click()
  await page.getByRole('tab', { name: 'AI', exact: true }).click()
  const row = page.getByRole('tree').getByText('say one')
  // Archiving a thread and undoing it takes a tab out of the strip and puts it back while another
  // is selected. The selected tab must still be in sight afterwards.
  await row.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive' }).click()
  await tab('say one').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Undo' }).click()
  await tab('say one').waitFor()
  const isSeen = () =>
    tab('say something with a longer name').evaluate(shown => {
      const [inner, outer] = [shown, shown.closest('.tab-indicator-strip')!].map(one =>
        one.getBoundingClientRect(),
      )
      // One pixel of tolerance on both sides allows for fractional widths.
      return inner!.left >= outer!.left - 1 && inner!.right <= outer!.right + 1
    })
  await expect.poll(isSeen).toBe(true)
  expect(errors).toEqual([])
})

test('the list of threads keeps its order while the pointer is in it', async () => {
  const head = page.locator('[data-pane-id] header').first()
  for (const text of ['say one', 'say two', 'say three']) {
    if (text !== 'say one') await head.getByRole('button', { name: 'New thread', exact: true }).last().click()
    await prompt().click()
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
    await head.getByRole('button', { name: text, exact: true }).waitFor()
  }
  await page.getByRole('tab', { name: 'AI', exact: true }).click()
  const rows = page.getByRole('tree').getByRole('treeitem', { name: /^say/ })
  const titles = async () => (await rows.allInnerTexts()).map(text => text.split('\n')[0])
  await expect.poll(titles).toEqual(['say three', 'say two', 'say one'])
  await rows.nth(1).hover()
  const id = await head.getByRole('button', { name: 'say one', exact: true }).getAttribute('data-thread-id')
  // Sent through the bridge, so the pointer doesn't have to leave the list.
  await page.evaluate(
    threadId =>
      window.sidecar!.invoke('send_ai_session_prompt', {
        threadId: threadId!,
        request: { prompt: 'say more' },
      }),
    id,
  )
  const isAnswered = () =>
    page.evaluate(async threadId => {
      const found = (await window.sidecar!.invoke('list_ai_thread_summaries')) as {
        threadId: string
        snippet?: string
      }[]
      return found.find(one => one.threadId === threadId)?.snippet
    }, id)
  // Without this wait the next check could pass simply because the answer hadn't arrived. The
  // oldest thread has now changed, yet the order must hold until the pointer leaves; then "say
  // one" moves to the top.
  await expect.poll(isAnswered).toContain('more')
  expect(await titles()).toEqual(['say three', 'say two', 'say one'])
  await prompt().hover()
  await expect.poll(titles).toEqual(['say one', 'say three', 'say two'])
})

test("text typed at a thread's header goes to its prompt, and shortcuts rename and stop the thread", async () => {
  await prompt().click()
  await page.keyboard.type('long')
  await page.keyboard.press('Enter')
  await said('Step 2').waitFor()
  // A single Escape is answered with a hint about stopping. The shortcut at the end is what has to
  // stop the turn and bring back the send button.
  await page.keyboard.press('Escape')
  await page.getByText('stops the agent').waitFor()
  const head = page.locator('[data-pane-id] header').first()
  await head.click()
  await page.keyboard.type('say on')
  await expect.poll(() => prompt().innerText()).toBe('say on')

  await head.getByRole('button').first().click()
  await page.keyboard.press('F2')
  await page.getByRole('textbox', { name: 'Thread title' }).waitFor()
  await page.keyboard.press('Escape')
  await head.getByRole('button').first().click()
  await page.keyboard.press('ControlOrMeta+.')
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  expect(errors).toEqual([])
})

test('a suggestion of the agent is accepted from the empty prompt', async () => {
  await prompt().click()
  const step = { ask: 'Greet?', actions: [{ label: 'Yes', message: 'say hello there' }] }
  await page.keyboard.insertText(`use suggest_next_step ${JSON.stringify(step)}`)
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: 'Next step' }).waitFor()
  // The prompt is empty after sending, which this shortcut relies on. It sends the message of the
  // action, not its label, and the agent answers "hello there".
  await prompt().press('ControlOrMeta+Enter')
  await page.getByText('hello there', { exact: true }).waitFor()
  expect(errors).toEqual([])
})

test("a thread is switched to another agent's model by keyboard, and continues with it", async () => {
  await prompt().click()
  await page.keyboard.type('say hello')
  await page.keyboard.press('Enter')
  await page.locator('[data-ai-transcript]').getByText('Scripted agent').waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await page.keyboard.press('ControlOrMeta+Shift+M')
  await page.getByRole('option', { name: 'Second agent/Large' }).waitFor()
  await page.keyboard.type('second large')
  // The first Enter only asks for a confirmation and the second switches. The typing that follows
  // needs no click, so the focus must be back in the prompt.
  await page.keyboard.press('Enter')
  await page.getByText('Enter again to switch to Second agent').waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('say goodbye')
  await page.keyboard.press('Enter')
  await page.locator('[data-ai-transcript]').getByText('Second agent').waitFor()
  await said('goodbye').waitFor()
  expect(errors).toEqual([])
})

test('a question of the assistant that the settings hide is told, and shown by a press', async () => {
  const threadId = (await page.locator('div[data-thread-id]').getAttribute('data-thread-id'))!
  await page.getByRole('button', { name: 'Settings' }).first().click()
  await page.getByRole('heading', { name: 'General', exact: true }).waitFor()
  // The settings are open in front of the thread, so the prompt goes through the bridge, with the
  // thread id that was read before they were opened.
  await page.evaluate(async id => {
    const bridge = window.sidecar!
    const { data } = (await bridge.invoke('get_app_state')) as { data: { projects: { id: string }[] } }
    const script = `${data.projects[0]!.id}:make::hello`
    // There are two levels of JSON: the request with its script id becomes a string inside the
    // arguments of ask_orvo, so its quotes are escaped a second time.
    const request = `use run_script ${JSON.stringify({ script_id: script })}`
    const prompt = `use ask_orvo ${JSON.stringify({ request })}`
    await bridge.invoke('send_ai_session_prompt', { threadId: id, request: { prompt } })
  }, threadId)
  const show = page.getByRole('button', { name: 'Show', exact: true })
  await show.click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Run' }).click()
  await show.waitFor({ state: 'detached' })
  await said('Ran script').waitFor()
  expect(errors).toEqual([])
})
