import { chmodSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStash } from './stashes.ts'
import { readBlame } from './reads/blame.ts'
import { inOneCommand } from './locate-repository.ts'
import { requireRepository } from './repository.ts'
import { initRepository } from './init-repository.ts'
import { fetchRepository } from './remotes.ts'
import { commitChanges, stageAll } from './changes.ts'
import { abortOperation, mergeBranch } from './run-operation.ts'
import { runGit, untrustedPrograms } from './run-git.ts'
import { TestRepository } from './test-repository.ts'
import { readWorktree } from './worktrees/worktree-changes.ts'

let repo: TestRepository
let cwd: string
const ran = () => join(repo.folder, 'ran')
const readRan = () =>
  existsSync(ran()) ? [...new Set(readFileSync(ran(), 'utf8').trim().split('\n'))].toSorted() : []
/** Returns a shell command that records its run in a file and then runs `command`. */
const program = (name: string, command = 'false') => `echo ${name} >> '${ran()}'; ${command}`
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
  vi.stubEnv('ORVO_DATA', join(repo.folder, 'data'))
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await repo.remove()
})

/** Runs typical git commands. They would start every kind of program that a repository's settings can name. */
async function work(): Promise<void> {
  await readWorktree({ cwd })
  await readBlame({ cwd, path: 'file', rev: null, ignoreWhitespace: false })
  await fetchRepository({ cwd, limit: 1 }).catch(() => {})
  repo.write('file', `${Math.random()}\n`)
  await stageAll({ cwd })
  await createStash({ cwd, message: null, includeUntracked: false })
  await mergeBranch({ cwd, name: 'other', noFf: true })
  await abortOperation({ cwd })
  repo.write('new', `${Math.random()}\n`)
  await commitChanges({ cwd, message: 'One', noVerify: false, autoStageAll: true })
}

test("programs in a repository's settings run only when the person trusts them", async () => {
  repo.write('.gitattributes', 'file filter=a diff=a merge=a\n')
  repo.write('hooks/pre-commit', `#!/bin/sh\n${program('hook', 'true')}\n`)
  chmodSync(join(cwd, 'hooks/pre-commit'), 0o755)
  repo.write('ext', program('ext'))
  for (const [branch, text] of Object.entries({ first: 'a', other: 'b', main: 'c' })) {
    repo.git('switch', '-q', ...(branch === 'main' ? ['-c', 'main', 'first'] : ['-c', branch]))
    repo.write('file', `${text}\n`)
    repo.commit(branch)
  }
  const programs = {
    'core.fsmonitor': program('fsmonitor'),
    'core.sshCommand': program('ssh'),
    'filter.a.clean': program('clean', 'cat'),
    'filter.a.smudge': program('smudge', 'cat'),
    'diff.a.textconv': program('textconv', 'cat'),
    'merge.a.driver': program('merge'),
    'remote.one.uploadpack': program('uploadpack'),
    'protocol.ext.allow': 'always',
  }
  const others = {
    'core.hooksPath': 'hooks',
    'filter.a.required': 'true',
    'remote.one.url': cwd,
    'remote.two.url': 'ssh://nowhere/repo',
    'remote.three.url': `ext::sh ${join(cwd, 'ext')}`,
  }
  for (const [key, value] of Object.entries({ ...programs, ...others })) repo.git('config', key, value)
  await work()
  // Of all programs, only a hook ran: hooks run with commands that a person gives, such as a commit.
  expect(readRan()).toEqual(['hook'])

  const repository = await requireRepository(cwd)
  const named = await untrustedPrograms.list(repository)
  expect(named.toSorted()).toEqual(
    Object.entries(programs)
      .map(([key, value]) => `${key.toLowerCase()} = ${value}`)
      .toSorted(),
  )
  await untrustedPrograms.trust(repository, named.slice(1))
  expect(await untrustedPrograms.list(repository)).toEqual(named)
  await untrustedPrograms.trust(repository, named)
  expect(await untrustedPrograms.list(repository)).toEqual([])
  await work()
  expect(readRan()).toEqual([
    'clean',
    'ext',
    'fsmonitor',
    'hook',
    'merge',
    'smudge',
    'ssh',
    'textconv',
    'uploadpack',
  ])
})

test.each(['hooks', '.git/hooks'])('a fetch runs no hook from %s', async folder => {
  repo.commit('first')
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

test('programs of a nested repository need trust too, because git looks into it', async () => {
  const inner = join(cwd, 'inner')
  repo.commit('first')
  repo.git('init', '-q', inner)
  repo.write('inner/file', 'a')
  repo.git('-C', inner, 'add', '--all')
  repo.git('-C', inner, '-c', 'user.name=T', '-c', 'user.email=t@t', 'commit', '-q', '-m', 'inner')
  repo.git('add', 'inner')
  repo.git('-C', inner, 'config', 'core.fsmonitor', program('inner'))
  await readWorktree({ cwd })
  expect(readRan()).toEqual([])
  const repository = await requireRepository(cwd)
  await untrustedPrograms.trust(repository, await untrustedPrograms.list(repository))
  await readWorktree({ cwd })
  expect(readRan()).toEqual(['inner'])
})

test('only programs that may have come with the repository need trust', async () => {
  const repository = await requireRepository(cwd)
  const isAsked = async (key: string, value: string) => {
    repo.git('config', key, value)
    const asked = (await untrustedPrograms.list(repository)).length > 0
    repo.git('config', '--unset', key)
    return asked
  }
  const harmless = [
    ['core.fsmonitor', 'true'],
    ['core.hooksPath', '.husky/_'],
    ['filter.lfs.process', 'git-lfs filter-process --skip'],
    ['filter.lfs.clean', 'git-lfs clean -- %f'],
    ['credential.helper', 'store'],
  ] as const
  const others = [
    ['filter.lfs.clean', 'git-lfs clean -- %f; x'],
    ['credential.https://a.b.helper', 'store; x'],
    ['include.path', '../more'],
  ] as const
  repo.write('more', '[core]\n\tsshCommand = x\n')
  for (const [key, value] of harmless) expect([key, await isAsked(key, value)]).toEqual([key, false])
  for (const [key, value] of others) expect([key, await isAsked(key, value)]).toEqual([key, true])

  // For logins, git uses the person's own credential helper, and not the one that the repository names.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.folder, 'global'))
  repo.git('config', '--global', 'credential.https://a.b.helper', '!mine')
  repo.git('config', 'credential.helper', '!theirs')
  const helpers = await runGit(cwd, ['config', '--get-regexp', '^credential'])
  expect(helpers.trim().split('\n').slice(-2)).toEqual([
    'credential.helper ',
    'credential.https://a.b.helper !mine',
  ])
  // A repository that Orvo itself created is trusted without asking.
  const own = join(cwd, 'own')
  mkdirSync(own)
  await initRepository({ cwd: own })
  repo.git('-C', own, 'config', 'core.sshCommand', 'ssh -v')
  const made = await inOneCommand(() => requireRepository(own))
  expect(await untrustedPrograms.list(made)).toEqual([])
  expect(await untrustedPrograms.list(repository)).toEqual(['credential.helper = !theirs'])
})
