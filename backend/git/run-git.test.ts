import { chmodSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readCommitGraph } from './reads/commit-graph.ts'
import { fetchRepository } from './remotes.ts'
import { runGit } from './run-git.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.commit('first')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await repo.remove()
})

test('a remote that wants a login is told, and nobody is asked for it', async () => {
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.folder, 'none'))
  vi.stubEnv('GIT_ASKPASS', undefined)
  vi.stubEnv('SSH_ASKPASS', undefined)
  const server = createServer((_, response) =>
    response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="git"' }).end(),
  )
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  repo.git('remote', 'add', 'origin', `${address}/one.git`)
  await expect(fetchRepository({ cwd: repo.cwd, limit: 1 })).rejects.toThrow(`${address} asks for a login`)
  server.close()
})

test.runIf(process.platform !== 'win32')(
  'an older git does what it can, and says what it lacks',
  async () => {
    const path = process.env.PATH!
    repo.write(
      'bin/git',
      `#!/bin/sh\ncase "$*" in *worktree*-z | *merge-tree*) exit 129; esac\nPATH='${path}' exec git "$@"\n`,
    )
    chmodSync(join(repo.cwd, 'bin/git'), 0o755)
    vi.stubEnv('PATH', `${join(repo.cwd, 'bin')}${delimiter}${path}`)
    const graph = await readCommitGraph({ cwd: repo.cwd, mode: 'auto', branchRefs: [], limit: 5 })
    expect(graph.rows).toHaveLength(1)
    await expect(runGit(repo.cwd, ['merge-tree', '--write-tree', 'HEAD', 'HEAD'])).rejects.toThrow(
      'newer Git',
    )
  },
)
