import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { commitChanges, stagePath } from './changes.ts'
import { readConflictFile } from './conflicts.ts'
import { push } from './push.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
let lib: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  lib = new TestRepository()
  const settings = join(repo.folder, 'settings')
  writeFileSync(settings, '[protocol "file"]\n\tallow = always\n')
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings)
  lib.write('a', 'a')
  lib.commit('first')
  repo.git('submodule', '--quiet', 'add', lib.cwd, 'lib')
  repo.git('commit', '-qm', 'lib')
})
afterEach(async () => {
  await repo.remove()
  await lib.remove()
})
const commit = () => commitChanges({ cwd: repo.cwd, message: 'mine', noVerify: false, autoStageAll: true })
const committed = () => repo.git('rev-parse', 'HEAD:lib').trim()

test('"Commit all" leaves out a submodule that is only outdated after a pull', async () => {
  const older = committed()
  lib.write('a', 'b')
  const newer = lib.commit('newer').trim()
  // A pull brings a commit in which a colleague has updated the submodule.
  repo.git('switch', '-qc', 'theirs')
  repo.git('update-index', '--cacheinfo', `160000,${newer},lib`)
  repo.git('commit', '-qm', 'update lib')
  repo.git('switch', '-q', 'main')
  repo.git('merge', '-q', 'theirs')
  repo.write('mine', 'x')
  expect(await commit()).toMatchObject({ behind: ['lib'] })
  expect([committed(), repo.git('status', '--porcelain')]).toEqual([newer, ' M lib\n'])
  await expect(commit()).rejects.toThrow('git submodule update')
  await stagePath({ cwd: repo.cwd, path: 'lib' })
  await commit()
  expect(committed()).toBe(older)
})

test('files that have changed in a submodule are told, because nothing of them can be staged', async () => {
  repo.write('lib/a', 'edited')
  const refusal = 'Files in lib have changed, which can only be committed there'
  await expect(stagePath({ cwd: repo.cwd, path: 'lib' })).rejects.toThrow(refusal)
  await expect(commit()).rejects.toThrow(refusal)
  repo.write('mine', 'x')
  await commit()
  expect(repo.git('status', '--porcelain')).toBe(' M lib\n')
})

test('a submodule in conflict can be read after somebody has moved it to a third commit', async () => {
  const [first, ...sides] = [committed(), 'ours', 'theirs'] as const
  for (const side of sides) {
    lib.git('switch', '-qc', side, first)
    const commit = lib.commit(side)
    repo.git('switch', '-qc', side, 'main')
    repo.git('update-index', '--cacheinfo', `160000,${commit},lib`)
    repo.git('commit', '-qm', side)
  }
  repo.git('-C', 'lib', 'fetch', '-q')
  repo.git('submodule', '--quiet', 'update')
  expect(() => repo.git('merge', 'ours')).toThrow('git merge')
  const read = () => readConflictFile({ cwd: repo.cwd, path: 'lib' })
  expect(await read()).toMatchObject({ isEdited: false })
  repo.git('-C', 'lib', 'checkout', '-q', first)
  expect(await read()).toMatchObject({ isEdited: true })
})

test("a push checks the submodules' commits if the person's settings say so", async () => {
  repo.git('init', '-q', '--bare', '../remote.git')
  repo.git('remote', 'add', 'origin', join(repo.folder, 'remote.git'))
  repo.git('push', '-qu', 'origin', 'main')
  repo.git(
    '-C',
    'lib',
    '-c',
    'user.name=a',
    '-c',
    'user.email=a@b.c',
    'commit',
    '-q',
    '--allow-empty',
    '-m',
    'own',
  )
  expect(await commit()).toMatchObject({ behind: [] })
  repo.git('config', 'push.recurseSubmodules', 'check')
  await expect(push(repo.cwd)).rejects.toThrow('new commits of lib')
  repo.git('config', '--unset', 'push.recurseSubmodules')
  await push(repo.cwd)
  expect(repo.git('rev-parse', 'origin/main')).toBe(repo.git('rev-parse', 'main'))
})
