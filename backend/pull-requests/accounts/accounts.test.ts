import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { Backend } from '../../service.ts'
import { ForgeAccounts } from './accounts.ts'
import { readCliHosts, readCliLogin } from './command-line-clients.ts'

vi.mock('../git/pull-client.ts', () => ({
  pullClient: {
    run: (task: string, payload: never) => (task === 'readCliHosts' ? readCliHosts : readCliLogin)(payload),
  },
}))
afterEach(() => vi.unstubAllEnvs())

test("the person stays signed in with GitHub's client when it can't list its hosts without a network", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-accounts-'))
  const client = join(folder, 'gh')
  const answer = (status: string) =>
    writeFileSync(client, `#!/bin/sh\n[ "$2" = token ] && echo sample-token || ${status}\n`)
  answer('kill $$')
  chmodSync(client, 0o755)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  // Nothing listens there.
  vi.stubEnv('ORVO_GITHUB_ADDRESS', 'http://127.0.0.1:4')
  const database = { documents: { list: () => [] } }
  const accounts = new ForgeAccounts({ folder, database, emit() {} } as unknown as Backend)
  const hosts = async () => {
    await accounts.refresh({ forge: 'github', instance: 'github.com' }).catch(() => {})
    return (await accounts.list()).map(({ error, instance }) => [instance, error])
  }
  expect(await hosts()).toEqual([['github.com', null]])
  answer('printf "github.com\\n127.0.0.1:4\\n"')
  const both = [
    ['github.com', null],
    ['127.0.0.1:4', null],
  ]
  expect(await hosts()).toEqual(both)
  answer('kill $$')
  expect(await hosts()).toEqual(both)
  answer('echo "You are not logged in"')
  expect(await hosts()).toEqual([])
})
