import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { checkoutReference } from './branches.ts'
import { cloneRepository } from './clone-repository.ts'
import { initRepository } from './init-repository.ts'
import { fetchRepository } from './remotes.ts'
import { isTrusted, trustRepository } from './trust.ts'
import { TestRepository } from './test-repository.ts'
import { readChangeDigest } from './watch/change-digest.ts'
import { readWorktree } from './worktrees/worktree-changes.ts'
import { removeWorktree } from './worktrees/remove-worktree.ts'
import { mergeWorktree } from './worktrees/worktree-merge.ts'
import { addWorktree, listWorktrees, repairWorktrees } from './worktrees/worktrees.ts'

let repo: TestRepository
let cwd: string
const at = (name: string) => join(repo.folder, name)
const readRan = () => (existsSync(at('ran')) ? readFileSync(at('ran'), 'utf8').trim().split('\n') : [])
/** Returns a shell command that records its run in a file and then runs `command`. */
const program = (name: string, command = 'false') => `echo ${name} >> ${quoteWord(at('ran'))}; ${command}`
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
  vi.stubEnv('GIT_CONFIG_GLOBAL', at('global'))
  const own = '[protocol "file"]\n\tallow = always\n[user]\n\tname = Test\n\temail = test@example.com\n'
  writeFileSync(at('global'), own)
  repo.commit('first')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await repo.remove()
})

/** Adds a submodule `lib` to the repository. */
function addSubmodule(): void {
  repo.git('clone', '-q', '--bare', '.', '../lib')
  repo.git('submodule', '--quiet', 'add', at('lib'), 'lib')
  repo.commit('lib')
}
/** Makes a folder whose `.git` is a file, as in a worktree. */
function lead(folder: string, gitDir: string): string {
  repo.write(`${folder}/.git`, `gitdir: ${gitDir}\n`)
  return join(cwd, folder)
}

test.each<[string, () => string]>([
  ['a subfolder', () => join(cwd, 'a')],
  [
    'a subfolder with an empty `.git`',
    () => (mkdirSync(join(cwd, 'a/.git'), { recursive: true }), join(cwd, 'a')),
  ],
  ['a worktree', () => (repo.git('worktree', 'add', '-q', '../tree'), at('tree'))],
  ['a submodule', () => (addSubmodule(), join(cwd, 'lib'))],
  [
    'a submodule of a worktree',
    () => {
      addSubmodule()
      repo.git('worktree', 'add', '-q', '../tree')
      repo.git('-C', '../tree', 'submodule', '--quiet', 'update', '--init')
      return at('tree/lib')
    },
  ],
  [
    'a worktree of a submodule',
    () => {
      addSubmodule()
      repo.git('-C', 'lib', 'worktree', 'add', '-q', at('tree'))
      return at('tree')
    },
  ],
])('git runs in %s of a trusted repository', async (_, make) => {
  expect(isTrusted(make())).toBe(true)
})

test.each<[string, () => string]>([
  ['a copy', () => (cpSync(cwd, at('copy'), { recursive: true }), at('copy'))],
  [
    'another repository at its place',
    () => {
      renameSync(join(cwd, '.git'), at('old'))
      cpSync(at('old'), join(cwd, '.git'), { recursive: true })
      return cwd
    },
  ],
  ['a nested repository', () => (repo.git('clone', '-q', '.', 'inner'), join(cwd, 'inner'))],
  ['a folder that leads to it', () => lead('../thief', join(cwd, '.git'))],
  [
    'a link that leads to it',
    () => {
      repo.write('../thief/a', '')
      symlinkSync(join(cwd, '.git'), at('thief/.git'))
      return at('thief')
    },
  ],
  [
    'a folder that leads to its worktree',
    () => {
      repo.git('worktree', 'add', '-q', '../tree')
      return lead('../thief', join(cwd, '.git/worktrees/tree'))
    },
  ],
  [
    'a folder that leads to its submodule',
    () => {
      addSubmodule()
      return lead('../thief', join(cwd, '.git/modules/lib'))
    },
  ],
  [
    'a folder whose path leads to its submodule only if it is shortened',
    () => {
      addSubmodule()
      repo.write('inner/a/b/c/file', '')
      symlinkSync(join(cwd, 'inner/a/b/c'), join(cwd, 'inner/link'))
      cpSync(join(cwd, '.git'), join(cwd, 'inner/a/.git/modules/lib'), { recursive: true })
      return lead('inner', 'link/../../.git/modules/lib')
    },
  ],
  [
    'a folder whose path leads to its submodule only if it is read as text',
    () => {
      addSubmodule()
      repo.write('inner/.git', Buffer.from('gitdir: \xff\n', 'latin1'))
      symlinkSync(join(cwd, '.git/modules/lib'), join(cwd, 'inner/\uFFFD'))
      return join(cwd, 'inner')
    },
  ],
  ['a folder that leads to a missing submodule', () => lead('inner', '../.git/modules/lib')],
])('the trust in a repository is not for %s', async (_, make) => {
  const folder = make()
  expect(isTrusted(folder)).toBe(false)
  await expect(readWorktree({ cwd: folder })).rejects.toMatchObject({ reason: 'untrusted' })
  trustRepository(folder)
  expect(isTrusted(folder)).toBe(true)
})

test('no program of an unpacked repository starts before the person trusts it', async () => {
  repo.git('clone', '-q', '.', '../unpacked')
  repo.git('-C', '../unpacked', 'config', 'core.fsmonitor', program('fsmonitor'))
  // Git itself follows `commondir` to the settings, whatever the folder's name is.
  const hidden = at('unpacked/.git/two\nlines')
  mkdirSync(hidden)
  for (const name of ['config', 'objects', 'refs', 'packed-refs'])
    renameSync(at(`unpacked/.git/${name}`), join(hidden, name))
  writeFileSync(at('unpacked/.git/commondir'), 'two\nlines\n')
  const look = () => readWorktree({ cwd: at('unpacked') })
  await expect(look()).rejects.toMatchObject({ reason: 'untrusted' })
  await expect(initRepository({ cwd: at('unpacked') })).rejects.toThrow('already has a repository')
  expect(readRan()).toEqual([])
  trustRepository(at('unpacked'))
  await look()
  expect(readRan()).toContain('fsmonitor')
})

test('a repository that Orvo created or cloned is trusted, also after it was moved with its worktrees', async () => {
  const path = await cloneRepository({ url: cwd, parentDir: at('code') })
  expect(isTrusted(path)).toBe(true)
  repo.git('-C', path, 'worktree', 'add', '-q', at('tree'))
  renameSync(path, at('moved'))
  await repairWorktrees({ from: path, cwd: at('moved') })
  expect([at('moved'), at('tree')].map(isTrusted)).toEqual([true, true])
  repo.write('../new/file', '')
  await initRepository({ cwd: at('new') })
  expect(isTrusted(at('new'))).toBe(true)
})

test('a copied project can neither delete the worktrees of the original nor merge into them', async () => {
  repo.git('worktree', 'add', '-q', '-b', 'login', '../login')
  cpSync(cwd, at('copy'), { recursive: true })
  trustRepository(at('copy'))
  const removal = { cwd: at('copy'), path: at('login'), onlyIfSaved: false, targetBranch: null }
  await expect(removeWorktree(removal)).rejects.toThrow('is no worktree of this project')
  const { path } = await addWorktree({ cwd: at('copy'), parent: at('trees'), name: 'own', start: null })
  writeFileSync(join(path, 'new'), '')
  const merge = { projectCwd: at('copy'), worktreePath: path, targetBranch: 'login', message: 'New' }
  await mergeWorktree({ ...merge, autoStageAll: true })
  const lastOf = (folder: string) => repo.git('-C', folder, 'log', '-1', '--format=%s', 'login').trim()
  expect([lastOf(at('copy')), lastOf(cwd), existsSync(at('login/new'))]).toEqual(['New', 'first', false])
  expect(await listWorktrees({ cwd })).toMatchObject([{ path: at('login'), dirty: false }])
})

test("a comparison with a branch doesn't enter a stranger's folder that the branch calls its submodule", async () => {
  repo.write('.gitmodules', '[submodule "lib"]\n\tpath = lib\n\turl = ./lib\n')
  repo.git('update-index', '--add', '--cacheinfo', `160000,${repo.commit('modules')},lib`)
  repo.git('commit', '-q', '-m', 'link')
  repo.git('clone', '-q', '.', 'lib')
  repo.git('-C', 'lib', 'config', 'diff.external', program('diff'))
  repo.git('rm', '-q', '--cached', 'lib')
  repo.git('config', '--global', 'diff.submodule', 'diff')
  await readChangeDigest({ cwd })
  expect(readRan()).toEqual([])
})

test('a switch takes submodules along if the person wants that', async () => {
  addSubmodule()
  repo.git('-C', cwd, 'submodule', '--quiet', 'add', join(repo.folder, 'lib'), 'other')
  repo.git('-C', cwd, 'commit', '-q', '-m', 'other')
  repo.git('-C', cwd, 'switch', '-q', '-c', 'newer')
  const parts = ['lib', 'other'].map(name => join(cwd, name))
  for (const part of parts) repo.git('-C', part, 'commit', '-q', '--allow-empty', '-m', 'newer')
  repo.git('-C', cwd, 'commit', '-q', '-a', '-m', 'newer')
  const goTo = async (name: string) => {
    await checkoutReference({ cwd, name, kind: 'local', limit: 1 })
    return parts.map(part => repo.git('-C', part, 'log', '-1', '--format=%s').trim())
  }
  expect(await goTo('main')).toEqual(['newer', 'newer'])
  await goTo('newer')
  repo.git('config', '--global', 'submodule.recurse', 'true')
  expect(await goTo('main')).toEqual(['first', 'first'])
  repo.git('-C', parts[0]!, 'commit', '-q', '--allow-empty', '-m', 'own')
  expect(await goTo('newer')).toEqual(['own', 'newer'])
})

test.each(['hooks', '.git/hooks'])('a fetch runs no hook from %s', async folder => {
  repo.git('clone', '-q', '--bare', cwd, join(repo.folder, 'remote'))
  repo.git('remote', 'add', 'origin', join(repo.folder, 'remote'))
  const hook = `${folder}/reference-transaction`
  repo.write(hook, `#!/bin/sh\n${program('hook', 'true')}\n`)
  chmodSync(join(cwd, hook), 0o755)
  if (folder === 'hooks') repo.git('config', 'core.hooksPath', folder)
  await fetchRepository({ cwd, limit: 1 })
  expect(repo.git('branch', '--remotes')).toContain('origin/')
  expect(readRan()).toEqual([])
})
