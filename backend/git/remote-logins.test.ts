import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { cloneRepository } from './clone-repository.ts'
import { type GitLogin, isRefused, mayPushAs, runAtForge, withLogins } from './remote-logins.ts'
import { fetchFrom } from './remote-names.ts'
import { fetchRepository } from './remotes.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.commit('first')
  repo.git('clone', '-q', '--bare', '.', '../app.git')
  // Writes the lists that git needs to read a repository from a server of plain files.
  repo.git('-C', '../app.git', 'update-server-info')
})
afterEach(() => repo.remove())

/** Starts a forge that answers the given logins with a status, and others with 401. */
async function startForge(known: Record<string, number>) {
  const given = new Set<string>()
  const server = createServer((request, response) => {
    const login = Buffer.from(
      request.headers.authorization?.slice('Basic '.length) ?? '',
      'base64',
    ).toString()
    if (login) given.add(login)
    const file = join(repo.folder, new URL(request.url!, 'http://forge').pathname)
    const status = known[login] ?? 401
    if (status === 200 && existsSync(file)) response.end(readFileSync(file))
    else
      response.writeHead(status === 200 ? 404 : status, { 'WWW-Authenticate': 'Basic realm="forge"' }).end()
  })
  onTestFinished(() => void server.close())
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const inAddress = `${origin.replace('//', '//ann:secret@')}/`
  const login: GitLogin = { origin, username: 'oauth2', token: 'fresh', inAddress }
  return { given, login, address: `${inAddress}app.git` }
}

test('a token replaces the password in the addresses of its own forge, and only while git runs', async () => {
  const [forge, other] = [await startForge({ 'oauth2:fresh': 200 }), await startForge({ 'ann:secret': 200 })]
  await cloneRepository({ url: forge.address, parentDir: join(repo.folder, 'new'), login: forge.login })
  const clone = join(repo.folder, 'new/app')
  expect(repo.git('-C', clone, 'config', 'remote.origin.url').trim()).toBe(forge.address)
  // The person has the same password at both.
  repo.git('-C', clone, 'remote', 'add', 'other', other.address)
  for (const name of ['origin', 'other']) await withLogins([forge.login], () => fetchFrom(clone, name))
  expect([forge, other].map(({ given }) => [...given])).toEqual([['oauth2:fresh'], ['ann:secret']])
})

test.each([
  [200, /^couldn't find remote ref refs\/heads\/gone/],
  [404, /not found/],
])(
  'the own login reads what the token may not see, and its answer (%i) counts unless it is refused, too',
  async (status, words) => {
    const { address, login } = await startForge({ 'oauth2:fresh': 404, 'ann:secret': status })
    const read = (what: string) => runAtForge(repo.cwd, ['fetch', '--quiet', address, what], login)
    await expect(read('refs/heads/gone')).rejects.toThrow(words)
    if (status === 200) await read('refs/heads/main')
  },
)

test('a fetch tells that a remote asks for a login, even if another one fails after it', async () => {
  const { login } = await startForge({})
  repo.git('remote', 'add', 'origin', `${login.origin}/app.git`)
  repo.git('remote', 'add', 'unreachable', 'http://127.0.0.1:4/app.git')
  await expect(fetchRepository({ cwd: repo.cwd, limit: 1 })).rejects.toSatisfy(isRefused)
})

test.each([
  ['https://forge.test asks for a login', true],
  ['https://ann@forge.test asks for a login', true],
  ['https://bob@forge.test asks for a login', false],
  ["fatal: Authentication failed for 'https://forge.test/app.git/'", false],
])('after "%s", a push may be tried again as ann: %s', (message, isAllowed) => {
  const login = { origin: 'https://forge.test', username: 'oauth2', token: 'fresh', person: 'ann' }
  expect(mayPushAs(login, { message })).toBe(isAllowed)
})
