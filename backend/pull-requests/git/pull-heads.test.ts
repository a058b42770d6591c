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

test('a pull request fetches no earlier commits into a clone that has only the latest ones', async () => {
  repo.write('price.txt', 'apples 1\n')
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'pears')
  repo.write('price.txt', 'pears 2\n')
  const pears = repo.commit('Sell pears')
  repo.git('switch', '-q', 'main')
  repo.write('news.txt', 'Open on Sunday\n')
  const cloned = repo.commit('Tell the news')
  const cwd = join(repo.folder, 'quick')
  repo.git('clone', '-q', '--depth', '1', pathToFileURL(repo.cwd).href, cwd)
  repo.trust(cwd)
  const inClone = (...args: string[]) => repo.git('-C', cwd, ...args).trim()
  const open = async (number: number, branch: string, headSha: string) => {
    const pullRef = `refs/heads/${branch}`
    const pull = { ...PULL, number, cwd, pullRef, headRef: branch, headSha, baseRef: 'main', mergeRef: null }
    await fetchPullRef(pull)
    const baseSha = repo.git('rev-parse', 'main').trim()
    const range = await fetchPull({ ...pull, baseSha, headUrl: null, webUrl: '' })
    const { files } = (await readPullDiff({ cwd, ...range }))!
    return files.map(({ path }) => path)
  }
  await expect(open(7, 'pears', pears)).rejects.toMatchObject({ reason: 'cutOff' })
  expect(inClone('rev-list', '--all')).toBe(cloned)

  // A branch that began after the clone needs only new commits.
  inClone('switch', '-q', '-c', 'plums')
  writeFileSync(join(cwd, 'plums.txt'), 'plums 3\n')
  inClone('add', '--all')
  inClone('-c', 'user.name=Ann', '-c', 'user.email=ann@example.com', 'commit', '-q', '-m', 'Sell plums')
  inClone('push', '-q', 'origin', 'plums')
  repo.write('news.txt', 'Closed on Monday\n')
  repo.commit('Tell more news')
  expect(await open(8, 'plums', inClone('rev-parse', 'HEAD'))).toEqual(['plums.txt'])

  // Without the commit at which it began, all news would be shown as deleted.
  inClone('fetch', '-q', '--depth', '1', 'origin', 'pears')
  await expect(open(7, 'pears', pears)).rejects.toMatchObject({ reason: 'cutOff' })
  inClone('fetch', '-q', '--unshallow')
  expect(await open(7, 'pears', pears)).toEqual(['price.txt'])
})
