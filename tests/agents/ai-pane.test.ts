import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '20' }
let app: OpenApp
let page: Page
let project: string
const errors: string[] = []
const second = {
  id: 'custom-second',
  name: 'Second agent',
  command: process.execPath,
  args: [env.ORVO_SCRIPTED_AGENT],
  env: {},
  icon: null,
}

async function open(folder: string): Promise<void> {
  app = await openApp({ folder, env })
  page = app.page
  page.on('pageerror', error => errors.push(error.message))
}
beforeEach(async () => {
  const folder = makeTestFolder()
  project = join(folder, 'home', 'shop')
  mkdirSync(join(project, 'src'), { recursive: true })
  writeFileSync(join(project, 'Makefile'), 'hello:\n\t@echo hi\n')
  writeFileSync(join(project, 'src', 'main.ts'), 'export {}\n')
  errors.length = 0
  await open(folder)
  await page.evaluate(async second => {
    const { settings } = (await window.sidecar!.invoke('get_app_state')) as { settings: object }
    await window.sidecar!.invoke('save_settings', {
      settings: { ...settings, defaultAiProvider: 'scripted', customAgents: [second] },
    })
  }, second)
  await page.getByRole('tab', { name: 'Scripts' }).click()
  await page.getByRole('button', { name: 'Add project' }).first().click()
  await page.getByRole('button', { name: 'Open folder' }).click()
  await page.getByLabel('Folder').fill(project)
  await page.keyboard.press('Enter')
  await page.getByRole('treeitem', { name: 'hello' }).waitFor()
  await page.getByRole('button', { name: 'Quick pane types' }).first().click()
  await page.getByRole('menuitem', { name: 'AI agent' }).click()
  await prompt().waitFor()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

const prompt = () => page.getByRole('textbox', { name: 'Prompt' })

test('a prompt with a file goes to the agent, which asks before it writes, and its edit can be undone', async () => {
  await prompt().click()
  await page.keyboard.type('edit notes.md about @main')
  await page.getByRole('option', { name: 'main.ts' }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Allow', exact: false }).first().click()
  await expect.poll(() => readFileSync(join(project, 'notes.md'), 'utf8')).toContain('@src/main.ts')
  // Who has answered goes on writing.
  await page.keyboard.type('thanks')
  await expect.poll(() => prompt().innerText()).toBe('thanks')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => page.getByText('Reverted').count()).toBeGreaterThan(0)
  expect(errors).toEqual([])
})

const said = (text: string) => page.locator('[data-ai-transcript]').getByText(text).first()

test('what was said and what was being written are there again after a restart', async () => {
  await prompt().click()
  await page.keyboard.type('say hello to me')
  await page.keyboard.press('Enter')
  await said('say hello to me').waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await prompt().click()
  await page.keyboard.type('next: ')
  await prompt().evaluate(element => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'if (a) {\n\n    b()')
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  const written = ['next: if (a) {', '\n', '    b()']
  // Not even the last letter is lost.
  await page.reload()
  await expect.poll(() => prompt().locator('p').allInnerTexts()).toEqual(written)
  await prompt().click()
  await page.keyboard.press('ControlOrMeta+End')
  await page.keyboard.type(' // so')
  // Nor on a machine that has much else to do.
  await page.evaluate(() => {
    setTimeout(() => {
      const start = performance.now()
      while (performance.now() - start < 2500);
    })
  })
  await app.quit()
  await open(app.folder)
  await expect
    .poll(() => prompt().locator('p').allInnerTexts())
    .toEqual([...written.slice(0, 2), '    b() // so'])
  await said('say hello to me').waitFor()
  expect(errors).toEqual([])
})

test('by keys alone a prompt that ended in a mention is sent again, and a second thread opens beside it', async () => {
  await prompt().click()
  await page.keyboard.type('say @main')
  await page.getByRole('option', { name: 'main.ts' }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  const sent = page.locator('[data-ai-transcript]').getByText('@src/main.ts', { exact: true })
  await expect.poll(() => sent.count()).toBe(1)
  await page.keyboard.press('ArrowUp')
  // It is the mention again, not its text alone.
  await prompt().locator('[contenteditable="false"]').getByText('main.ts').waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => prompt().innerText()).toBe('\n')

  await page.keyboard.press('Escape')
  await page.keyboard.type('next')
  await expect.poll(() => prompt().innerText()).toBe('next')
  await page.keyboard.press('ControlOrMeta+A')
  await page.keyboard.type('edit notes.md by keys')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Allow', exact: false }).first().waitFor()
  await page.waitForTimeout(500)
  // From the empty prompt, Escape leads to what is asked and back, and rejects nothing.
  const request = page.getByRole('region', { name: 'Edit a file' })
  await page.keyboard.press('Escape')
  await request.and(page.locator(':focus')).waitFor()
  await page.waitForTimeout(500)
  await page.keyboard.press('Escape')
  await prompt().and(page.locator(':focus')).waitFor()
  await page.keyboard.press('ControlOrMeta+Shift+Y')
  await request.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('1')
  await expect.poll(() => existsSync(join(project, 'notes.md'))).toBe(true)
  // The keyboard comes back to the prompt, which Escape then leaves.
  await prompt().and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('ControlOrMeta+Shift+A')
  await expect.poll(() => prompt().count()).toBe(2)

  // Who was called away from another pane is back in their sentence once they have allowed it.
  await prompt().nth(0).click()
  await page.keyboard.type('edit notes.md once more')
  await page.keyboard.press('Enter')
  const other = prompt().nth(1)
  await other.click()
  await page.keyboard.type('half a ')
  await request.waitFor()
  await page.waitForTimeout(500)
  await page.keyboard.press('ControlOrMeta+Shift+Y')
  await request.and(page.locator(':focus')).waitFor()
  await page.keyboard.type('1sentence')
  await expect.poll(() => other.innerText()).toBe('half a sentence')

  // So they are if they refuse it.
  await prompt().nth(0).click()
  await page.keyboard.type('edit notes.md yet again')
  await page.keyboard.press('Enter')
  await other.click()
  await request.waitFor()
  await page.waitForTimeout(500)
  await page.keyboard.press('ControlOrMeta+Shift+Y')
  await request.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('3')
  await other.and(page.locator(':focus')).waitFor()

  // The key that leads from pane to pane leads to the prompt: a number that begins a sentence answers nothing.
  await prompt().nth(0).click()
  await page.keyboard.type('edit notes.md again')
  await page.keyboard.press('Enter')
  await other.click()
  await request.waitFor()
  await page.waitForTimeout(2000)
  await page.keyboard.press('Alt+ArrowLeft')
  await page.waitForTimeout(2000)
  await page.keyboard.type('3 mugs')
  await expect.poll(() => prompt().nth(0).innerText()).toBe('3 mugs')
  expect(await request.isVisible()).toBe(true)
  expect(errors).toEqual([])
})

test('a draft keeps its mention, what was dragged from a terminal and a pasted picture over a restart', async () => {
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
    const canvas = new OffscreenCanvas(4, 4)
    canvas.getContext('2d')!.fillRect(0, 0, 4, 4)
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'shot.png', { type: 'image/png' }))
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await page.getByRole('button', { name: 'Remove shot.png' }).waitFor()
  await page.waitForTimeout(600)
  await app.quit()
  await open(app.folder)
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

test('prompts that wait are changed and sent at once, and a turn that asks something can be stopped', async () => {
  await prompt().click()
  await page.keyboard.type('long')
  await page.keyboard.press('Enter')
  await said('Step 2').waitFor()
  async function queueByMouse(): Promise<void> {
    await page.getByRole('button', { name: 'Steer' }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Queue for after the current turn' }).click()
  }
  for (const [text, queue] of [
    ['say first', queueByMouse],
    ['say second', () => page.keyboard.press('ControlOrMeta+Enter')],
  ] as const) {
    await page.keyboard.type(text)
    await queue()
    await page.getByRole('button', { name: 'Edit queued message' }).getByText(text).waitFor()
  }
  const waiting = () => page.getByRole('button', { name: 'Edit queued message' }).allInnerTexts()
  await page.getByRole('button', { name: 'Move queued message' }).last().press('ArrowUp')
  await expect.poll(waiting).toEqual(['say second', 'say first'])
  await page.keyboard.press('ArrowDown')
  await expect.poll(waiting).toEqual(['say first', 'say second'])
  await page.getByRole('button', { name: 'Edit queued message' }).first().click()
  await page.keyboard.type(' of all @main')
  await page.getByRole('option', { name: 'main.ts' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Send now' }).first().click()
  await said('Steered').waitFor()
  await said('first of all @src/main.ts').waitFor()
  await page.getByRole('region', { name: 'Queued prompts' }).waitFor({ state: 'detached' })

  await prompt().click()
  await page.keyboard.type('edit notes.md')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Allow', exact: false }).first().waitFor()
  await prompt().click()
  await page.keyboard.press('ControlOrMeta+.')
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await page.keyboard.type('another way')
  await expect.poll(() => prompt().innerText()).toBe('another way')

  await prompt().fill('long')
  await page.getByRole('button', { name: 'Send message' }).click()
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await page.keyboard.type('say on I go')
  await expect.poll(() => prompt().innerText()).toBe('say on I go')
  await page.keyboard.press('Enter')
  await said('on I go').waitFor()
  expect(errors).toEqual([])
})

test('what a stop held back goes on in its order, and what is changed there is not lost by a key', async () => {
  await prompt().click()
  await page.keyboard.type('long')
  await page.keyboard.press('Enter')
  await said('Step 2').waitFor()
  for (const text of ['long 400', 'say second']) {
    await page.keyboard.type(text)
    await page.keyboard.press('ControlOrMeta+Enter')
    await page.getByRole('button', { name: 'Edit queued message' }).getByText(text).waitFor()
  }
  await page.keyboard.press('ControlOrMeta+.')
  await page.getByText('Not sent', { exact: true }).nth(1).waitFor()

  await page.getByRole('button', { name: 'Edit queued message' }).last().click()
  const changed = page.getByRole('textbox', { name: 'Queued message' })
  await changed.and(page.locator(':focus')).waitFor()
  await page.keyboard.type(' of')
  await page.keyboard.press('Escape')
  await page.getByText('Discard changes?').waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.type(' all')
  // Nor when the window closes over it.
  await page.reload()
  await page.getByText('Change not saved').waitFor()
  await page.getByRole('button', { name: 'Edit queued message' }).last().click()
  await changed.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('ControlOrMeta+Enter')
  await changed.waitFor({ state: 'detached' })
  expect(await page.getByText('Change not saved').count()).toBe(0)

  await page.getByRole('button', { name: 'Send now' }).first().click()
  await said('second of all').waitFor()
  await said('Step 400').waitFor()
  expect(await said('Steered').count()).toBe(0)
  expect(errors).toEqual([])
})

test('a queued message whose turn comes while it is changed goes out as it is saved', async () => {
  await prompt().click()
  await page.keyboard.type('long 600')
  await page.keyboard.press('Enter')
  await said('Step 2').waitFor()
  await page.keyboard.type('say second')
  await page.keyboard.press('ControlOrMeta+Enter')
  await page.getByRole('button', { name: 'Edit queued message' }).waitFor()
  await page.keyboard.press('ArrowUp')
  const changed = page.getByRole('textbox', { name: 'Queued message' })
  await changed.and(page.locator(':focus')).waitFor()
  await page.keyboard.type(' of')
  await page.getByText('Its turn has come').waitFor()
  await page.keyboard.type(' all', { delay: 150 })
  await page.keyboard.press('ControlOrMeta+Enter')
  await changed.waitFor({ state: 'detached' })
  await said('second of all').waitFor()
  expect(errors).toEqual([])
})

test('a message that Stop has held back is said in the prompt, and an arrow and Enter send it once', async () => {
  await prompt().click()
  await page.keyboard.type('long 600')
  await page.keyboard.press('Enter')
  await said('Step 2').waitFor()
  await page.keyboard.type('say it onc')
  await page.keyboard.press('Enter')
  await said('After this step').waitFor()
  const changed = page.getByRole('textbox', { name: 'Steer text' })
  await page.keyboard.press('ArrowUp')
  await changed.and(page.locator(':focus')).waitFor()
  await page.keyboard.type('e')
  await page.keyboard.press('Enter')
  await prompt().and(page.locator(':focus')).waitFor()
  await page.keyboard.press('ControlOrMeta+.')
  await page.getByText('sends what waits above').waitFor()
  await page.keyboard.press('ArrowUp')
  await changed.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Enter')
  // The message and its answer.
  const all = page.locator('[data-ai-transcript]').getByText('it once')
  await all.nth(1).waitFor()
  await page.waitForTimeout(300)
  expect(await all.count()).toBe(2)
  expect(errors).toEqual([])
})

test('the tabs of threads stay where they are when another is shown, which is seen whatever comes back beside it', async () => {
  await page.setViewportSize({ width: 960, height: 700 })
  const head = page.locator('[data-pane-id] header').first()
  const tab = (name: string) => head.getByRole('button', { name, exact: true })
  const send = async (text: string) => {
    await prompt().click()
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
    await tab(text).waitFor()
  }
  await send('say one')
  await head.getByRole('button', { name: 'New thread', exact: true }).click()
  await send('say something with a longer name')
  await head.getByRole('button', { name: 'New thread', exact: true }).last().click()
  await expect.poll(() => tab('New thread').count()).toBe(2)
  await prompt().click()
  await page.keyboard.type('half a sentence that waits')
  const places = () =>
    head.locator('[data-thread-id]').evaluateAll(all => all.map(one => one.getBoundingClientRect().x))
  const before = await places()
  await tab('say one').click()
  await tab('half a sentence that waits').waitFor()
  expect(await places()).toEqual(before)

  await page.setViewportSize({ width: 640, height: 700 })
  await tab('say something with a longer name').click()
  await page.getByRole('tab', { name: 'AI', exact: true }).click()
  const row = page.getByRole('tree').getByText('say one')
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
      return inner!.left >= outer!.left - 1 && inner!.right <= outer!.right + 1
    })
  await expect.poll(isSeen).toBe(true)
  expect(errors).toEqual([])
})

test('at the head of a thread words go to its prompt, and its keys name and stop it', async () => {
  await prompt().click()
  await page.keyboard.type('long')
  await page.keyboard.press('Enter')
  await said('Step 2').waitFor()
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

test('a question leaves the keyboard to whoever writes or has just sent something, and keeps its answers', async () => {
  await prompt().click()
  await page.keyboard.type('long 60')
  await page.keyboard.press('Enter')
  await said('Step 1').waitFor()
  await page.keyboard.type('ask')
  await page.keyboard.press('ControlOrMeta+Enter')
  await page.keyboard.type('say 1')
  const question = page.getByRole('region', { name: 'Before I begin' })
  await question.waitFor()
  await page.keyboard.type('2 lines')
  await expect.poll(() => prompt().innerText()).toBe('say 12 lines')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Edit queued message' }).getByText('say 12 lines').waitFor()
  await page.keyboard.type('2 more')
  await expect.poll(() => prompt().innerText()).toBe('2 more')
  await page.waitForTimeout(500)
  await page.keyboard.press('ControlOrMeta+Shift+Y')
  await page.keyboard.press('2')
  const count = page.getByRole('spinbutton', { name: 'How many?' })
  await count.waitFor()
  // A press beside the field takes the keyboard from it.
  await question.getByRole('heading').click()
  await page.waitForTimeout(500)
  await page.keyboard.press('4')
  expect(await count.inputValue()).toBe('4')
  await page.waitForTimeout(500)
  await page.keyboard.press('Escape')
  await prompt().and(page.locator(':focus')).waitFor()
  await question.getByRole('button', { name: 'Next', exact: true }).click()
  await question.getByRole('textbox', { name: 'Anything else?' }).click()
  await page.keyboard.type('with stars')
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.type('and moons')
  await page.keyboard.press('Enter')
  const answers = said('You said: accept')
  await expect.poll(() => answers.innerText()).toContain('"color":"blue"')
  expect(await answers.innerText()).toContain('"count":4')
  expect(await answers.innerText()).toContain('"note":"with stars\\nand moons"')
  expect(errors).toEqual([])
})

test('what is typed as a request comes neither grants nor declines it', async () => {
  const allow = page.getByRole('button', { name: 'Allow', exact: false }).first()
  await prompt().click()
  await page.keyboard.type('long 60')
  await page.keyboard.press('Enter')
  await said('Step 1').waitFor()
  await page.keyboard.type('edit notes.md')
  await page.keyboard.press('ControlOrMeta+Enter')
  await page.keyboard.type('say 10 lines')
  await allow.waitFor()
  const send = (does: string) => page.getByRole('button', { name: `Send message: ${does}`, exact: true })
  await send('Queue').waitFor()
  const hint = page.getByText('or type below to redirect')
  await expect.poll(() => hint.isVisible()).toBe(false)
  await page.keyboard.press('Enter')
  const queued = page.getByRole('button', { name: 'Edit queued message' })
  await queued.getByText('say 10 lines').waitFor()
  // With an empty prompt, a digit is the beginning of a text.
  await page.keyboard.type('1')
  await expect.poll(() => prompt().innerText()).toBe('1')
  await send('Allow').waitFor()
  expect([await allow.isVisible(), existsSync(join(project, 'notes.md'))]).toEqual([true, false])
  await page.keyboard.press('Enter')
  await expect.poll(() => existsSync(join(project, 'notes.md'))).toBe(true)
  await page.locator('[data-ai-transcript]').getByText('10 lines', { exact: true }).waitFor()
  expect(errors).toEqual([])
})

test('what steers an agent waits while it is changed, also past the end of the turn', async () => {
  await prompt().click()
  await page.keyboard.type('long 600')
  await page.keyboard.press('Enter')
  await said('Step 2').waitFor()
  await page.keyboard.type('say one')
  await page.keyboard.press('Enter')
  await page.getByText('say one', { exact: true }).hover()
  await page.getByRole('button', { name: 'Edit steer' }).press('Enter')
  await page.getByRole('textbox', { name: 'Steer text' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type(' and ')
  await page.getByText('Sent when you are done').waitFor()
  await page.keyboard.type('two')
  await page.keyboard.press('Enter')
  await page.locator('[data-ai-transcript]').getByText('one and two', { exact: true }).waitFor()
  expect(errors).toEqual([])
})

test('what an agent proposes is accepted from the empty prompt', async () => {
  await prompt().click()
  const step = { ask: 'Greet?', actions: [{ label: 'Yes', message: 'say hello there' }] }
  await page.keyboard.insertText(`use suggest_next_step ${JSON.stringify(step)}`)
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: 'Next step' }).waitFor()
  await prompt().press('ControlOrMeta+Enter')
  await page.getByText('hello there', { exact: true }).waitFor()
  expect(errors).toEqual([])
})

test('the keyboard alone gives a thread to a model of another agent, which goes on with it', async () => {
  await prompt().click()
  await page.keyboard.type('say hello')
  await page.keyboard.press('Enter')
  await page.locator('[data-ai-transcript]').getByText('Scripted agent').waitFor()
  await page.getByRole('button', { name: 'Send message' }).waitFor()
  await page.keyboard.press('ControlOrMeta+Shift+M')
  await page.getByRole('option', { name: 'Second agent/Large' }).waitFor()
  await page.keyboard.type('second large')
  await page.keyboard.press('Enter')
  await page.getByText('Enter again to switch to Second agent').waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('say goodbye')
  await page.keyboard.press('Enter')
  await page.locator('[data-ai-transcript]').getByText('Second agent').waitFor()
  await said('goodbye').waitFor()
  expect(errors).toEqual([])
})
