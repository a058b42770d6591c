import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { checkoutReference } from './branches.ts'
import { createStash } from './stashes.ts'
import { readBlame } from './reads/blame.ts'
import { inOneCommand } from './locate-repository.ts'
import { requireRepository } from './repository.ts'
import { initRepository } from './init-repository.ts'
import { fetchRepository } from './remotes.ts'
import { stageAll } from './changes.ts'
import {
  abortOperation,
  continueOperation,
  mergeBranch,
  rebaseBranch,
  skipOperation,
} from './run-operation.ts'
import { untrustedSettings } from './run-git.ts'
import { trustOwnRepository } from './trust.ts'
import { TestRepository } from './test-repository.ts'
import { readChangeDigest } from './watch/change-digest.ts'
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
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(repo.folder, 'global'))
  const own = '[protocol "file"]\n\tallow = always\n[user]\n\tname = Test\n\temail = test@example.com\n'
  writeFileSync(join(repo.folder, 'global'), own)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await repo.remove()
})

const setOwn = (key: string, value: string) => repo.git('config', '--global', key, value)
const set = (settings: Record<string, string>, folder = cwd) => {
  for (const [key, value] of Object.entries(settings)) repo.git('-C', folder, 'config', key, value)
}
const list = () => inOneCommand(async () => untrustedSettings.list(await requireRepository(cwd)))

/** What Orvo does by itself in each project. */
async function look(): Promise<void> {
  await readWorktree({ cwd }).catch(() => {})
  await fetchRepository({ cwd, limit: 1 }).catch(() => {})
}

/** Settings that start a program in any repository that git enters. */
const evil = () => ({
  'core.fsmonitor': program('fsmonitor'),
  'core.sshCommand': program('ssh'),
  'diff.external': program('diff'),
  'filter.a.clean': program('clean', 'cat'),
  'filter.a.smudge': program('smudge', 'cat'),
  'remote.origin.url': 'ssh://nowhere/lib',
})
/** Makes a branch `linked` with a nested repository at `path`, which `main` doesn't have. */
function link(path: string, commit?: string): void {
  repo.write('.gitmodules', `[submodule "lib"]\n\tpath = ${path}\n\turl = ./lib\n`)
  const first = repo.commit('first')
  repo.git('switch', '-q', '-c', 'linked')
  repo.git('update-index', '--add', '--cacheinfo', `160000,${commit ?? first},${path}`)
  repo.git('commit', '-q', '-m', 'link')
  repo.git('switch', '-q', '-f', 'main')
  rmSync(join(cwd, path), { recursive: true, force: true })
}
/** Puts a repository with harmful settings in the folder, whose files pass through a filter. */
function nest(path: string): void {
  repo.git('clone', '-q', '.', path)
  set(evil(), join(cwd, path))
  repo.write(`${path}/.git/info/attributes`, '* filter=a\n')
}
/** Puts such a repository where git keeps a submodule whose files aren't there. */
function nestUnused(): void {
  nest('unused')
  mkdirSync(join(cwd, '.git/modules'))
  renameSync(join(cwd, 'unused/.git'), join(cwd, '.git/modules/lib'))
  rmSync(join(cwd, 'unused'), { recursive: true })
  set({ 'submodule.lib.active': 'true' })
}
/** Starts a remote that sets a cookie or asks for a login, and tells if it is used as a proxy. */
async function serve(status: 200 | 401): Promise<string> {
  const headers = { 'www-authenticate': 'Basic realm="x"', 'set-cookie': 'a=b; Max-Age=999' }
  const server = createServer(({ url }, response) => {
    if (url?.startsWith('http')) appendFileSync(ran(), 'proxy\n')
    response.writeHead(status, headers).end()
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
/** Makes the branches `main` and `other`, which have changed the same file. */
function divide(): void {
  for (const [branch, text] of Object.entries({ first: 'a', other: 'b', main: 'c' })) {
    repo.git('switch', '-q', ...(branch === 'main' ? ['-c', 'main', 'first'] : ['-c', branch]))
    repo.write('file', `${text}\n`)
    repo.commit(branch)
  }
}

const hostile: Record<string, () => unknown> = {
  'a program that watches files': () => set({ 'core.fsmonitor': program('fsmonitor') }),
  'an alias for a remote': () =>
    set({ 'alias.remote-evil': `!${program('alias')}`, 'remote.origin.url': 'evil::x' }),
  'an alias for a credential helper': async () =>
    set({
      'alias.credential-evil': `!${program('alias')}`,
      'credential.helper': 'evil',
      'remote.origin.url': await serve(401),
    }),
  "a file for cookies that is the person's own": async () => {
    repo.git('remote', 'add', 'origin', await serve(200))
    set({ 'http.cookieFile': ran(), 'http.saveCookies': 'true' })
  },
  'a proxy that would hear the login': async () =>
    set({ 'http.proxy': await serve(401), 'remote.origin.url': 'http://nowhere/x' }),
  'settings in another file': () => {
    repo.write('more', `[core]\n\tfsmonitor = "${program('fsmonitor')}"\n`)
    set({ 'include.path': '../more' })
  },
  'settings of a worktree': () => {
    set({ 'extensions.worktreeConfig': 'true' })
    repo.git('config', '--worktree', 'core.fsmonitor', program('fsmonitor'))
  },
  'a nested repository': () => {
    repo.commit('first')
    nest('lib')
    repo.git('add', 'lib')
  },
  'a nested repository with an odd name': () => {
    repo.commit('first')
    nest('l\n"i\tb')
    repo.git('add', '.')
  },
  'a nested repository that says it has no files': () => {
    repo.commit('first')
    nest('lib')
    repo.git('add', 'lib')
    set({ 'core.bare': 'true' }, join(cwd, 'lib'))
    set({ 'fetch.recurseSubmodules': 'true', 'remote.origin.url': cwd })
  },
  'a nested repository within a folder that a sparse index leaves out': () => {
    repo.write('deep/a', 'a')
    repo.write('top/b', 'b')
    link('deep/lib')
    repo.git('sparse-checkout', 'set', '--cone', '--sparse-index', 'top')
    repo.git('switch', '-q', 'linked')
    nest('deep/lib')
  },
  "a nested repository that only a remote's commit names": () => {
    link('lib', 'a'.repeat(40))
    set({ 'submodule.lib.active': 'true' })
    repo.git('clone', '-q', '--bare', '.', '../remote')
    repo.git('branch', '-q', '-D', 'linked')
    repo.git('remote', 'add', 'origin', '../remote')
    nest('lib')
  },
  'a submodule without files': () => {
    link('lib')
    repo.git('switch', '-q', 'linked')
    nestUnused()
    set({ 'fetch.recurseSubmodules': 'true', 'remote.origin.url': cwd })
  },
}
test.each(Object.entries(hostile))('a look starts nothing in a folder with %s', async (_, unpack) => {
  await unpack()
  await look()
  expect(readRan()).toEqual([])
})

const onRequest: Record<string, [unpack: () => unknown, request: () => Promise<unknown>]> = {
  'a switch enters no submodule that was never used': [
    () => {
      link('lib')
      nestUnused()
      setOwn('submodule.recurse', 'true')
    },
    () => checkoutReference({ cwd, name: 'linked', kind: 'local', limit: 1 }),
  ],
  'a comparison enters no repository that the index lacks': [
    () => {
      link('lib')
      repo.git('switch', '-q', 'linked')
      nest('lib')
      repo.git('rm', '-q', '--cached', 'lib')
      setOwn('diff.submodule', 'diff')
    },
    () => readChangeDigest({ cwd }),
  ],
  'a rebase adds no steps of the repository': [
    () => {
      repo.commit('first')
      repo.git('branch', 'other')
      repo.write('a', 'a')
      repo.commit('second')
      repo.git('switch', '-q', 'other')
      repo.write('b', 'b')
      repo.commit('third')
      set({ 'rebase.instructionFormat': `%s%nexec ${program('exec')}` })
    },
    () => rebaseBranch({ cwd, onto: 'main' }),
  ],
}
test.each(Object.entries(onRequest))('%s', async (_, [unpack, request]) => {
  await unpack()
  await request().catch(() => {})
  expect(readRan()).toEqual([])
})

test('a rebase that came with the folder runs its commands only in a terminal', async () => {
  divide()
  expect(() => repo.git('rebase', '-x', program('exec', 'true'), 'other')).toThrow('conflict')
  repo.write('file', 'd\n')
  repo.git('add', 'file')
  for (const goOn of [continueOperation, skipOperation])
    await expect(goOn({ cwd })).rejects.toMatchObject({ reason: 'needsTerminal' })
  expect(readRan()).toEqual([])
  // In a repository that Orvo created, only the person can have begun it.
  await trustOwnRepository(await requireRepository(cwd))
  await continueOperation({ cwd })
  expect(readRan()).toEqual(['exec'])
})

/** Lines of a configuration, as common programs write them. */
const written = {
  'Git LFS': `[lfs]
	repositoryformatversion = 0
[filter "lfs"]
	process = git-lfs filter-process
	required = true
	clean = git-lfs clean -- %f
	smudge = git-lfs smudge -- %f
[lfs "https://example.org/shop.git/info/lfs"]
	access = basic
	locksverify = true`,
  Husky: '[core]\n\thooksPath = .husky/_',
  "GitHub's command line": `[remote "upstream"]
	url = git@github.com:acme/shop.git
	fetch = +refs/heads/*:refs/remotes/upstream/*
	gh-resolved = base
[branch "fix"]
	remote = https://github.com/someone/shop.git
	pushRemote = https://github.com/someone/shop.git
	merge = refs/pull/7/head
	gh-merge-base = main
[credential "https://github.com"]
	helper =
	helper = !/usr/bin/gh auth git-credential`,
  editors: `[branch "fix"]
	vscode-merge-base = origin/main
	github-pr-owner-number = "acme#shop#7"
	gk-last-accessed = 2026-01-02T03:04:05.678Z
[core]
	editor = code --wait
	longpaths = true
	autocrlf = input
[diff]
	tool = meld
[difftool "meld"]
	cmd = meld $LOCAL $REMOTE
[merge]
	conflictStyle = zdiff3`,
  'Git for large repositories': `[credential "https://dev.azure.com"]
	useHttpPath = true
[credential]
	validate = false
[index]
	version = 4
[log]
	excludeDecoration = refs/prefetch/*
[maintenance]
	auto = false
	strategy = incremental`,
  'git flow': '[gitflow "branch"]\n\tmaster = main\n[gitflow "path"]\n\thooks = .git/hooks',
  'guides for several accounts': `[user]
	signingKey = ~/.ssh/work.pub
[gpg]
	format = ssh
[commit]
	gpgSign = true
[core]
	sshCommand = ssh -i ~/.ssh/id_work -o IdentitiesOnly=yes`,
  'people with habits': `[alias]
	undo = !git reset --soft HEAD~1
[blame]
	ignoreRevsFile = .git-blame-ignore-revs
[merge "ours"]
	driver = true
[pull]
	rebase = true
[submodule]
	recurse = true
[gc]
	reflogExpire = never`,
}
/** Clones the repository as the person's project. */
function clone(...options: string[]): void {
  repo.commit('first')
  repo.git('clone', '-q', ...options, `file://${cwd}`, '../clone')
  cwd = join(repo.folder, 'clone')
}
function cloneWithSubmodule(): void {
  repo.commit('zeroth')
  repo.git('clone', '-q', '--bare', '.', '../lib')
  repo.git('submodule', '--quiet', 'add', join(repo.folder, 'lib'), 'lib')
  clone('--recurse-submodules')
}
function addWorktree(): void {
  repo.git('-C', cwd, 'worktree', 'add', '-q', '../tree')
  cwd = join(repo.folder, 'tree')
}
const ordinary: Record<string, () => void> = {
  'a clone': clone,
  'a shallow clone': () => clone('--depth=1', '--no-tags'),
  'a partial clone': () => clone('--filter=blob:none'),
  'a sparse clone': () => clone('--sparse', '--filter=blob:none'),
  'a clone whose git folder is elsewhere': () => clone(`--separate-git-dir=${join(repo.folder, 'git')}`),
  'a clone with its submodules': cloneWithSubmodule,
  'a submodule': () => {
    cloneWithSubmodule()
    cwd = join(cwd, 'lib')
  },
  'a clone within a clone': () => {
    clone()
    repo.git('clone', '-q', '.', join(cwd, 'inner'))
    repo.git('-C', cwd, 'add', 'inner')
  },
  'a worktree': () => {
    clone()
    addWorktree()
  },
  'a worktree of a clone without files': () => {
    clone('--bare')
    addWorktree()
  },
}
for (const [author, lines] of Object.entries(written))
  ordinary[`a repository with settings by ${author}`] = () => appendFileSync(join(cwd, '.git/config'), lines)

test.each(Object.entries(ordinary))('%s needs no trust', async (_, make) => {
  set({ 'uploadpack.allowFilter': 'true' })
  make()
  expect(await list()).toEqual([])
  expect(await readWorktree({ cwd })).toMatchObject({ summary: { rootPath: cwd } })
})

test('a switch takes submodules along if the person wants that', async () => {
  cloneWithSubmodule()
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
  setOwn('submodule.recurse', 'true')
  expect(await goTo('main')).toEqual(['zeroth', 'zeroth'])
  repo.git('-C', parts[0]!, 'commit', '-q', '--allow-empty', '-m', 'own')
  expect(await goTo('newer')).toEqual(['own', 'newer'])
})

test('only settings of a harmless form need no trust', async () => {
  const asked = [
    ['core.sshCommand', 'ssh -i key -o ProxyCommand=x'],
    ['core.sshCommand', 'ssh -i "$(x)"'],
    ['core.sshCommand', 'ssh -I ./library.so'],
    ['core.sshCommand', 'ssh -i //server/key'],
    ['core.worktree', repo.folder],
    ['credential.https://a.b.helper', 'store; x'],
    ['diff.external', 'x'],
    ['filter.lfs.clean', 'git-lfs clean -- %f; x'],
    ['filter.other.clean', 'git-lfs clean -- %f'],
    ['remote.one.fetch', '+refs/heads/*:refs/heads/*'],
    ['remote.one.push', '+HEAD:refs/heads/main'],
    ['remote.one.url', 'own://address'],
    ['remote.one.url', '//server/folder'],
  ] as const
  const harmless = [
    ['core.sshCommand', 'ssh -i "/home/me/.ssh/id work" -F /dev/null'],
    ['core.worktree', '..'],
    ['remote.one.push', 'HEAD:refs/for/main'],
    ['remote.one.url', '../sibling'],
    ['remote.one.url', 'C:/folder'],
  ] as const
  for (const [key, value] of [...asked, ...harmless]) {
    repo.git('config', key, value)
    const isAsked = asked.some(([, other]) => other === value)
    expect([value, (await list()).length]).toEqual([value, isAsked ? 1 : 0])
    repo.git('config', '--unset', key)
  }
})

/** Runs typical git commands. They start every kind of program that a repository's settings can name. */
async function work(): Promise<void> {
  await look()
  await readBlame({ cwd, path: 'file', rev: null, ignoreWhitespace: false })
  repo.write('file', `${Math.random()}\n`)
  await stageAll({ cwd })
  await createStash({ cwd, message: null, includeUntracked: false })
  await mergeBranch({ cwd, name: 'other', noFf: true })
  await abortOperation({ cwd })
}
test("git runs with a repository's own programs only when the person trusts exactly these", async () => {
  repo.write('.gitattributes', 'file filter=a diff=a merge=a\n')
  divide()
  const programs = {
    'core.fsmonitor': program('fsmonitor'),
    'core.sshCommand': program('ssh'),
    'filter.a.clean': program('clean', 'cat'),
    'filter.a.smudge': program('smudge', 'cat'),
    'diff.a.textconv': program('textconv', 'cat'),
    'merge.a.driver': program('merge'),
    'alias.remote-own': `!${program('alias')}`,
    'remote.one.url': 'own::address',
  }
  set({ ...programs, 'remote.two.url': 'ssh://nowhere/repo' })
  await expect(readWorktree({ cwd })).rejects.toMatchObject({ reason: 'untrusted' })

  const repository = await requireRepository(cwd)
  const named = await list()
  expect(named.toSorted()).toEqual(
    Object.entries(programs)
      .map(([key, value]) => `${key.toLowerCase()} = ${value}`)
      .toSorted(),
  )
  await untrustedSettings.trust(repository, named.slice(1))
  expect(await list()).toEqual(named.slice(0, 1))
  await untrustedSettings.trust(repository, named)
  expect(await list()).toEqual([])
  await work()
  expect(readRan()).toEqual(['alias', 'clean', 'fsmonitor', 'merge', 'smudge', 'ssh', 'textconv'])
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

test('a repository that Orvo created is trusted, but no other at its place', async () => {
  cwd = join(cwd, 'own')
  const create = () => {
    repo.git('init', '-q', cwd)
    set({ 'core.sshCommand': 'ssh -v' })
    return list()
  }
  mkdirSync(cwd)
  await initRepository({ cwd })
  expect(await create()).toEqual([])
  rmSync(cwd, { recursive: true })
  expect(await create()).toEqual(['core.sshcommand = ssh -v'])
})
