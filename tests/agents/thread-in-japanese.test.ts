/*
 * Drives the real window with Japanese text throughout: the project folder, its file, the author,
 * the prompts and the merge messages. Each round opens a thread in a new worktree, composes a
 * prompt as an input method would, allows the edit and merges. Git itself is then asked for the
 * newest commit and the remaining worktrees, so the checks don't depend on what the window shows.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
let page: Page
let project: string

/**
 * The project path is read at each call, so it has to be set before the first one. Trimming
 * removes the final line break, which lets a commit subject be compared directly with a message.
 */
const git = (...args: string[]) => execFileSync('git', args, { cwd: project, encoding: 'utf8' }).trim()
/** Names of the worktrees' folders, without the project's own. */
const listWorktrees = () =>
  [...git('worktree', 'list', '--porcelain').matchAll(/^worktree (.*)$/gm)]
    .slice(1)
    .map(([, path]) => basename(path!))

beforeEach(async () => {
  const folder = makeTestFolder()
  project = join(folder, 'home', '買い物')
  mkdirSync(project, { recursive: true })
  writeFileSync(join(project, '一覧.md'), '# 一覧\n')
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', '花子')
  git('config', 'user.email', 'hanako@example.org')
  git('add', '.')
  git('commit', '-qm', '最初の一覧')
  app = await openApp({
    folder,
    env: { ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'), ORVO_SCRIPTED_STEP_MS: '1' },
    settings: { defaultAiProvider: 'scripted' },
    projects: [project],
  })
  page = app.page
  await page.getByRole('treeitem', { name: '買い物' }).waitFor()
})
afterEach(async () => {
  await app.quit()
  await removeFolder(app.folder)
})

/** Types a text with an input method: by its sounds, which Space converts and Enter confirms. */
async function compose(sounds: string, text: string): Promise<void> {
  const session = await page.context().newCDPSession(page)
  // The key is reported as Process, which is what a page sees while an input method handles a key.
  // The page must not take such an Enter as sending the prompt.
  const press = (code: string) =>
    session.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      key: 'Process',
      code,
      windowsVirtualKeyCode: 229,
    })
  const show = (shown: string) =>
    session.send('Input.imeSetComposition', {
      text: shown,
      selectionStart: shown.length,
      selectionEnd: shown.length,
    })
  // The sounds grow by one character per key press: for めもを the field shows め, then めも, then めもを.
  // The same letter key serves for each, since the shown text comes from the composition.
  for (let length = 1; length <= sounds.length; length++) {
    await press('KeyA')
    await show(sounds.slice(0, length))
  }
  await press('Space')
  await show(text)
  await press('Enter')
  // This ends the composition and puts the text into the field for good. Until then it was only a
  // preview.
  await session.send('Input.insertText', { text })
  await session.detach()
}

test('two threads with Japanese prompts are each worked on in a worktree of their own and merged', async () => {
  // Collects one folder name per round. Before the comparison at the end, a hyphen with four
  // lowercase letters or digits is cut off each, as that ending differs from run to run.
  const names: string[] = []
  for (const message of ['一つ目のメモ', '二つ目のメモ']) {
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox', { name: 'Search' }).fill('New AI session in new worktree')
    await page.getByRole('option', { name: 'New AI session in new worktree' }).first().click()
    // Until its first prompt, a thread is called by its project.
    const prompt = page.getByRole('region', { name: 'AI · 買い物' }).getByRole('textbox', { name: 'Prompt' })
    await prompt.click()
    await compose('めもを', 'メモを')
    await compose('なおして', '直して')
    // Enter has only confirmed the words so far.
    await expect.poll(() => prompt.textContent()).toBe('メモを直して')
    await page.keyboard.press('Enter')
    await page.getByRole('button', { name: /Allow$/ }).click()
    await page.getByRole('button', { name: 'Merge into main' }).click()
    // The name has to be read before the merge is confirmed, because the worktree is gone
    // afterwards.
    names.push(...listWorktrees())
    const field = page.getByRole('textbox', { name: 'Merge message' })
    await field.fill('')
    await compose('めも', message)
    await page.keyboard.press('Control+Enter')
    await expect.poll(() => git('log', '-1', '--format=%s')).toBe(message)
    // The list has to be empty before the next round, or the second reading would collect the
    // first worktree again.
    await expect.poll(listWorktrees).toEqual([])
  }
  // The first thread still knows the first name.
  expect(names.map(name => name.replace(/-[a-z0-9]{4}$/, ''))).toEqual([
    'project-メモを直して',
    'project-メモを直して-2',
  ])
  // Two lines that each end in a line break split into three parts, the last one empty. So both
  // threads' edits are in the merged file.
  expect(readFileSync(join(project, 'NOTES.md'), 'utf8').split('\n')).toHaveLength(3)
})
