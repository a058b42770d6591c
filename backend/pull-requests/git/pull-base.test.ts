import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestRepository } from '../../git/test-repository.ts'
import { describeUnpublished } from '../../git/unpublished.ts'
import { hasBase } from './pull-base.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.write('a', 'a')
  repo.commit('first')
  repo.git('init', '-q', '--bare', '../remote.git')
  repo.git('remote', 'add', 'origin', join(repo.folder, 'remote.git'))
  repo.git('push', '-q', 'origin', 'main')
})
afterEach(() => repo.remove())

test('names the unpublished commits that a pull request would publish as well', async () => {
  const cwd = repo.cwd
  const isThere = (base: string, mayBeOld = false) =>
    hasBase({ cwd, remote: 'origin', base, login: null, mayBeOld })
  repo.git('switch', '-qc', 'redesign')
  repo.write('b', 'b')
  repo.commit('WIP: my half-done redesign')
  repo.git('switch', '-qc', 'task')
  repo.write('c', 'c')
  repo.commit('the work')
  expect([await isThere('main'), await isThere('redesign', true)]).toEqual([true, false])
  expect(await describeUnpublished({ cwd, branch: 'redesign' })).toBe(
    "1 commit of redesign that you haven't pushed: “WIP: my half-done redesign”",
  )
  expect(await describeUnpublished({ cwd, branch: 'main' })).toBeNull()
  // The branch is deleted at the remote, and the local state of the last fetch still has it.
  repo.git('push', '-q', 'origin', 'redesign')
  repo.git('--git-dir', '../remote.git', 'branch', '-D', 'redesign')
  expect([await isThere('redesign', true), await isThere('redesign')]).toEqual([true, false])
})
