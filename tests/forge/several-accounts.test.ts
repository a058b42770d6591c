import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { BackendClient } from '../support/backend-client.ts'
import { type SeededForge, seedForge } from './seeded-forge.ts'

// A consultant works for two clients at one forge, with an account for each.

const GITHUB = { forge: 'github', instance: 'github.com' } as const
let seeded: SeededForge
let backend: BackendClient
let [shop, bank] = ['', '']

const git = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, ...args], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim()
const addProject = async (path: string) =>
  (await backend.invoke('add_project', { path })).projects!.find(project => project.path === path)!.id
async function connect(login: string): Promise<void> {
  const input = { ...GITHUB, token: `token-of-${login}` }
  const { checkId, status } = await backend.invoke('check_forge_account', { input })
  expect(status).toBe('ok')
  await backend.invoke('add_checked_forge_account', { checkId })
}
const accounts = async () => {
  const list = await backend.invoke('list_forge_accounts', null)
  return Object.fromEntries(list.map(({ login, projectIds }) => [login, projectIds]))
}
const comment = (cwd: string, repoFullName: string) =>
  backend.invoke('comment_on_pull_request', { cwd, repoFullName, number: 1, body: 'Well done' })
const lastAuthor = (name: string) =>
  seeded.forge.repositories
    .get(name)!
    .pulls.get(1)!
    .events.findLast(({ comment }) => comment)!.actor

beforeAll(async () => {
  seeded = await seedForge()
  const { app, bin, busy, forge, sample } = seeded
  // The client that comes with the forge isn't installed here.
  writeFileSync(join(bin, 'gh'), '#!/bin/sh\nexit 1\n')
  // As guides for several accounts advise, the second one has a name of its own in the settings of SSH.
  mkdirSync(join(sample.root, '.ssh'))
  writeFileSync(join(sample.root, '.ssh', 'config'), 'Host github-bank\n  HostName github.com\n')
  // SSH looks for its settings in the home folder of the system's account, whatever HOME says.
  const ssh = '#!/bin/sh\nexec /usr/bin/ssh -F "$HOME/.ssh/config" "$@"\n'
  writeFileSync(join(bin, 'ssh'), ssh, { mode: 0o755 })
  git(busy, 'remote', 'set-url', 'origin', 'git@github-bank:acme/busy.git')
  backend = new BackendClient(join(sample.root, 'profile'), {
    PATH: `${bin}:${process.env.PATH}`,
    HOME: sample.root,
    ORVO_GITHUB_ADDRESS: forge.base,
  })
  shop = await addProject(app)
})
afterAll(async () => {
  await backend.end()
  seeded.forge.close()
  seeded.sample.remove()
})
afterEach(() => expect(seeded.forge.faults).toEqual([]))

test('each project uses the account that the person has chosen for it', async () => {
  const { app, busy } = seeded
  await connect('ann')
  expect(await accounts()).toEqual({ ann: undefined })
  await connect('bob')
  // What has worked with the first account goes on with it.
  expect(await accounts()).toEqual({ ann: [shop], bob: [] })
  await comment(app, 'acme/app')
  expect(lastAuthor('acme/app')).toBe('ann')

  bank = await addProject(busy)
  await expect(comment(busy, 'acme/busy')).rejects.toThrow('which one is for acme/busy')
  await backend.invoke('set_forge_account_projects', { ...GITHUB, login: 'bob', projectIds: [bank] })
  expect(await accounts()).toEqual({ ann: [shop], bob: [bank] })
  await comment(busy, 'acme/busy')
  expect(lastAuthor('acme/busy')).toBe('bob')

  // Signing in anew changes nothing about that, also after the account was removed.
  await backend.invoke('remove_forge_account', { ...GITHUB, login: 'bob' })
  for (const login of ['ann', 'bob']) await connect(login)
  expect(await accounts()).toEqual({ ann: [shop], bob: [bank] })
  await backend.invoke('remove_forge_account', { ...GITHUB, login: 'ann' })
  expect(await accounts()).toEqual({ bob: undefined })
  await comment(busy, 'acme/busy')
  expect(lastAuthor('acme/busy')).toBe('bob')
})

test('a push that the forge refuses to somebody is not repeated as somebody else', async () => {
  const { busy, forge } = seeded
  await connect('bob')
  const address = (login: string) =>
    `${forge.base.replace('//', `//${login}:token-of-${login}@`)}/acme/busy.git`
  forge.repositories.get('acme/busy')!.people = ['ann', 'bob']
  git(busy, 'remote', 'set-url', 'origin', address('carol'))
  git(busy, 'switch', '--quiet', '--create', 'help')
  const push = () => backend.invoke('push_git_repository', { cwd: busy, limit: 1 })
  await expect(push()).rejects.toThrow('403')
  // Without a login, the push is the project's.
  git(busy, 'remote', 'set-url', 'origin', `${forge.base}/acme/busy.git`)
  await push()
  expect(git(join(seeded.sample.root, 'acme/busy.git'), 'rev-parse', 'help')).toBe(
    git(busy, 'rev-parse', 'help'),
  )
})
