/*
 * Drives the app's window through Playwright to check what becomes of text that was typed but not
 * saved. The first test follows the command of an automation through closing its view, a reload
 * and a restart on the same folder, and compares the editor's text with the stored automation
 * along the way. The second checks that a reload asks before it drops a half-filled form. Both
 * tests quit the app before they remove its folder, in `finally`, so this also happens after a
 * failed step.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createAutomationNode, newAutomation } from '@shared/automations/new-automation.ts'
import type { Automation } from '@shared/automations/records.ts'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

test('a command left half written in a scheduled automation is there again, and runs only once it is saved', async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project)
  writeFileSync(join(project, 'Makefile'), 'hello:\n\t@echo hi\n')
  let app = await openApp({ folder, projects: [project] })
  const field = () => app.page.getByRole('textbox', { name: 'Command' })
  // Answers null when the editor isn't on the page. Without the count, `innerText` would wait for
  // the field until it times out.
  const command = async () => ((await field().count()) ? (await field().innerText()).trim() : null)
  const unsaved = () => app.page.getByText('What you wrote here last is not saved yet')
  // Reads the command from the app's state instead of the editor, which tells a draft from a saved
  // value. Index 1 is the shell command, as the graph below puts the trigger at index 0.
  const stored = () =>
    app.page.evaluate(async () => {
      const { data } = (await window.sidecar!.invoke('get_app_state')) as {
        data: { automations: Automation[] }
      }
      return data.automations.find(({ name }) => name === 'Nightly')!.graph.nodes[1]!.data.command
    })
  async function show(): Promise<void> {
    await app.page.locator('.vue-flow__node', { hasText: 'Run shell command' }).click()
    await field().waitFor()
  }
  try {
    const nightly = newAutomation(`id:${project}`, 'Nightly')
    nightly.graph.nodes = [
      createAutomationNode('cronTrigger', { x: 80, y: 120 }),
      createAutomationNode('runShellCommandAction', { x: 360, y: 120 }),
    ]
    nightly.graph.edges = []
    await app.page.evaluate(async automation => {
      const { data } = (await window.sidecar!.invoke('get_app_state')) as {
        data: { projects: { id: string }[] }
      }
      // Overwrites the id that was built from the path with the one the app gave to its first
      // project.
      automation.projectId = data.projects[0]!.id
      await window.sidecar!.invoke('add_automation', { automation })
    }, nightly)
    await app.page.reload()
    await app.page.getByRole('tab', { name: 'Automations' }).click()
    await app.page.getByRole('treeitem', { name: 'Nightly' }).click()
    await show()
    await field().click()
    // Spreading the string passes one key per argument, here nine of them.
    await typeByHand(app.page, ...'rm -r old')
    await typeByHand(app.page, 'ControlOrMeta+w')
    await field().waitFor({ state: 'detached' })

    await app.page.getByRole('treeitem', { name: 'Nightly' }).click()
    await unsaved().waitFor()
    await show()
    expect(await command()).toBe('rm -r old')
    await field().click()
    // `End` moves the caret behind `old`, so two more keys make it `older`. The changed text shows
    // that an edit of a restored draft is kept as well.
    await typeByHand(app.page, 'End', ...'er')
    await app.page.reload()
    await unsaved().waitFor()
    expect(await stored()).not.toContain('rm')
    await app.quit()
    // The second start gets no `projects`, so it depends on what the first one left in the folder.
    // The helpers read `app` on each call and therefore follow it to the new window.
    app = await openApp({ folder })
    await unsaved().waitFor()
    await show()
    expect(await command()).toBe('rm -r older')
    await app.page.getByRole('button', { name: 'Save', exact: true }).click()
    await unsaved().waitFor({ state: 'detached' })
    expect(await stored()).toBe('rm -r older')
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})

test('reloading the window asks first if that would lose what was written', async () => {
  const app = await openApp()
  const { page } = app
  try {
    await page.getByRole('button', { name: 'Settings' }).first().click()
    await page.getByRole('button', { name: 'Agents', exact: true }).click()
    await page.getByRole('button', { name: 'New agent' }).click()
    await page.getByRole('button', { name: 'Blank' }).click()
    const description = page.getByRole('textbox', { name: 'Description' })
    await description.click()
    // The reload shortcut comes right after the last letter, in the same call, so the text is as
    // fresh as it can be when the question appears.
    await typeByHand(page, ...'Half a', 'Shift+F5')
    await page
      .getByRole('dialog', { name: 'Reload the window?' })
      .getByRole('button', { name: 'Cancel' })
      .click()
    expect(await description.inputValue()).toBe('Half a')
  } finally {
    await app.quit()
    await removeFolder(app.folder)
  }
})
