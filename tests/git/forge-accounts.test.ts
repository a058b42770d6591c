import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { GitLabForge } from '../forge/gitlab-forge.ts'
import { SampleFolder } from '../forge/sample-repository.ts'
import { openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

const sample = new SampleFolder()
let forge: GitLabForge
let app: OpenApp
beforeEach(async () => {
  sample.makeRepository('team/shop')
  forge = await new GitLabForge(sample.root).listen()
  forge.addPerson('bob')
  const project = forge.addProject('team/shop', ['ann', 'bob'])
  await forge.openRequest(project, { title: 'Say twenty in words', source: 'feature', author: 'ann' })
  app = await openApp()
})
afterEach(async () => {
  await app.quit()
  forge.close()
  sample.remove()
  await removeFolder(app.folder)
  expect(forge.faults).toEqual([])
})

test('a forge is connected while cloning, and its pull requests are updated after it was offline', async () => {
  const { folder, page } = app
  const folderOfClones = join(folder, 'home', 'code')
  mkdirSync(folderOfClones)
  await page.getByRole('button', { name: 'Add project' }).first().click()
  await page.getByRole('button', { name: 'Clone repository' }).click()
  await page.getByRole('button', { name: 'Other forge…' }).click()
  await page.getByRole('button', { name: 'GitLab', exact: true }).last().click()
  await page.getByRole('textbox', { name: 'Instance URL' }).fill(forge.host)
  await page.getByText('GitLab found').waitFor()
  await page.keyboard.press('Enter')
  const token = page.getByLabel('Token', { exact: true })
  await token.fill('glpat-nobody')
  await token.press('Enter')
  await page.getByText('GitLab refused this token.').waitFor()
  await token.fill('glpat-bob')
  await token.press('Enter')
  await page.getByRole('button', { name: 'Add account' }).click()

  let areChecksRead = false
  forge.interfere = ({ url }) => {
    areChecksRead ||= url!.includes('/statuses')
    return false
  }
  await page.getByRole('option', { name: 'team/shop' }).waitFor()
  await page.getByRole('button', { name: 'Clone team/shop' }).click()
  await page.getByRole('textbox', { name: 'Folder' }).fill(folderOfClones)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Pull requests' }).click()
  const panel = page.getByRole('tabpanel', { name: 'Pull requests' })
  await panel.getByRole('treeitem', { name: 'Say twenty in words' }).first().waitFor()

  // The checks of the last commit are read a moment after the list. An answer to that would take the notice away below.
  await expect.poll(() => areChecksRead).toBe(true)
  forge.interfere = request => !!request.socket.destroy()
  await panel.getByRole('treeitem', { name: 'All open' }).focus()
  await page.keyboard.press('Control+Alt+r')
  await panel.getByText('Can’t reach GitLab').first().waitFor()
  expect(await panel.getByRole('treeitem', { name: 'Say twenty in words' }).count()).toBeGreaterThan(0)
  forge.interfere = undefined
  await panel.getByRole('button', { name: 'Retry' }).first().click()
  await panel.getByText('Can’t reach GitLab').first().waitFor({ state: 'detached' })
})

test('after a restart, a pull request is still said to be at GitLab', async () => {
  const { page } = app
  const cwd = await sample.clone(forge.base.replace('//', '//x:glpat-bob@'), 'team/shop', 'shop')
  sample.git('shop', 'remote', 'set-url', 'origin', `${forge.base}/team/shop.git`)
  // The checkout and the pull request get a commit each, so that one of them has to be overwritten.
  sample.git('shop', 'switch', '--quiet', 'feature')
  sample.write('shop', 'mine.txt', 'mine\n')
  sample.commit('shop', 'Mine')
  sample.git('work-team-shop', 'switch', '--quiet', 'feature')
  sample.write('work-team-shop', 'theirs.txt', 'theirs\n')
  sample.commit('work-team-shop', 'Theirs')
  sample.git('work-team-shop', 'push', '--quiet', join(sample.root, 'team/shop.git'), 'feature')
  const invoke = <T>(name: string, payload: unknown) =>
    page.evaluate(([command, given]) => window.sidecar!.invoke(command, given), [
      name,
      payload,
    ] as const) as Promise<T>
  const at = { forge: 'gitlab', instance: forge.host }
  const { checkId } = await invoke<{ checkId: string }>('check_forge_account', {
    input: { ...at, token: 'glpat-bob' },
  })
  await invoke('add_checked_forge_account', { checkId })
  await invoke('trust_git_repository', { cwd })
  const { projects } = await invoke<{ projects: { id: string }[] }>('add_project', { path: cwd })
  const binding = {
    kind: 'pullRequest',
    projectId: projects[0]!.id,
    cwd,
    ...at,
    repoFullName: 'team/shop',
    number: 1,
    label: '!1',
  }
  const root = { kind: 'terminal', id: 'p', binding }
  await invoke('save_dashboards', { dashboards: [{ id: 'd', name: 'Review', root }] })
  await page.reload()
  await page.getByRole('treeitem', { name: 'shop' }).waitFor()
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill('Review')
  await page.getByRole('option', { name: 'Review' }).first().click()
  await page.getByRole('heading', { name: 'Say twenty in words' }).waitFor()
  await page.locator('#pane-p:focus-within').waitFor()
  await page.keyboard.press('Alt+Shift+R')
  await page.getByRole('button', { name: 'Resolve' }).click()
  await page.getByRole('button', { name: 'Force-push' }).click()
  const question = page.getByRole('dialog', { name: /^Overwrite/ })
  await expect.poll(() => question.getByRole('heading').textContent()).toBe('Overwrite 1 commit on GitLab?')
})
