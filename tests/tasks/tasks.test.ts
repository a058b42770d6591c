import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { makeTestFolder, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

test('tasks are created, sorted by dragging, deleted and restored, and are kept after a restart', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  let app = await openApp({ folder })
  const card = (title: string) => app.page.getByRole('group', { name: title })
  const order = () =>
    app.page
      .locator('[data-task-column=backlog] [data-task-card]')
      .evaluateAll(cards => cards.map(one => one.getAttribute('aria-label')))
  try {
    const { page } = app
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await page.getByRole('button', { name: 'Add project' }).first().click()
    await page.getByRole('button', { name: 'Open folder' }).click()
    await page.getByLabel('Folder').fill(path)
    await page.keyboard.press('Enter')
    await page.getByRole('treeitem', { name: 'hello' }).waitFor()
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox').fill('view all tasks')
    await page.getByRole('option', { name: 'View all tasks shop' }).click()
    for (const title of ['First', 'Second', 'Third']) {
      await page.getByRole('button', { name: 'New task', exact: true }).click()
      await page.getByPlaceholder('Title').fill(title)
      await page.keyboard.press('Control+Enter')
      await page.getByText(title, { exact: true }).waitFor()
    }
    await expect.poll(order).toEqual(['#1 First', '#2 Second', '#3 Third'])
    await card('#3 Third').dragTo(card('#1 First'), { targetPosition: { x: 40, y: 3 } })
    await expect.poll(order).toEqual(['#3 Third', '#1 First', '#2 Second'])

    // Deleting asks again the second time.
    for (let time = 0; time < 2; time++) {
      await card('#1 First').focus()
      await page.keyboard.press('ArrowDown')
      await page.keyboard.press('Shift+F10')
      await page.getByRole('menuitem', { name: 'Delete…' }).click()
      await page.getByRole('button', { name: 'Delete', exact: true }).click()
      await expect.poll(order).toEqual(['#3 Third', '#1 First'])
      await page.getByRole('button', { name: 'Undo' }).click()
      await expect.poll(order).toEqual(['#3 Third', '#1 First', '#2 Second'])
    }

    await app.quit()
    app = await openApp({ folder })
    await expect.poll(order).toEqual(['#3 Third', '#1 First', '#2 Second'])

    await card('#1 First').click()
    // Ctrl+N creates a task instead of a thread.
    await app.page.getByRole('textbox', { name: /Leave a comment/ }).press('Control+n')
    await app.page.getByPlaceholder('Title').press('Escape')
    // An agent changes the task while the person edits it.
    const changeElsewhere = (command: string, change: object) =>
      app.page.evaluate(
        async ([name, payload]) => {
          const invoke = (command: string, payload?: object) => window.sidecar!.invoke(command, payload)
          const { data } = (await invoke('get_app_state')) as { data: { projects: { id: string }[] } }
          const tasks = await invoke('list_tasks', { projectId: data.projects[0]!.id })
          const { id } = (tasks as { id: string; number: number }[]).find(({ number }) => number === 1)!
          await invoke(name, { taskId: id, ...payload })
        },
        [command, change] as const,
      )
    await app.page.getByRole('button', { name: 'Edit title' }).click()
    await changeElsewhere('update_task', { patch: { title: 'First of all' } })
    await app.page.getByText('#1 First of all').first().waitFor()
    // The unchanged title field doesn't overwrite the new title.
    await app.page.keyboard.press('Enter')
    await app.page.getByRole('heading', { name: 'First of all' }).waitFor()
    await app.page.getByLabel('Edit parent').click()
    await app.page.getByRole('option', { name: '#2 Second' }).click()
    await app.page.getByLabel('Task properties').getByRole('button', { name: '#2 Second' }).waitFor()
    await app.page.getByRole('button', { name: 'Edit plan' }).click()
    await app.page.keyboard.type('Mine')
    await changeElsewhere('update_task_plan', { markdown: 'Theirs' })
    await app.page.keyboard.press('Control+Enter')
    await app.page.getByRole('button', { name: 'Show both' }).click()
    await app.page.getByRole('button', { name: 'Save', exact: true }).click()
    for (const text of ['Mine', 'Theirs'])
      await app.page.getByRole('paragraph').getByText(text, { exact: true }).waitFor()
    await app.page.getByRole('button', { name: 'Edit plan' }).click()
    await app.page.keyboard.press('Control+a')
    await app.page.keyboard.type('х')
    await app.page.keyboard.press('Control+Enter')
    await app.page.getByText('Replaced the plan', { exact: true }).waitFor()
    await app.page.getByRole('button', { name: 'Undo', exact: true }).click()
    await app.page.getByRole('paragraph').getByText('Theirs', { exact: true }).waitFor()

    await app.page.getByRole('button', { name: 'Link pull request' }).click()
    await app.page.getByLabel('Pull request to link').fill('acme/shop#12')
    await app.page.keyboard.press('Enter')
    await app.page.getByText('linked pull request acme/shop#12').waitFor()
    await app.page.getByRole('button', { name: 'Unlink acme/shop#12' }).click()
    await app.page.getByRole('button', { name: 'acme/shop#12', exact: true }).waitFor({ state: 'detached' })
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})

test('agents plan, implement and review a task, fix selected findings, and the work gets a branch', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  writeFileSync(join(folder, 'home', '.gitconfig'), '[user]\nname=Jane\nemail=jane@example.com\n')
  const git = (...args: string[]) =>
    execFileSync('git', args, {
      cwd: path,
      encoding: 'utf8',
      env: { ...process.env, HOME: join(folder, 'home') },
    })
  git('init', '-q', '-b', 'main')
  git('add', '.')
  git('commit', '-qm', 'first')
  const env = {
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '10',
  }
  const tasks = { postCompletionAction: 'createBranch', generateReviewRecap: false }
  const settings = { defaultAiProvider: 'scripted', tasks } as unknown as AppSettings
  const app = await openApp({ folder, env, settings })
  const { page } = app
  // Excludes the board, which is covered by the task.
  const press = (name: string) =>
    page.getByRole('button', { name, exact: true }).and(page.locator(':not([inert] *)')).first().click()
  try {
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await press('Add project')
    await page.getByRole('button', { name: 'Open folder' }).click()
    await page.getByLabel('Folder').fill(path)
    await page.keyboard.press('Enter')
    await page.getByRole('treeitem', { name: 'hello' }).waitFor()
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox').fill('view all tasks')
    await page.getByRole('option', { name: 'View all tasks shop' }).click()
    await press('New task')
    await page.getByPlaceholder('Title').fill('Write notes')
    await page.keyboard.press('Control+Enter')
    await press('Open task')
    await page.getByRole('heading', { name: 'Write notes' }).waitFor()
    await page.evaluate(async () => {
      const { data } = (await window.sidecar!.invoke('get_app_state')) as {
        data: { projects: { id: string }[] }
      }
      const projectId = data.projects[0]!.id
      const [task] = (await window.sidecar!.invoke('list_tasks', { projectId })) as { id: string }[]
      const move = { taskId: task!.id, status: 'todo', beforeTaskId: null, afterTaskId: null }
      await window.sidecar!.invoke('move_task', move)
    })
    // The task needs a worktree, and git makes none before the person trusts the repository.
    await press('Trust')

    await page.getByText('Check them').waitFor()
    await press('Start implementation')
    // The first review requests changes, which the agents make automatically.
    await page.getByText('Approved', { exact: true }).waitFor()
    await page.getByLabel('Fix instructions').fill('Shorter, please.')
    await press('Send to implementation')
    await expect.poll(() => page.getByText('AI finished the implementation step').count()).toBe(3)
    // The reviewer's read-only thread takes no prompts, the implementing one does.
    const isReadOnly = await page.evaluate(async () => {
      const invoke = (name: string, payload?: object) => window.sidecar!.invoke(name, payload)
      const { data } = (await invoke('get_app_state')) as { data: { projects: { id: string }[] } }
      type Threads = Record<'planning' | 'implementation' | 'review', string[]>
      const [task] = (await invoke('list_tasks', { projectId: data.projects[0]!.id })) as {
        workflow: { threads: Threads }
      }[]
      const { planning, implementation, review } = task!.workflow.threads
      const views = [planning, implementation, review].map(ids =>
        invoke('get_ai_session_view', { threadId: ids.at(-1) }),
      )
      return ((await Promise.all(views)) as { automatedReadOnly: boolean }[]).map(
        view => view.automatedReadOnly,
      )
    })
    expect(isReadOnly).toEqual([true, false, true])
    await press('Approve')
    await press('Complete task')
    writeFileSync(join(path, '.git/hooks/pre-commit'), '#!/bin/sh\nsleep 2\n', { mode: 0o755 })
    await press('Complete and create branch')
    // Changes that are saved during the slow commit are kept.
    await press('Edit title')
    await page.getByRole('textbox', { name: 'Title' }).fill('Write more notes')
    await page.keyboard.press('Enter')
    await page.getByText('created branch').first().waitFor()
    await page.getByRole('heading', { name: 'Write more notes' }).waitFor()
    expect(git('log', '-1', '--format=%s %b', 'task/1-write-notes').trim()).toBe('Write notes Refs: task#1')
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})

test('a task shows "Not merged" when its agent goes on working after the merge', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, 'Makefile'), 'hello:\n\t@echo hi\n')
  writeFileSync(join(folder, 'home', '.gitconfig'), '[user]\nname=Jane\nemail=jane@example.com\n')
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: path, env: { ...process.env, HOME: join(folder, 'home') } })
  git('init', '-q', '-b', 'main')
  git('add', '.')
  git('commit', '-qm', 'first')
  const env = {
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '10',
  }
  const tasks = { reviewPlans: false, generateReviewRecap: false }
  const settings = { defaultAiProvider: 'scripted', tasks } as unknown as AppSettings
  const app = await openApp({ folder, env, settings, projects: [path] })
  const { page } = app
  const press = (name: string) =>
    page.getByRole('button', { name, exact: true }).and(page.locator(':not([inert] *)')).first().click()
  try {
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await page.getByRole('treeitem', { name: 'hello' }).waitFor()
    await page.keyboard.press('Control+k')
    await page.locator('input[role=combobox]').fill('view all tasks')
    await page.getByRole('option', { name: 'View all tasks shop' }).click()
    await press('New task')
    await page.getByPlaceholder('Title').fill('Write notes')
    await page.keyboard.press('Control+Enter')
    await press('Open task')
    await page.getByLabel('Task properties').getByRole('button', { name: 'Backlog' }).click()
    await page.getByRole('menuitemcheckbox', { name: /^Implementing/ }).click()
    await press('Approve')
    await press('Complete task')
    await press('Merge and complete')
    await page.getByText('merged into main in the project folder').first().waitFor()

    await page
      .getByRole('button', { name: /Implement: Write notes/ })
      .first()
      .click()
    await page.getByRole('textbox', { name: 'Prompt' }).fill('edit LATER.md')
    await page.keyboard.press('Enter')
    await page.getByText('I looked after LATER.md').first().waitFor()
    await page.getByRole('tab', { name: 'Tasks · shop' }).click()
    await press('Not merged')
    await expect.poll(() => page.getByRole('tab', { name: /^Worktree · shop/ }).count()).toBe(1)
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})

test('a card that moves under the pointer ignores the second press of a double click', async () => {
  const folder = makeTestFolder()
  const path = join(folder, 'home', 'shop')
  mkdirSync(path, { recursive: true })
  const env = { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs') }
  const settings = { defaultAiProvider: 'scripted' } as Partial<AppSettings>
  const app = await openApp({ folder, env, settings, projects: [path] })
  const { page } = app
  try {
    await page.evaluate(async () => {
      const invoke = (name: string, payload?: object) => window.sidecar!.invoke(name, payload)
      const { data } = (await invoke('get_app_state')) as { data: { projects: { id: string }[] } }
      for (const title of ['First', 'Second']) {
        const draft = { title, body: '', status: 'planned', size: 's', parentId: null, attachments: [] }
        await invoke('create_task', { projectId: data.projects[0]!.id, draft })
      }
    })
    await page.getByRole('tab', { name: 'Scripts' }).click()
    await page.keyboard.press('Control+k')
    await page.locator('input[role=combobox]').fill('view all tasks')
    await page.getByRole('option', { name: 'View all tasks shop' }).click()
    const start = page.getByRole('group', { name: '#1 First' }).getByRole('button')
    await start.hover()
    const { x, y, width, height } = (await start.boundingBox())!
    const place = { x: x + width / 2, y: y + height / 2 }
    const buttonThere = () =>
      page.evaluate(({ x, y }) => document.elementFromPoint(x, y)?.closest('button')?.textContent, place)
    // Checks the position in the same frame in which the second card moves there.
    const atOnce = page.evaluate(async ({ x, y }) => {
      const cards = document.querySelector('[data-task-column=planned]')!
      while (cards.querySelectorAll('[data-task-card]').length > 1) await new Promise(requestAnimationFrame)
      return document.elementFromPoint(x, y)?.closest('button')?.textContent
    }, place)
    await page.mouse.click(place.x, place.y)
    expect(await atOnce).toBeUndefined()
    await expect.poll(buttonThere).toContain('Start implementation')
  } finally {
    await app.quit()
    await removeFolder(folder)
  }
})
