import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { AppData } from '@shared/contract/workspace.ts'
import { expect, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

test('an automation is created, runs, and is restored after a restart', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  let app = await openApp({ folder })
  const node = (text: string) => app.page.locator('.vue-flow__node', { hasText: text })
  try {
    const { page } = app
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await page.getByRole('button', { name: 'Add project' }).first().click()
    await page.getByRole('button', { name: 'Open folder' }).click()
    await page.getByLabel('Folder').fill(path)
    await page.keyboard.press('Enter')
    await page.getByRole('treeitem', { name: 'hello' }).waitFor()
    await page.getByRole('tab', { name: 'Automations' }).click()
    await page.getByRole('button', { name: /^(Create automation|New automation for shop)$/ }).click()

    await node('Run script').click()
    await page.keyboard.press('Delete')
    await expect.poll(() => node('Run script').count()).toBe(0)
    await page.getByRole('button', { name: 'Add automation node' }).click()
    await page.getByPlaceholder('Add automation node...').fill('run shell command')
    await page.keyboard.press('Enter')
    await page.getByRole('textbox', { name: 'Command' }).fill('echo made > made')
    const from = node('Manual trigger').locator('.vue-flow__handle.source')
    await from.dragTo(node('Run shell command').locator('.vue-flow__handle.target'))
    await expect.poll(() => page.locator('.vue-flow__edge').count()).toBe(1)

    // Selecting the trigger doesn't run it.
    await node('Manual trigger').click()
    await page.getByRole('textbox', { name: 'Label' }).waitFor()
    expect(await node('Run shell command').getByText('Done').count()).toBe(0)
    // A press during which the mouse moves a little selects a step, and a dragged step stays under the pointer.
    const place = async () => (await node('Run shell command').boundingBox())!
    const before = await place()
    await page.mouse.move(before.x + 30, before.y + 20)
    await page.mouse.down()
    await page.mouse.move(before.x + 38, before.y + 20, { steps: 4 })
    await page.mouse.up()
    await page.getByRole('textbox', { name: 'Command' }).waitFor()
    const slipped = await place()
    await page.mouse.down()
    await page.mouse.move(before.x + 98, before.y + 20, { steps: 60 })
    await page.mouse.up()
    expect((await place()).x - slipped.x).toBeGreaterThan(55)

    await page.getByRole('button', { name: 'Run Manual trigger' }).click()
    await node('Run shell command').getByText('Done').waitFor()
    expect(existsSync(join(path, 'made'))).toBe(true)

    await app.quit()
    app = await openApp({ folder })
    await node('Run shell command').click()
    await app.page.getByRole('option', { name: /^Run / }).waitFor()
    await app.page.getByRole('radio', { name: 'Configure' }).click()
    const command = app.page.getByRole('textbox', { name: 'Command' })
    await expect.poll(() => command.textContent()).toBe('echo made > made')
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})

test('what an automation has reported is in the inbox after a restart, and leads to its run', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  let app = await openApp({ folder, projects: [path] })
  const invoke = (name: string, payload?: unknown) =>
    app.page.evaluate(([command, sent]) => window.sidecar!.invoke(command as never, sent as never), [
      name,
      payload,
    ] as const) as Promise<unknown>
  const runs = () => app.page.getByRole('listbox', { name: 'Recent runs' }).getByRole('option')
  const isOlderShown = () => expect.poll(() => runs().nth(1).getAttribute('aria-selected')).toBe('true')
  try {
    const { data } = (await invoke('get_app_state')) as { data: AppData }
    const trigger = createAutomationNode('manualTrigger', { x: 0, y: 0 }, 'start')
    const tell = createAutomationNode('sendNotificationAction', { x: 260, y: 0 }, 'tell')
    // The first run reports "Backup 1", the second one "Backup 2".
    const count = createAutomationNode('readShellOutputAction', { x: 130, y: 0 }, 'count')
    Object.assign(count.data, { command: 'echo >> runs; wc -l < runs', outputVariable: 'count' })
    Object.assign(tell.data, { title: 'Backup {{ count.stdout }}' })
    const edges = [
      { id: 'one', source: 'start', sourceHandle: null, target: 'count' },
      { id: 'two', source: 'count', sourceHandle: null, target: 'tell' },
    ]
    const graph = { nodes: [trigger, count, tell], edges, viewport: null }
    const projectId = data.projects[0]!.id
    const automation = { id: 'a', projectId, name: 'Nightly', enabled: true, graph, updatedAt: '' }
    await invoke('add_automation', { automation })
    for (const told of [1, 2]) {
      await invoke('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'start', focus: false })
      await expect.poll(() => invoke('list_automation_notifications')).toHaveLength(told)
    }
    await app.quit()

    app = await openApp({ folder })
    const { page } = app
    await page
      .getByRole('button', { name: /^Inbox/ })
      .first()
      .click()
    await page.getByRole('button', { name: 'Show 2 updates' }).click()
    await page.locator('[data-inbox-key]', { hasText: 'Backup 1' }).click()
    await isOlderShown()
    await page.keyboard.press('Enter')
    await page.getByRole('tab', { name: 'Nightly' }).waitFor()
    await isOlderShown()
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})
