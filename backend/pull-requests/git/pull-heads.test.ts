import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { quoteWord } from '@system/shells.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { fetchRepository } from '../../git/remotes.ts'
import { TestRepository } from '../../git/test-repository.ts'
import { fetchPull, fetchPullRef, readPullDiff } from './pull-heads.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
})
afterEach(() => repo.remove())

const PULL = { place: 'pull', number: 7, remote: 'origin', login: null }
test.each([
  ['a fetch', () => fetchRepository({ cwd: repo.cwd, limit: 1 })],
  ['a fetch that nobody asked for', () => fetchRepository({ cwd: repo.cwd, limit: 1, unasked: true })],
  ['the fetch of a pull request', () => fetchPullRef({ ...PULL, cwd: repo.cwd, pullRef: 'refs/heads/main' })],
])('%s succeeds while another one in a terminal brings the same branch', async (_, fetch) => {
  const { cwd } = repo
  repo.commit('first')
  const remote = join(repo.folder, 'remote.git')
  repo.git('clone', '-q', '--bare', cwd, remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('fetch', '-q')
  const person = ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.com']
  const commit = ['commit-tree', '-p', 'main', '-m', 'Theirs', 'main^{tree}']
  const tip = repo.git('-C', remote, ...person, ...commit).trim()
  repo.git('-C', remote, 'update-ref', 'refs/heads/main', tip)
  // Git calls this program when the fetch has read its branches, and before it writes them.
  const between = join(repo.folder, 'between')
  const git = `env -u GIT_DIR -u GIT_CONFIG_PARAMETERS git -C ${quoteWord(cwd)}`
  const inTerminal = `${git} fetch --quiet --upload-pack git-upload-pack </dev/null >&2`
  writeFileSync(between, `#!/bin/sh\n${inTerminal}\nexec "$@"\n`, { mode: 0o755 })
  const setting = `uploadpack.packObjectsHook=${quoteWord(between)}`
  repo.git('config', 'remote.origin.uploadpack', `git -c ${quoteWord(setting)} upload-pack`)
  await fetch()
  expect(repo.git('rev-parse', 'origin/main').trim()).toBe(tip)
})

test('in a clone with only the latest commits, a pull request shows no news of its target branch as deleted', async () => {
  repo.write('price.txt', 'apples 1\n')
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'pears')
  repo.write('price.txt', 'pears 2\n')
  const headSha = repo.commit('Sell pears')
  repo.git('switch', '-q', 'main')
  repo.write('news.txt', 'Open on Sunday\n')
  const baseSha = repo.commit('Tell the news')
  const cwd = join(repo.folder, 'quick')
  repo.git('clone', '-q', '--depth', '1', pathToFileURL(repo.cwd).href, cwd)
  repo.trust(cwd)
  const refs = { baseRef: 'main', headRef: 'pears', pullRef: 'refs/heads/pears', mergeRef: null }
  const range = await fetchPull({ ...PULL, ...refs, cwd, baseSha, headSha, headUrl: null, webUrl: '' })
  const { files } = (await readPullDiff({ cwd, ...range }))!
  expect(files.map(({ path }) => path)).toEqual(['price.txt'])
})
