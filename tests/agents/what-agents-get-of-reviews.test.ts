import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type SeededForge, seedForge } from '../forge/seeded-forge.ts'
import { makeTestFolder, type OpenApp, openApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

/**
 * The sentence has 20 characters with its space, so each comment gets about 4000.
 */
const LONG = 'The reason is long. '.repeat(200)
let seeded: SeededForge
let app: OpenApp
let record: string

beforeAll(async () => {
  seeded = await seedForge()
  const { bin, forge } = seeded
  const repo = forge.repositories.get('acme/app')!
  const pull = repo.pulls.get(1)!
  // These eight threads and the one that the seeded pull request already has make the nine that
  // the prompt speaks of.
  for (let n = 1; n <= 8; n++)
    await forge.addThread(repo, pull, 'carol', { path: 'app.txt', line: 20, body: `Point ${n}. ${LONG}` })
  const folder = makeTestFolder()
  record = join(folder, 'record')
  app = await openApp({
    folder,
    env: {
      PATH: `${bin}:${process.env.PATH}`,
      ORVO_GITHUB_ADDRESS: forge.base,
      ORVO_GITHUB_CLIENT_ID: 'stand-in',
      ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
      ORVO_SCRIPTED_STEP_MS: '1',
      // With full access, the agent's first turn ends without a permission request.
      ORVO_SCRIPTED_MODE: 'fullAccess',
      ORVO_SCRIPTED_RECORD: record,
    },
    settings: { defaultAiProvider: 'scripted' },
  })
  const { page } = app
  await page.setViewportSize({ width: 1500, height: 950 })
  // This function runs in the page and can't reach variables of the test, so the folder is handed
  // over as an argument.
  await page.evaluate(async cwd => {
    const bridge = window.sidecar!
    await bridge.invoke('trust_git_repository', { cwd })
    const { projects } = (await bridge.invoke('add_project', { path: cwd })) as { projects: { id: string }[] }
    const place = { projectId: projects[0]!.id, cwd, repoFullName: 'acme/app', number: 1 }
    const binding = { kind: 'pullRequest', ...place, label: '#1' }
    const dashboards = [{ id: 'd', name: 'Review', root: { kind: 'terminal', id: 'p', binding } }]
    await bridge.invoke('save_dashboards', { dashboards })
  }, seeded.app)
  // The dashboard was saved past the window's own controls, so the page is loaded again to show
  // it.
  await page.reload()
  await page.getByRole('treeitem', { name: 'app' }).waitFor()
})
afterAll(async () => {
  // The app is quit before the forge closes and the folders are removed, as it uses them while it
  // runs.
  await app.quit()
  seeded.forge.close()
  seeded.sample.remove()
  await removeFolder(app.folder)
})

/**
 * Before the first prompt there is no record. An empty text lets the polling go on instead of
 * failing on a missing file.
 */
const received = () => (existsSync(record) ? readFileSync(record, 'utf8') : '')

test('an agent that addresses review comments gets them with its prompt, and reads the longest ones by a tool', async () => {
  const { page } = app
  const pick = async (name: string) => {
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox', { name: 'Search' }).fill(name)
    await page.getByRole('option', { name }).first().click()
  }
  await pick('Review')
  await page.locator('#pane-p:focus').waitFor()
  await page.getByText('Bob, would you have a look?').waitFor()
  await pick('Address review comments')
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  // The prompt is filled in by the command. Enter has to wait for it, or an empty or half-filled
  // field would be sent.
  await prompt.getByText('Work through the 9 review threads').waitFor()
  await prompt.press('Enter')
  await expect.poll(received).toContain('Work through the 9 review threads')

  const { texts } = JSON.parse(received().split('\n')[0]!) as { texts: string[] }
  const attached = texts.filter(text => text.includes('Review thread on app.txt:20'))
  // The arguments are the shortest text in braces that a colon follows. If there is no such call,
  // the empty default makes the parsing below fail.
  const [, call = ''] = /get_pull_request_comments (\{.*?\}):/.exec(texts.at(-1)!) ?? []
  const { thread_ids: left } = JSON.parse(call) as { thread_ids: string[] }
  // Six attached threads and three left for the tool would pass, for example. A sum other than
  // nine means that one was lost or counted twice.
  expect([attached.length + left.length, attached.length > 4]).toEqual([9, true])

  await prompt.click()
  // The call is sent exactly as the agent was told it, so this also shows that its arguments work.
  await page.keyboard.insertText(`use get_pull_request_comments ${call}`)
  await page.keyboard.press('Enter')
  const transcript = page.locator('[data-ai-transcript]')
  await expect.poll(() => transcript.innerText()).toContain('Point 8.')
})
