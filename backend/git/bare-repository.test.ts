/*
 * Builds bare repositories with a worktree beside their data, and checks that opening or
 * initializing their folder is refused with advice, while the worktree works as usual. A checkout
 * whose settings place its files elsewhere is refused too.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { initRepository } from './init-repository.ts'
import { requireRepository } from './repository.ts'
import { TestRepository } from './test-repository.ts'
import { readRepoSnapshot } from './watch/repo-snapshot.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.commit('first')
})
afterEach(() => repo.remove())

test.each([
  ['in the folder itself', ''],
  ['in a hidden folder', '.bare'],
])('a bare repository %s is told from none, and its worktrees are named', async (_, place) => {
  const top = join(repo.folder, 'shop')
  repo.git('clone', '-q', '--bare', '.', join(top, place))
  // For `.bare`, the folder has only this link to the repository. With an empty `place`, the
  // folder is the repository.
  if (place) writeFileSync(join(top, '.git'), `gitdir: ./${place}\n`)
  // Git names the new branch after the folder, hence `develop` both in the advice and in the
  // summary.
  repo.git('--git-dir', join(top, place), 'worktree', 'add', '-q', join(top, 'develop'))
  repo.trust(top)
  repo.trust(join(top, 'develop'))
  const advice = 'Add the folder of a worktree as a project instead, such as develop.'
  await expect(readRepoSnapshot({ cwd: top, limit: 1 })).rejects.toThrow(advice)
  await expect(initRepository({ cwd: top })).rejects.toThrow(advice)
  await expect(requireRepository(top)).rejects.toThrow(advice)
  const { summary } = (await readRepoSnapshot({ cwd: join(top, 'develop'), limit: 1 }))!
  expect(summary.branch).toBe('develop')
  // One matching name doesn't make a bare repository: `HEAD` and `objects` are needed too.
  mkdirSync(join(repo.folder, 'config'))
  expect(await readRepoSnapshot({ cwd: repo.folder, limit: 1 })).toBeNull()
})

test('a repository whose files are elsewhere is refused as a whole', async () => {
  repo.git('config', 'core.worktree', repo.folder)
  await expect(readRepoSnapshot({ cwd: repo.cwd, limit: 1 })).rejects.toThrow(repo.folder)
})
