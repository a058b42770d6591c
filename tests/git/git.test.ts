import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { typeByHand } from '../support/type-by-hand.ts'

let app: OpenApp
let page: Page
let shop: string

const git = (...args: string[]) =>
  execFileSync('git', args, { cwd: shop, encoding: 'utf8', stdio: 'pipe' }).trim()
const write = (name: string, text: string) => writeFileSync(join(shop, name), text)
const read = (name: string) => readFileSync(join(shop, name), 'utf8')

beforeEach(async () => {
  const folder = makeTestFolder()
  shop = join(folder, 'home', 'shop')
  mkdirSync(shop, { recursive: true })
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@example.org')
  write('price.txt', 'apples 1\npears 2\n')
  git('add', '.')
  git('commit', '-qm', 'First prices')
  // As in most teams, a hook reports all its steps before each commit.
  const steps = 'for step in $(seq 40); do echo "[STARTED] $step"; echo "[COMPLETED] $step"; done'
  write('.git/hooks/pre-commit', `#!/bin/sh\n${steps}\n`)
  chmodSync(join(shop, '.git/hooks/pre-commit'), 0o755)
  const agent = join(import.meta.dirname, '..', 'support', 'scripted-agent.mjs')
  app = await openApp({
    folder,
    env: { ORVO_SCRIPTED_AGENT: agent, ORVO_SCRIPTED_STEP_MS: '1' },
    settings: { defaultAiProvider: 'scripted' },
    projects: [shop],
  })
  page = app.page
  // The window is wide enough to show diffs beside the list.
  await page.setViewportSize({ width: 1400, height: 800 })
  await find('Open commit pane')
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

/** Runs a command from the command palette. */
async function find(name: string): Promise<void> {
  await page.getByRole('treeitem', { name: 'shop' }).waitFor()
  await page.keyboard.press('Control+k')
  const search = page.getByRole('combobox', { name: 'Search' })
  await search.fill(name)
  // Waits until the list of commands is gone, as the command may open a search field of its own.
  const command = page.getByRole('option', { name }).first()
  await command.click()
  await command.waitFor({ state: 'detached' })
}
const message = () => page.getByRole('textbox', { name: 'Commit message' })
const file = (name: string) =>
  page.getByRole('tree', { name: 'Changed files' }).getByRole('treeitem', { name })

test('an external change is displayed and committed by keyboard, and the commit can be undone', async () => {
  await page.getByText('No changes').waitFor()
  write('price.txt', 'apples 1\npears 3\n')
  write('new "plum".txt', 'plums 4\n')
  await page.getByText('plums 4').waitFor()
  await file('price.txt').hover()
  await file('price.txt').getByRole('button', { name: 'Stage file' }).click()
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('price.txt')

  await message().fill('Raise the pears')
  await message().press('Control+Enter')
  await expect.poll(() => git('log', '-1', '--format=%s', '--name-only')).toBe('Raise the pears\n\nprice.txt')
  expect(git('status', '--short')).toBe('?? "new \\"plum\\".txt"')

  await page.getByRole('region', { name: 'Git · shop' }).getByRole('button', { name: 'Pane actions' }).click()
  await page.getByRole('menuitem', { name: 'Undo last commit' }).click()
  await expect.poll(() => git('log', '--format=%s')).toBe('First prices')
  expect(read('price.txt')).toBe('apples 1\npears 3\n')
  await expect.poll(() => message().inputValue()).toBe('Raise the pears')
})

test('a first commit goes on by itself once git has got a name, and can be published when there is a remote', async () => {
  git('config', '--remove-section', 'user')
  git('config', 'user.useConfigOnly', 'true')
  write('price.txt', 'apples 1\npears 3\n')
  write('notes.txt', 'mine\n')
  await file('notes.txt').waitFor()
  git('add', 'price.txt')
  await page.getByText('1 staged, 1 unstaged').waitFor()
  await message().fill('Raise the pears')
  await message().press('Control+Enter')
  await page.getByRole('button', { name: 'Enter name and email' }).click()
  const terminal = page.getByRole('region', { name: 'Your name in Git' }).locator('.xterm-rows')
  await expect.poll(() => terminal.textContent()).toMatch(/Your.name:/)
  await typeByHand(page, ...'Zoe', 'Enter')
  await expect.poll(() => terminal.textContent()).toMatch(/Your.email.address:/)
  await typeByHand(page, ...'zoe@example.org', 'Enter')
  await expect
    .poll(() => git('log', '-1', '--format=%an %ae %s', '--name-only'))
    .toBe('Zoe zoe@example.org Raise the pears\n\nprice.txt')

  await page.getByRole('tab', { name: 'Git · shop' }).click()
  await expect.poll(() => message().inputValue()).toBe('')
  git('remote', 'add', 'origin', join(app.folder, 'remote'))
  await page.getByRole('button', { name: 'Publish', exact: true }).waitFor()
})

test('changes are discarded only after a confirmation', async () => {
  write('price.txt', 'apples 9\n')
  write('notes.txt', 'mine\n')
  await file('notes.txt').waitFor()
  // From a single line the menu names the whole file.
  await page.getByText('apples 9', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Discard all changes in price.txt…' }).click()
  await page.getByText('all unstaged changes in "price.txt"').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(read('price.txt')).toBe('apples 9\n')
  const revert = page.getByRole('button', { name: 'Revert all changes', exact: true })
  // The second click of a double click neither answers nor closes the question.
  await revert.dblclick({ delay: 60 })
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByText('will go to the Trash').waitFor({ state: 'detached' })
  expect(read('notes.txt')).toBe('mine\n')
  await revert.click()
  await page.getByText('1 new file will go to the Trash: notes.txt. All else').waitFor()
  await page.getByRole('button', { name: 'Discard all', exact: true }).click()
  await page.getByText('No changes').waitFor()
  expect([read('price.txt'), existsSync(join(shop, 'notes.txt'))]).toEqual(['apples 1\npears 2\n', false])
})

test('closing the window warns of an unfinished push, and lets a commit finish', async () => {
  const hook = (name: string, script: string) =>
    writeFileSync(join(shop, '.git', 'hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  hook('pre-push', 'sleep 60')
  hook(
    'pre-commit',
    'touch begun; until [ -e closing ]; do sleep 0.1; done; sleep 1; echo checked; echo checked >&2',
  )
  git('init', '-q', '--bare', '../remote.git')
  git('remote', 'add', 'origin', '../remote.git')
  write('price.txt', 'apples 1\npears 3\n')
  await file('price.txt').waitFor()
  await find('Push')
  const close = () => page.evaluate(() => void window.sidecar!.window.close())
  const question = page.getByRole('dialog', { name: 'Close Orvo?' })
  await expect
    .poll(async () => {
      await close()
      return question.getByText('Push · shop').isVisible()
    })
    .toBe(true)
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })

  await message().fill('Raise the pears')
  await message().press('Control+Enter')
  await expect.poll(() => existsSync(join(shop, 'begun'))).toBe(true)
  await close()
  await question.getByRole('button', { name: 'End and close' }).click()
  write('closing', '')
  await new Promise(done => app.host.once('exit', done))
  await expect.poll(() => git('log', '-1', '--format=%s')).toBe('Raise the pears')
  const { folder } = app
  app = await openApp({ folder })
  page = app.page
  await expect.poll(() => message().inputValue()).toBe('')
})

test('a push that the remote refuses offers to pull first', async () => {
  git('init', '-q', '--bare', '../remote.git')
  git('remote', 'add', 'origin', '../remote.git')
  // A commit by somebody else that wasn't fetched yet.
  const plums = git('commit-tree', '-p', 'HEAD', '-m', 'Sell plums', 'HEAD^{tree}')
  git('push', '-q', 'origin', `${plums}:refs/heads/main`)
  git('branch', '-q', '--set-upstream-to=origin/main')
  git('update-ref', '-d', 'refs/remotes/origin/main')
  git('commit', '-q', '--allow-empty', '-m', 'Sell nuts')
  await find('Push')
  await page.getByRole('button', { name: 'Pull and push' }).first().click()
  await expect.poll(() => git('--git-dir=../remote.git', 'log', '--format=%s', 'main')).toContain('Sell nuts')
})

test('pressing the shortcut for several files in a row stages only these, and no folder', async () => {
  for (const folder of ['fruit', 'nuts']) mkdirSync(join(shop, folder))
  for (const name of ['fruit/plum.txt', 'nuts/almond.txt', 'nuts/walnut.txt']) write(name, 'new\n')
  await file('walnut.txt').waitFor()
  await file('plum.txt').focus()
  await page.keyboard.press('Alt+s')
  await page.keyboard.press('Alt+s')
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('fruit/plum.txt\nnuts/almond.txt')
  // The shortcut also works in the commit message.
  await file('walnut.txt').click()
  await message().click()
  await page.keyboard.press('Alt+s')
  await expect.poll(() => git('diff', '--cached', '--name-only')).toContain('nuts/walnut.txt')

  // In a diff, it stages the change to which a key has led, not the one that now lies below the resting pointer.
  const prices = Array.from({ length: 200 }, (_, i) => `price ${i}`)
  write('price.txt', prices.join('\n'))
  git('add', '.')
  git('commit', '-qm', 'More prices')
  write('price.txt', prices.map((text, i) => (i % 20 ? text : `new ${i}`)).join('\n'))
  await page.getByText('new 40', { exact: true }).click()
  await typeByHand(page, 'Alt+Shift+N', 'Alt+Shift+N', 'Alt+Shift+N')
  const told = page.locator('.sr-only[aria-live]').getByText('price.txt, unstaged, line').last()
  const [, line] = /line (\d+)/.exec((await told.textContent())!)!
  await typeByHand(page, 'Alt+s')
  await expect.poll(() => git('diff', '--cached', '--unified=0')).toContain(`\n@@ -${line} +`)
})

test('an agent splits the changes into commits, which are created and undone', async () => {
  write('price.txt', 'apples 1\npears 3\n')
  write('notes.txt', 'mine\n')
  await file('notes.txt').waitFor()
  await page.keyboard.press('Control+Alt+s')
  await page.getByRole('button', { name: 'Split commits with AI' }).click()
  await page.getByRole('button', { name: 'Edit message' }).last().click()
  await message().fill('Dearer pears')
  // The unsaved message is used for the commit.
  await page.getByRole('button', { name: 'Create 2 commits' }).click()
  await page.getByText('Created 2 commits.').waitFor()
  expect(git('log', '--format=%s', '--name-only', '-2')).toBe(
    'Dearer pears\n\nprice.txt\nChange notes.txt\n\nnotes.txt',
  )
  expect(git('status', '--short')).toBe('')
  await page.getByRole('button', { name: 'Undo', exact: true }).click()
  await page.getByRole('button', { name: 'Create 2 commits' }).waitFor()
  expect(git('status', '--short')).toBe('M price.txt\n?? notes.txt')
})

test('a conflict is resolved in the editor, and the merge is completed', async () => {
  // The other branch gets its commit in a separate worktree. After a switch to it and back, the window might still show the other
  // branch.
  const other = join(app.folder, 'sale')
  git('worktree', 'add', '-q', '-b', 'sale', other)
  writeFileSync(join(other, 'price.txt'), 'apples 1\npears 1\n')
  git('-C', other, 'commit', '-qam', 'Sale')
  git('worktree', 'remove', other)
  write('price.txt', 'apples 1\npears 5\n')
  git('commit', '-qam', 'Dearer pears')

  await find('Merge branch…')
  await page.getByRole('option', { name: 'sale' }).click()
  await page.getByRole('button', { name: 'Resolve conflicts' }).click()
  // The editor's keys still work after the button that had the focus was removed with its conflict.
  const keep = page.getByRole('button', { name: 'Apply theirs for conflict 1' })
  await keep.press('Alt+t')
  await keep.waitFor({ state: 'detached' })
  // Opening the command palette keeps the resolution.
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await page.keyboard.press('Escape')
  const added = `${read('price.txt')}plums 4\n`
  write('price.txt', added)
  await page.getByRole('button', { name: 'Save and Stage' }).click()
  await page.getByText('price.txt was changed since').waitFor()
  expect(read('price.txt')).toBe(added)
  await page.getByRole('button', { name: 'Replace and stage' }).click()
  await expect.poll(() => read('price.txt')).toBe('apples 1\npears 1\n')
  await page.getByRole('button', { name: 'Continue', exact: true }).click()
  await expect.poll(() => git('log', '-1', '--format=%P').split(' ').length).toBe(2)
  await page.getByText('No changes').waitFor()
})

test('a selection in a diff is copied and sent completely, even if a part was scrolled out of view', async () => {
  const lines = Array.from({ length: 400 }, (_, i) => `line ${i}`)
  write('many.txt', lines.join('\n'))
  const line = (n: number) => page.locator('[data-diff-code]').getByText(`line ${n}`, { exact: true })
  const copied = () => page.evaluate(() => window.sidecar!.clipboard.readText())
  await line(2).click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  await expect.poll(copied).toBe(lines.join('\n'))

  // Pressing selected text would drag it, so clear the selection first.
  await line(2).click()
  const from = await line(2).boundingBox()
  await page.mouse.move(from!.x + 1, from!.y + 8)
  await page.mouse.down()
  await page.mouse.move(from!.x + 60, from!.y + 40, { steps: 4 })
  await page.mouse.wheel(0, 20_000)
  await line(399).waitFor()
  const to = await line(390).boundingBox()
  await page.mouse.move(to!.x + 400, to!.y + 8, { steps: 4 })
  await page.mouse.up()
  await page.keyboard.press('Control+c')
  await expect.poll(copied).toBe(lines.slice(2, 391).join('\n'))
  // An agent adds a line above. The selection stays with its text.
  write('many.txt', ['above', ...lines].join('\n'))
  // The number of lines changes before the diff does.
  await page
    .locator('.diff-line', { has: line(390) })
    .getByText('392', { exact: true })
    .waitFor()
  await line(390).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy with location' }).click()
  const sent = lines.slice(2, 391).map(text => `+${text}`)
  await expect.poll(copied).toBe(`many.txt lines 4-392 (new)\n\n${sent.join('\n')}`)
})

test('in a narrow pane a selected file opens over the list', async () => {
  await page.setViewportSize({ width: 1100, height: 700 })
  write('many.txt', Array.from({ length: 6000 }, (_, i) => `line ${i}`).join('\n'))
  write('plum.txt', 'plums 4\n')
  await file('plum.txt').waitFor()
  const diffs = page.getByRole('region', { name: 'File diffs' })
  // A search needs the diffs, so it opens them.
  await message().press('Control+f')
  await diffs.locator('input:focus').waitFor()
  await typeByHand(page, 'Escape', 'Escape')
  await diffs.waitFor({ state: 'detached' })
  await file('plum.txt').click()
  const plums = diffs.getByText('plums 4')
  const isInView = async () => {
    const box = await plums.boundingBox()
    return box !== null && box.y > 0 && box.y < 700
  }
  await expect.poll(isInView).toBe(true)
  await page.waitForTimeout(500)
  expect(await isInView()).toBe(true)
  await page.keyboard.press('Escape')
  await plums.waitFor({ state: 'detached' })
  await expect.poll(() => file('plum.txt').evaluate(row => row === document.activeElement)).toBe(true)

  // Staging the displayed file keeps the diff open.
  await file('plum.txt').click()
  await plums.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Stage all of plum.txt' }).click()
  await expect.poll(() => git('diff', '--cached', '--name-only')).toBe('plum.txt')
  await file('plum.txt').getByRole('button', { name: 'Unstage file' }).waitFor({ state: 'attached' })
  expect(await diffs.isVisible()).toBe(true)
  // Switching to another tab and back keeps the diff visible, too.
  await page.keyboard.press('Control+t')
  await diffs.waitFor({ state: 'hidden' })
  await page.keyboard.press('Control+w')
  await diffs.waitFor()
  // The diff's shortcuts work at once.
  const viewer = diffs.getByRole('group', { name: 'Changed files' })
  await expect.poll(() => viewer.evaluate(list => list === document.activeElement)).toBe(true)
})

test('a commit is read by keyboard, even after a focused button was removed, and a branch is created from it', async () => {
  write('plum.txt', 'plums 4\n')
  git('rm', '-q', 'price.txt')
  git('add', '.')
  git('commit', '-qm', 'Plums for all')
  git('branch', 'plums-later')
  git('commit', '-q', '--allow-empty', '-m', 'Later')

  await find('Open commit tree')
  const commit = page.getByRole('button', { name: 'Plums for all' })
  await commit.click()
  await file('price.txt').click()
  await page.getByRole('button', { name: 'Show diff' }).click()
  await page.getByText('pears 2').waitFor()
  await page.keyboard.press('Alt+k')
  await expect.poll(() => file('plum.txt').getAttribute('aria-selected')).toBe('true')

  await page.getByRole('tab', { name: 'Git Tree' }).click()
  await commit.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Create branch here…' }).click()
  // An existing branch whose name starts with this text must not be selected.
  await page.getByRole('combobox').fill('plums')
  await page.getByRole('option', { name: 'Create branch' }).waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => git('branch', '--show-current')).toBe('plums')
  expect(git('log', '-1', '--format=%s')).toBe('Plums for all')
})

test('a branch is created in the branch picker, and text typed right afterwards goes to the message', async () => {
  await message().click()
  await page.keyboard.press('Control+Alt+b')
  const search = page.getByRole('combobox', { name: 'Search' })
  await search.fill('plums')
  await page.getByRole('option', { name: 'Create branch' }).waitFor()
  await page.keyboard.press('Enter')
  await message().and(page.locator(':focus')).waitFor()
  await typeByHand(page, ...'Sell plums')
  await expect.poll(() => message().inputValue()).toBe('Sell plums')
  await expect.poll(() => git('branch', '--show-current')).toBe('plums')
})

test('pressing the merge shortcut twice merges only one worktree', async () => {
  for (const name of ['pears', 'plums']) {
    const folder = join(shop, '..', name)
    git('worktree', 'add', '-q', '-b', name, folder)
    writeFileSync(join(folder, `${name}.txt`), name)
    execFileSync('git', ['add', '.'], { cwd: folder })
    execFileSync('git', ['commit', '-qm', `Sell ${name}`], { cwd: folder, stdio: 'pipe' })
  }
  await page.getByRole('tab', { name: 'Git', exact: true }).click()
  for (const name of ['pears', 'plums']) {
    // The first row is the worktree, which may appear after its branch.
    const rows = page.getByRole('treeitem', { name })
    await rows.nth(1).waitFor()
    await rows.first().click()
    await page.getByText(`Git worktree · ${toRealPath(join(shop, '..', name))}`).waitFor()
    await page.getByText(`Sell ${name}`).first().waitFor()
  }
  // A worktree that the person has made stays, unless they say otherwise.
  const keep = page.getByRole('checkbox', { name: 'Keep worktree after merge' }).last()
  await expect.poll(() => keep.isChecked()).toBe(true)
  await keep.click()
  await page.getByRole('textbox', { name: 'Merge message' }).last().click()
  await page.keyboard.press('Control+Enter')
  await page.getByText('Merged into main', { exact: true }).waitFor()
  const deleted = `The folder ${join(toRealPath(join(shop, '..')), 'plums')} is deleted.`
  await page.getByText(deleted, { exact: true }).waitFor()
  await page.keyboard.press('Control+Enter')
  await page.waitForTimeout(1500)
  expect(git('worktree', 'list').split('\n')).toHaveLength(2)
  expect(git('log', '--format=%s').split('\n')).toEqual(['Sell plums', 'First prices'])
})

test('a thread whose worktree was merged is kept, and its agent continues', async () => {
  await find('New AI session in new worktree')
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.fill('edit plums.txt sweet')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: /Allow$/ }).click()
  await page.evaluate(async () => {
    const { sidecar } = window
    const views = (await sidecar!.invoke('list_ai_session_views')) as { cwd: string }[]
    const { data } = (await sidecar!.invoke('get_app_state')) as { data: { projects: { id: string }[] } }
    const draft = { title: 'Plums', body: '', status: null, size: null, parentId: null, attachments: [] }
    const sent = { projectId: data.projects[0]!.id, draft }
    const task = (await sidecar!.invoke('create_task', sent)) as { id: string }
    await sidecar!.invoke('set_task_env', { taskId: task.id, envId: `wt:${views[0]!.cwd}` })
  })
  const field = page.getByRole('textbox', { name: 'Merge message' })
  const openMerge = async () => {
    await page.getByRole('button', { name: 'Merge into main' }).click()
    await expect.poll(() => field.inputValue()).toBe('Merge task#1: Plums')
  }
  await openMerge()
  await page.keyboard.press('Escape')
  await field.waitFor({ state: 'detached' })
  await openMerge()
  write('plums.txt', 'mine')
  await page.keyboard.press('Control+Enter')
  await page.getByText('Could not merge worktree').first().waitFor()
  expect(await field.inputValue()).toBe('Merge task#1: Plums')
  rmSync(join(shop, 'plums.txt'))
  await page.keyboard.press('Escape')
  await openMerge()
  // Typing replaces the suggested message, even after it was opened several times.
  await page.keyboard.type('Sell plums')
  await page.getByRole('button', { name: 'Merge', exact: true }).click()
  await page.getByText('Merged task#1').first().waitFor()
  expect(git('log', '-1', '--format=%s')).toBe('Sell plums')
  await page.getByText('Your next prompt makes a new one.').waitFor()
  await page.keyboard.type('And on we go')
  await page.keyboard.press('Enter')
  await page.getByText('And on we go', { exact: true }).waitFor()
  await page.getByText('edit plums.txt sweet').last().waitFor()
  // The agent works in a new worktree.
  await expect.poll(() => git('worktree', 'list').split('\n')).toHaveLength(2)
})
