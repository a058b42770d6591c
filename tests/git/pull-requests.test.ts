import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { type SeededForge, seedForge } from '../forge/seeded-forge.ts'
import { type OpenApp, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let seeded: SeededForge
let app: OpenApp
let page: Page
async function pick(name: string): Promise<void> {
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill(name)
  await page.getByRole('option', { name }).first().click()
}
beforeAll(async () => {
  seeded = await seedForge()
  const { bin, forge, sample } = seeded
  const repo = forge.repositories.get('acme/app')!
  sample.forkRepository('acme/app', 'eve/app')
  forge.addPerson('eve')
  forge.addRepository('eve/app', { parent: repo })
  const ofFork = { title: 'From a fork', base: 'main', head: 'eve:small', author: 'eve' }
  const { number: numberOfFork } = await forge.openPull(repo, ofFork)
  const env = {
    PATH: `${bin}:${process.env.PATH}`,
    ORVO_GITHUB_ADDRESS: forge.base,
    ORVO_GITHUB_CLIENT_ID: 'stand-in',
  }
  app = await openApp({ env })
  page = app.page
  await page.setViewportSize({ width: 1500, height: 950 })
  const given = { cwd: seeded.app, numberOfFork }
  await page.evaluate(async ({ cwd, numberOfFork: number }) => {
    await window.sidecar!.invoke('trust_git_repository', { cwd })
    const { projects } = (await window.sidecar!.invoke('add_project', { path: cwd })) as {
      projects: { id: string }[]
    }
    const binding = {
      kind: 'pullRequest',
      projectId: projects[0]!.id,
      cwd,
      repoFullName: 'acme/app',
      number: 1,
      label: '#1',
    }
    const pane = { kind: 'terminal', id: 'p', binding }
    const dashboards = [
      { id: 'd', name: 'Review', root: pane },
      { id: 'e', name: 'Lines first', root: { ...pane, id: 'q', pullRequestTab: 'changes' } },
      {
        id: 'f',
        name: 'Notes',
        root: { ...pane, id: 'r', binding: { ...binding, repoFullName: 'bob/app' } },
      },
      { id: 'g', name: 'Of a fork', root: { ...pane, id: 's', binding: { ...binding, number } } },
    ]
    await window.sidecar!.invoke('save_dashboards', { dashboards })
  }, given)
  await page.reload()
  await page.getByRole('treeitem', { name: 'app' }).waitFor()
  await pick('Review')
  // The pane's shortcuts work once it has the focus.
  await page.locator('#pane-p:focus').waitFor()
})
afterAll(async () => {
  await app.quit()
  seeded.forge.close()
  seeded.sample.remove()
  await removeFolder(app.folder)
})

test.each([
  ['of a fork', 'Of a fork', 's'],
  ['of the repository itself', 'Review', 'p'],
])(
  'a pane says that its branch %s is checked out only until it is left in a terminal',
  async (_, name, id) => {
    await pick(name)
    const button = (label: string) =>
      page.locator(`#pane-${id}`).getByRole('button', { name: label, exact: true })
    await button('Check out').click()
    await button('Checked out').waitFor()
    execFileSync('git', ['-C', seeded.app, 'switch', '--quiet', 'main'])
    await expect.poll(() => button('Check out').isVisible()).toBe(true)
  },
)

test('a review that is written while the backend is killed is kept, and is sent with its comments', async () => {
  const { forge } = seeded
  const pull = forge.repositories.get('acme/app')!.pulls.get(1)!
  await page.getByRole('tab', { name: /^Changes/ }).click()
  const line = page.locator('[data-context-line="20"][data-context-line-side="new"]').first()
  const pressed = page.locator('[data-mode][aria-pressed="true"]')
  const mode = await pressed.getAttribute('data-mode')
  await page.keyboard.press('Alt+Shift+V')
  await expect.poll(() => pressed.getAttribute('data-mode')).not.toBe(mode)
  await line.hover()
  await line.getByRole('button', { name: 'Comment on this line' }).click()
  await page.keyboard.type('Words')
  // Changing the layout mounts the lines and the comment field again.
  await page.locator(`[data-mode="${mode}"]`).click()
  await expect.poll(() => pressed.getAttribute('data-mode')).toBe(mode)
  await page.keyboard.type(' are')
  process.kill(app.backendPid(), 'SIGKILL')
  await page.keyboard.type(' fine.')
  await page.keyboard.press('Control+Enter')
  await page.getByText('1 pending comment').waitFor()
  // Tab goes on from this line, not from the first file.
  await expect.poll(() => line.evaluate(at => at === document.activeElement)).toBe(true)
  // Nothing can be sent until the backend is back, and nothing is lost.
  await expect
    .poll(async () => {
      await page.getByRole('button', { name: 'Approve', exact: true }).click()
      return await page.getByText('0 pending comments').isVisible()
    })
    .toBe(true)
  expect(pull.threads.map(({ path, line: at, comments }) => [path, at, comments[0]!.body])).toContainEqual([
    'app.txt',
    20,
    'Words are fine.',
  ])
  // Without selected lines, this shortcut leads to the conversation.
  await page.keyboard.press('Alt+c')
  await page.getByRole('textbox', { name: 'Comment', exact: true }).and(page.locator(':focus')).waitFor()
})

test('a comment whose connection breaks is kept, and sent again only after a question', async () => {
  const { forge } = seeded
  const pull = forge.repositories.get('acme/app')!.pulls.get(1)!
  const field = page.getByRole('textbox', { name: 'Comment', exact: true })
  await page.getByText('Bob, would you have a look?').waitFor()
  forge.interfere = request => {
    request.socket.destroy()
    return true
  }
  await field.fill('Twenty it is.')
  await field.press('Control+Enter')
  const notice = page.getByRole('region', { name: 'Notifications' })
  await notice.getByText('may have done it').waitFor()
  expect(await field.inputValue()).toBe('Twenty it is.')

  forge.interfere = undefined
  await field.press('Control+Enter')
  await notice.getByText('This comment was already sent').waitFor()
  await field.press('Control+Enter')
  await page.locator('article', { hasText: 'Twenty it is.' }).waitFor()
  await expect.poll(() => field.inputValue()).toBe('')
  const merge = page.getByRole('button', { name: 'Merge', exact: true })
  const question = page.getByRole('dialog', { name: 'Merge pull request #1?' })
  const message = page.getByRole('textbox', { name: 'Commit message' })
  const author = 'bob'
  const next = { title: 'Next', base: pull.head, head: 'small', author }
  const { number } = await forge.openPull(forge.repositories.get('acme/app')!, next)
  await merge.click()
  await message.fill('In my words')
  await page.getByRole('checkbox', { name: 'Delete branch' }).check()
  await message.press('Control+Enter')
  await question.getByText(`Based on its branch: #${number}`).waitFor()
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  await message.waitFor({ state: 'detached' })
  await merge.click()
  await expect.poll(() => message.inputValue()).toBe('In my words')
  await message.press('Control+Enter')
  await question.getByRole('button', { name: 'Merge' }).click()
  await page.getByText('merged this pull request').waitFor()
  expect(pull.merged).toBe(true)
  expect(forge.faults).toEqual([])
})

test('a pane of a pull request in the fork comments and closes there, though the project lists those of the original', async () => {
  const { forge } = seeded
  const fork = forge.repositories.get('bob/app')!
  const own = await forge.openPull(fork, { title: 'My notes', base: 'main', head: 'small', author: 'bob' })
  await pick('Notes')
  const pane = page.locator('#pane-r')
  await pane.getByRole('heading', { name: 'My notes' }).waitFor()
  const field = pane.getByRole('textbox', { name: 'Comment', exact: true })
  await field.fill('To myself')
  await field.press('Control+Enter')
  await pane.locator('article', { hasText: 'To myself' }).waitFor()
  const bodies = (of: typeof own) => of.events.flatMap(({ comment }) => comment?.body ?? [])
  expect(bodies(own)).toEqual(['To myself'])
  expect(bodies(forge.repositories.get('acme/app')!.pulls.get(1)!)).not.toContain('To myself')
})

test('the form for a new pull request says where its branch and the request will go', async () => {
  const { forge, sample } = seeded
  sample.git('app', 'switch', '--quiet', '--create', 'fix', 'upstream/main')
  sample.write('app', 'fix.txt', 'fixed\n')
  sample.commit('app', 'Fix it')
  await pick('Create pull request…')
  const dialog = page.getByRole('dialog', { name: 'Create pull request' })
  await dialog.getByText('Into acme/app. fix will be pushed to bob/app.').waitFor()
  await dialog.getByRole('button', { name: 'Create pull request' }).click()
  await dialog.waitFor({ state: 'detached' })
  const made = [...forge.repositories.get('acme/app')!.pulls.values()].at(-1)!
  expect([made.title, made.headRepo.fullName]).toEqual(['Fix it', 'bob/app'])
  const heads = ['acme/app', 'bob/app'].map(name => forge.repositories.get(name)!.git.shaOf('refs/heads/fix'))
  expect(await Promise.all(heads)).toEqual([null, sample.git('app', 'rev-parse', 'fix')])
})

test("a pull request's commands work before its comments were opened", async () => {
  await pick('Lines first')
  await page.locator('#pane-q [data-context-line]').first().waitFor()
  await pick('Edit pull request…')
  const dialog = page.getByRole('dialog', { name: 'Edit pull request #1' })
  await expect.poll(() => dialog.isVisible()).toBe(true)
})
