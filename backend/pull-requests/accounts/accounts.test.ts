/*
 * Tests `ForgeAccounts` against a fake `gh` client, a shell script that is put first in `PATH`,
 * and against a local server or a dead address in place of GitHub. Each test has its own folder
 * and a real database in it. A second `ForgeAccounts` on the same database stands for a restart:
 * what was stored remains, and what was cached in memory is gone.
 */
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { delimiter, join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_FORGE_REF } from '@shared/forge-refs.ts'
import { openDatabase } from '../../storage/database.ts'
import { migrations } from '../../migrations.ts'
import { putProject } from '../../workspace/app-data.ts'
import type { Backend } from '../../service.ts'
import { ForgeAccounts } from './accounts.ts'
import { readCliHosts, readCliLogin } from './command-line-clients.ts'

// Runs the two readers directly in this process. They are looked up when `run` is called and not
// when the mock is made, because Vitest moves this call above the imports.
vi.mock('../git/pull-client.ts', () => ({
  pullClient: {
    run: (task: string, payload: never) => (task === 'readCliHosts' ? readCliHosts : readCliLogin)(payload),
  },
}))
afterEach(() => vi.unstubAllEnvs())
function openSample(folder: string) {
  const database = openDatabase(join(folder, 'data'), migrations, () => {})
  onTestFinished(() => database.close())
  return database
}

test("the person stays signed in with GitHub's client when it can't list its hosts without a network", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-accounts-'))
  const client = join(folder, 'gh')
  // Rewrites the client. It gives out its token in every state, and `status` is the shell command
  // that runs when it is asked for anything else, such as its hosts.
  const answer = (status: string) =>
    writeFileSync(client, `#!/bin/sh\n[ "$2" = token ] && echo sample-token || ${status}\n`)
  // The script kills itself, so the client ends without an answer. That must not count as "no
  // hosts".
  answer('kill $$')
  chmodSync(client, 0o755)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  // Nothing listens there.
  vi.stubEnv('ORVO_GITHUB_ADDRESS', 'http://127.0.0.1:4')
  const database = openSample(folder)
  const accounts = new ForgeAccounts({ folder, database, emit() {} } as unknown as Backend)
  const hosts = async () => {
    // Drops the cached accounts, so that the client is read again. The error is expected, as the
    // forge can't be reached.
    await accounts.refresh({ forge: 'github', instance: 'github.com' }).catch(() => {})
    return (await accounts.list()).map(({ error, instance }) => [instance, error])
  }
  // The client has never listed a host, so the preset github.com is used. An unreachable forge is
  // no fault of the token, hence no error.
  expect(await hosts()).toEqual([['github.com', null]])
  answer('printf "github.com\\n127.0.0.1:4\\n"')
  const both = [
    ['github.com', null],
    ['127.0.0.1:4', null],
  ]
  expect(await hosts()).toEqual(both)
  // The hosts of the last successful listing are kept, not just the preset one.
  answer('kill $$')
  expect(await hosts()).toEqual(both)
  // This time the client does answer, and names no host, so the person counts as signed out.
  answer('echo "You are not logged in"')
  expect(await hosts()).toEqual([])
})

// The answer must come before the requests are given up, which is after 20 seconds.
const NO_WAIT = { timeout: 15_000 }
test("the account of GitHub's client is known at the next start while GitHub hangs", NO_WAIT, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-accounts-'))
  const script = '#!/bin/sh\n[ "$2" = token ] && echo sample-token || echo github.com\n'
  writeFileSync(join(folder, 'gh'), script, { mode: 0o755 })
  let isHanging = false
  const forge = createServer((_, response) => {
    // While hanging, the server accepts requests and leaves them open, which is harder to notice
    // than a refused connection.
    if (!isHanging) response.writeHead(200, { 'Content-Type': 'application/json' }).end('{"login":"мария"}')
  })
  onTestFinished(() => {
    // Requests left hanging would otherwise keep the server from closing.
    forge.closeAllConnections()
    forge.close()
  })
  await new Promise<void>(done => forge.listen(0, '127.0.0.1', done))
  vi.stubEnv('ORVO_GITHUB_ADDRESS', `http://127.0.0.1:${(forge.address() as AddressInfo).port}`)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  const database = openSample(folder)
  const listLogins = async () => {
    // A new object has no cached accounts, so it can only recall the token's owner from the
    // database.
    const accounts = new ForgeAccounts({ folder, database, emit() {} } as unknown as Backend)
    return (await accounts.list()).map(({ login }) => login)
  }
  // No owner is stored yet, so this waits for the forge's answer and stores it for the next start.
  expect(await listLogins()).toEqual(['мария'])
  // The answer is still new enough to be used without another question. The next start is on another day.
  vi.setSystemTime(Date.now() + 24 * 60 * 60_000)
  // Without fake timers, `setSystemTime` changes just the date, so real timeouts go on running.
  // This restores the date.
  onTestFinished(() => void vi.useRealTimers())
  isHanging = true
  expect(await listLogins()).toEqual(['мария'])
})

// The first account is "ann" and the second "bob". One of them is stored in the settings and the
// other comes from the client, in either order.
test.each(['the settings', "GitHub's client"])(
  'projects keep the account that they work with when another one is added in %s',
  async added => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-accounts-'))
    // With an empty name, the client lists no host, which means that nobody is signed in there.
    const signIn = (name: string) =>
      writeFileSync(
        join(folder, 'gh'),
        `#!/bin/sh\n[ "$2" = token ] && echo token-of-${name} || echo ${name && 'github.com'}\n`,
        { mode: 0o755 },
      )
    const forge = createServer(({ headers }, response) => {
      // The login is read from the token, so "token-of-ann" belongs to "ann".
      const [, login] = /token-of-(\w+)/.exec(headers.authorization ?? '') ?? []
      response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify({ login }))
    })
    onTestFinished(() => void forge.close())
    await new Promise<void>(done => forge.listen(0, '127.0.0.1', done))
    vi.stubEnv('ORVO_GITHUB_ADDRESS', `http://127.0.0.1:${(forge.address() as AddressInfo).port}`)
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
    const database = openSample(folder)
    for (const id of ['shop', 'new'])
      putProject(database.documents, { id, path: join(folder, id), name: id, scriptGroups: [] })
    const open = () => {
      const accounts = new ForgeAccounts({ folder, database, emit() {} } as unknown as Backend)
      // Only "shop" has worked with the first account, so "new" must not inherit it.
      accounts.findUsers = async () => ['shop']
      return accounts
    }
    const github = DEFAULT_FORGE_REF
    const add = async (accounts: ForgeAccounts, login: string) => {
      const viewer = { login, name: null, avatarUrl: null, scopes: null }
      await accounts.add(github, { token: `token-of-${login}` }, viewer, 'pat')
    }
    const speakerIn = async (accounts: ForgeAccounts, id: string) => {
      // The address names no user, so it can't settle which account is meant. The folder leads to
      // the project and its choice.
      const use = { ...github, root: join(folder, id), url: 'https://github.com/acme/shop' }
      return (await accounts.requireConnection(use, { isChange: true })).account.login
    }

    const inSettings = added === 'the settings'
    signIn(inSettings ? 'ann' : '')
    const before = open()
    if (!inSettings) await add(before, 'ann')
    expect(await speakerIn(before, 'shop')).toBe('ann')
    if (inSettings) await add(before, 'bob')
    else signIn('bob')
    // The former object could still use its cached accounts of the client, in which "bob" is
    // missing, so this case needs a restart.
    const accounts = inSettings ? before : open()
    await accounts.list()
    expect(await speakerIn(accounts, 'shop')).toBe('ann')
    // Nothing was chosen for "new", and a guess could post under the wrong name.
    await expect(speakerIn(accounts, 'new')).rejects.toThrow('You have several accounts.')
    // Takes "bob" away from projects that aren't listed, but "shop" has chosen "ann" and keeps
    // her.
    accounts.setProjects(github, 'bob', ['new'])
    expect(await speakerIn(accounts, 'new')).toBe('bob')
    // Stored accounts come before those of clients, so the order differs between the two cases.
    expect((await accounts.list()).map(({ login, projectIds }) => [login, projectIds])).toEqual(
      expect.arrayContaining([
        ['ann', ['shop']],
        ['bob', ['new']],
      ]),
    )
  },
)
