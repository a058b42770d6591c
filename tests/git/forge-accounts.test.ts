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
