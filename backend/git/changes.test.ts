import { chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { commitPlace } from '@shared/remote-places.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { gitChanges, refChanges, remoteChanges } from './watch/git-changes.ts'
import { describeDetachedCommits } from './branches.ts'
import { createGitTasks } from './git-tasks.ts'
import { readOperation } from './operation.ts'
import { listStashes } from './refs.ts'
import { stopAtRemote } from './remote-stops.ts'
import { TestRepository } from './test-repository.ts'

const tasks = createGitTasks(() => {})
let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
})
afterEach(() => repo.remove())

const status = () => repo.git('status', '--porcelain').trimEnd().split('\n')
const read = (path: string) => readFileSync(join(cwd, path), 'utf8')

test('stages, unstages and discards a file, a folder or everything', async () => {
  repo.write('*', 'a\n')
  repo.write('old', 'one\ntwo\nthree\n')
  repo.commit('first')
  repo.write('*', 'b\n')
  repo.write('-new', 'b\n')
  repo.write('sub/new', 'b\n')
  await gitChanges.stagePath({ cwd, path: '*' })
  expect(status()).toEqual(['M  *', '?? -new', '?? sub/'])
  await gitChanges.stagePath({ cwd, path: 'sub' })
  await gitChanges.stagePath({ cwd, path: '-new' })
  repo.git('mv', 'old', 'moved')
  expect(status()).toEqual(['M  *', 'A  -new', 'R  old -> moved', 'A  sub/new'])
  // Both of its places.
  await gitChanges.unstagePath({ cwd, path: 'moved' })
  expect(status()).toEqual(['M  *', 'A  -new', ' D old', 'A  sub/new', '?? moved'])
  expect((await gitChanges.unstageAll({ cwd })).staged).toEqual([])
  await gitChanges.discardPath({ cwd, path: 'old' })
  await gitChanges.discardPath({ cwd, path: 'sub' })
  expect([read('old'), existsSync(join(cwd, 'sub/new')), read('*')]).toEqual([
    'one\ntwo\nthree\n',
    false,
    'b\n',
  ])
  expect((await gitChanges.discardAll({ cwd })).unstaged).toEqual([])
})

test('discarding everything spares what is ignored, staged or another repository', async () => {
  repo.write('.gitignore', 'secret\n')
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('secret', 'kept')
  repo.write('file', 'staged\n')
  repo.git('add', 'file')
  repo.write('file', 'more\n')
  repo.git('init', '-q', 'inner')
  repo.write('inner/work', 'kept')
  await gitChanges.discardAll({ cwd })
  expect([read('secret'), read('file'), read('inner/work')]).toEqual(['kept', 'staged\n', 'kept'])
  await expect(gitChanges.discardPath({ cwd, path: 'inner/' })).rejects.toThrow('repository of its own')
  // Git itself would refuse them all for one that is still empty.
  repo.write('new', 'a\n')
  expect((await gitChanges.stageAll({ cwd })).staged.map(({ path }) => path)).toEqual(['file', 'new'])
})

test.each([
  [
    'a commit of all',
    () => tasks.commitChanges({ cwd, message: 'Slow', noVerify: false, autoStageAll: true }),
    [' M file', '?? new'],
  ],
  [
    'a commit of certain files',
    () => tasks.commitFiles({ cwd, message: 'Slow', paths: [join(cwd, 'file')] }),
    ['M  file', '?? new'],
  ],
])('%s is stopped with all that its hook has started, and nothing is lost', async (_, run, left) => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'b\n')
  repo.write('new', 'b\n')
  const pid = join(repo.folder, 'pid')
  repo.write('.git/hooks/pre-commit', `#!/bin/sh\nsh -c 'echo $$ > "${pid}"; sleep 60' | cat\n`)
  repo.git('config', 'core.hooksPath', '.git/hooks')
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o755)
  const commit = run().then(() => 'done', String)
  await expect.poll(() => existsSync(pid) && readFileSync(pid, 'utf8')).toMatch(/\d\n/)
  await stopAtRemote({ place: commitPlace(cwd) })
  expect(await commit).toContain('It was stopped.')
  expect(status()).toEqual(left)
  // Whoever inherits it may take a moment to see that it has ended.
  const ask = () => process.kill(Number(readFileSync(pid, 'utf8')), 0)
  await vi.waitFor(() => expect(ask).toThrow('ESRCH'), 5000)
})

test('a push is stopped with its hook, and nobody waits for what a hook leaves in the background', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.git('init', '-q', '--bare', join(repo.folder, 'remote'))
  repo.git('remote', 'add', 'origin', join(repo.folder, 'remote'))
  repo.git('config', 'core.hooksPath', '.git/hooks')
  const pid = join(repo.folder, 'pid')
  for (const [hook, text] of [
    ['post-commit', 'sleep 60 &'],
    ['pre-push', `sleep 60 & echo $! > "${pid}"; wait`],
  ])
    writeFileSync(join(cwd, `.git/hooks/${hook}`), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  repo.write('file', 'b\n')
  await tasks.commitChanges({ cwd, message: 'Quick', noVerify: false, autoStageAll: true })
  const push = tasks.pushRepository({ cwd, limit: 1 }).catch(String)
  await expect.poll(() => existsSync(pid) && readFileSync(pid, 'utf8'), { timeout: 5000 }).toMatch(/\d\n/)
  await stopAtRemote({ place: cwd })
  expect(await push).toContain('It was stopped.')
  await vi.waitFor(
    () => expect(() => process.kill(Number(readFileSync(pid, 'utf8')), 0)).toThrow('ESRCH'),
    5000,
  )
})

test('a hook that never ends after a checkout can be stopped, and the checkout stands', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.git('branch', 'other')
  repo.write('.git/hooks/post-checkout', '#!/bin/sh\ntouch begun; sleep 60\n')
  repo.git('config', 'core.hooksPath', '.git/hooks')
  chmodSync(join(cwd, '.git/hooks/post-checkout'), 0o755)
  const checkout = tasks.checkoutReference({ cwd, name: 'other', kind: 'local', limit: 1 })
  await expect.poll(() => existsSync(join(cwd, 'begun'))).toBe(true)
  await stopAtRemote({ place: commitPlace(cwd) })
  expect((await checkout)?.summary.branch).toBe('other')
})

/** Two branches that fit together; "notes" is in neither. */
function branchOff(): void {
  repo.write('file', 'a\n')
  repo.write('notes', 'a\n')
  repo.commit('first')
  repo.git('checkout', '-q', '-b', 'other')
  repo.write('theirs', 'b\n')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  repo.write('file', 'b\n')
  repo.commit('ours')
}
test.each([
  ['merge', 'pre-merge-commit', () => tasks.mergeBranch({ cwd, name: 'other', noFf: false })],
  ['rebase', 'prepare-commit-msg', () => tasks.rebaseBranch({ cwd, onto: 'other' })],
  ['picked commit', 'prepare-commit-msg', () => tasks.cherryPickCommit({ cwd, sha: 'other' })],
  ['reverted commit', 'prepare-commit-msg', () => tasks.revertCommit({ cwd, sha: 'HEAD' })],
  ['pull', 'commit-msg', () => tasks.pullRepository({ cwd, limit: 1 })],
])('a %s is undone when its hook is stopped, and not what was written meanwhile', async (_, hook, run) => {
  branchOff()
  repo.git('config', 'branch.main.remote', '.')
  repo.git('config', 'branch.main.merge', 'refs/heads/other')
  repo.git('config', 'core.hooksPath', '.git/hooks')
  repo.write(`.git/hooks/${hook}`, '#!/bin/sh\ntouch .git/begun; sleep 60\n')
  chmodSync(join(cwd, '.git/hooks', hook), 0o755)
  const before = repo.git('log', '--oneline')
  const ended = run().then(() => 'done', String)
  await expect.poll(() => existsSync(join(cwd, '.git/begun')), { timeout: 10_000 }).toBe(true)
  repo.write('new', 'mine')
  await stopAtRemote({ place: commitPlace(cwd) })
  expect(await ended).toContain('It was stopped.')
  expect([status(), repo.git('log', '--oneline')]).toEqual([['?? new'], before])
  expect(await readOperation(join(cwd, '.git'), [])).toBeNull()
})

test('a stopped rebase is undone, and what was written meanwhile stays', async () => {
  branchOff()
  repo.git('config', 'core.hooksPath', '.git/hooks')
  repo.write('.git/hooks/prepare-commit-msg', '#!/bin/sh\ntouch .git/begun; sleep 60\n')
  chmodSync(join(cwd, '.git/hooks/prepare-commit-msg'), 0o755)
  const ended = tasks.rebaseBranch({ cwd, onto: 'other' }).then(() => 'done', String)
  await expect.poll(() => existsSync(join(cwd, '.git/begun')), { timeout: 10_000 }).toBe(true)
  repo.write('notes', 'mine')
  await stopAtRemote({ place: commitPlace(cwd) })
  expect(await ended).toContain('It was stopped.')
  expect(read('notes')).toBe('mine')
  repo.write('notes', 'a\n')
  repo.git('config', 'core.hooksPath', '.git/none')
  expect(await tasks.rebaseBranch({ cwd, onto: 'other' })).toMatchObject({ status: 'done' })
  expect(repo.git('log', '--format=%s').trim().split('\n')).toEqual(['ours', 'theirs', 'first'])
})

test('what was written after the person had looked is neither discarded nor committed with the rest', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  for (const name of ['file', 'seen', 'sub/seen', 'sub/later', 'later']) repo.write(name, 'b\n')
  await gitChanges.discardPath({ cwd, path: 'sub', only: ['sub/seen'] })
  await gitChanges.discardAll({ cwd, only: ['file'] })
  const commit = { message: 'Seen', noVerify: false, autoStageAll: true }
  await gitChanges.commitChanges({ cwd, ...commit, only: ['seen'] })
  expect(status()).toEqual(['?? later', '?? sub/'])
  // Somebody else staged a part of what was to be committed, or committed what was staged.
  repo.git('add', 'later')
  const all = gitChanges.commitChanges({ cwd, ...commit, only: ['later', 'sub/later'] })
  await expect(all).rejects.toThrow('staged meanwhile')
  repo.git('reset', '--quiet')
  repo.write('file', 'c\n')
  await expect(gitChanges.commitChanges({ cwd, ...commit, autoStageAll: false })).rejects.toThrow(
    'Nothing is staged',
  )
  expect(repo.git('log', '-1', '--format=%s').trim()).toBe('Seen')
})

test('commits what is staged, or everything when nothing is; a hook that refuses leaves all as it was', async () => {
  const commit = (message: string, noVerify = false) =>
    gitChanges.commitChanges({ cwd, message, noVerify, autoStageAll: true })
  repo.write('a', '1')
  await commit('First: ü\n\n#5 is done')
  expect(repo.git('log', '-1', '--format=%B').trim()).toBe('First: ü\n\n#5 is done')
  repo.write('a', '2')
  repo.write('b', '2')
  repo.git('add', 'a')
  await commit('only a')
  expect(status()).toEqual(['?? b'])
  await expect(commit(' ')).rejects.toThrow('needs a message')

  repo.write('.git/hooks/pre-commit', '#!/bin/sh\necho checking; echo "no semicolon in b" >&2; exit 1\n')
  repo.git('config', 'core.hooksPath', '.git/hooks')
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o755)
  await expect(commit('refused')).rejects.toThrow('no semicolon in b')
  expect(status()).toEqual(['?? b'])
  await commit('forced', true)
  expect(repo.git('log', '--format=%s').trim().split('\n')).toEqual(['forced', 'only a', 'First: ü'])

  repo.write('a', '3')
  repo.git('add', 'a')
  await gitChanges.amendCommitMessage({ cwd, message: 'renamed', noVerify: true })
  expect((await gitChanges.undoCommit({ cwd })).staged.map(({ path }) => path)).toEqual(['a', 'b'])
  await gitChanges.undoCommit({ cwd })
  await gitChanges.undoCommit({ cwd })
  expect(status()).toEqual(['A  a', 'A  b'])
})

test('a merge that is undone is one again when it is committed, and can be left', async () => {
  repo.write('file', 'base')
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'other')
  repo.write('new', 'theirs')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  const merge = () => repo.git('merge', '-q', '--no-ff', '--no-edit', 'other')
  merge()
  const parents = () => repo.git('log', '-1', '--format=%P').trim()
  const before = parents()
  expect((await gitChanges.undoCommit({ cwd })).summary.operation).toMatchObject({ kind: 'merge' })
  await gitChanges.commitChanges({ cwd, message: 'Again', noVerify: false, autoStageAll: false })
  expect(parents()).toBe(before)
  await gitChanges.undoCommit({ cwd })
  // Git would forget the merge, and the stash doesn't know of it.
  const stash = gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  await expect(stash).rejects.toThrow('A merge is under way here. Continue or abort it first.')
  repo.git('merge', '--abort')
  expect(repo.git('status', '--porcelain').trim()).toBe('')
  expect(repo.git('log', '-1', '--format=%s').trim()).toBe('base')
})

test("a merge isn't undone when that would lose what was changed since", async () => {
  repo.write('file', 'base')
  repo.write('notes', 'base')
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'other')
  repo.write('file', 'theirs')
  repo.write('notes', 'theirs')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  repo.write('file', 'ours')
  repo.commit('ours')
  await gitChanges.mergeBranch({ cwd, name: 'refs/heads/other', noFf: false })
  repo.write('notes', 'theirs and mine')
  repo.write('file', 'settled')
  await expect(gitChanges.abortOperation({ cwd })).rejects.toThrow('notes was changed since')
  expect([read('file'), repo.git('stash', 'list')]).toEqual(['settled', ''])
  repo.write('notes', 'theirs')
  expect(await gitChanges.abortOperation({ cwd })).toMatchObject({ status: 'done', stashed: ['file'] })
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('an aborted merge also gives back files that git could not merge, and keeps what was written there', async () => {
  repo.write('.gitattributes', 'image -merge')
  for (const file of ['image', 'deleted']) repo.write(file, 'base\n')
  repo.commit('base')
  repo.git('switch', '-q', '-c', 'other')
  repo.write('image', 'theirs\n')
  repo.git('rm', '-q', 'deleted')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  for (const file of ['image', 'deleted']) repo.write(file, 'ours\n')
  repo.commit('ours')
  const isBack = () =>
    expect([read('image'), read('deleted'), repo.git('status', '--short')]).toEqual(['ours\n', 'ours\n', ''])

  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  for (const path of ['image', 'deleted'])
    await gitChanges.resolveConflictFile({ cwd, path, resolution: { kind: 'side', side: 'theirs' } })
  expect((await gitChanges.abortOperation({ cwd })).stashed).toEqual([])
  isBack()

  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  for (const path of ['image', 'deleted']) repo.write(path, 'work of an agent\n')
  expect((await gitChanges.abortOperation({ cwd })).stashed).toEqual(['deleted', 'image'])
  isBack()
  expect(repo.git('show', 'stash:image', 'stash:deleted')).toBe('work of an agent\n'.repeat(2))
})

test('a commit of which nothing is left once its conflicts are settled is done with', async () => {
  repo.write('file', 'one')
  repo.commit('one')
  repo.write('file', 'two')
  const two = repo.commit('two')
  repo.write('file', 'three')
  const three = repo.commit('three')
  for (const begin of [gitChanges.cherryPickCommit, gitChanges.revertCommit]) {
    await begin({ cwd, sha: two })
    await gitChanges.resolveConflictFile({ cwd, path: 'file', resolution: { kind: 'side', side: 'ours' } })
    repo.write('new', 'mine')
    expect(await gitChanges.continueOperation({ cwd })).toMatchObject({ status: 'done' })
    expect(await readOperation(join(cwd, '.git'), [])).toBeNull()
    expect([repo.git('rev-parse', 'HEAD').trim(), read('new')]).toEqual([three, 'mine'])
  }
})

test('what was written since in other files stays when a revert or a rebase is undone', async () => {
  repo.write('file', 'one')
  repo.write('notes', 'base')
  repo.commit('one')
  repo.write('file', 'two')
  const two = repo.commit('two')
  repo.git('branch', 'other')
  repo.write('file', 'three')
  repo.commit('three')
  for (const end of [gitChanges.abortOperation, gitChanges.skipOperation]) {
    await gitChanges.revertCommit({ cwd, sha: two })
    repo.write('notes', 'mine')
    repo.write('new', 'mine')
    repo.git('add', 'notes', 'new')
    await end({ cwd })
    expect([read('file'), read('notes'), read('new')]).toEqual(['three', 'mine', 'mine'])
    repo.git('checkout', '-q', '.')
  }

  repo.git('checkout', '-q', 'other')
  repo.write('file', 'four')
  repo.commit('four')
  await gitChanges.rebaseBranch({ cwd, onto: 'main' })
  // Somebody was asked about the commit before this one, or about something else.
  for (const [end, asked] of [
    [gitChanges.skipOperation, { kind: 'rebase', step: 2 }],
    [gitChanges.abortOperation, { kind: 'merge' }],
  ] as const)
    await expect(end({ cwd, asked })).rejects.toThrow('gone on since')
  repo.write('notes', 'mine')
  await expect(gitChanges.skipOperation({ cwd })).rejects.toThrow('notes was changed since')
  expect(read('notes')).toBe('mine')
  await gitChanges.abortOperation({ cwd })
  expect([read('file'), read('notes'), read('new')]).toEqual(['four', 'mine', 'mine'])
  expect(repo.git('status', '--porcelain', '--branch').trim()).toBe('## other\n M notes')

  // What was put aside when it began is back, too; a new file where the branch has one of its own stays.
  repo.write('later', 'theirs')
  repo.commit('later')
  repo.git('config', 'rebase.autoStash', 'true')
  repo.write('notes', 'put aside')
  await gitChanges.rebaseBranch({ cwd, onto: 'main' })
  expect(read('notes')).not.toBe('put aside')
  repo.write('later', 'mine')
  await expect(gitChanges.abortOperation({ cwd })).rejects.toThrow('later was changed since')
  rmSync(join(cwd, 'later'))
  await gitChanges.abortOperation({ cwd })
  expect([read('later'), read('notes')]).toEqual(['theirs', 'put aside'])
  expect(repo.git('stash', 'list')).toBe('')
})

test('nothing is put aside for a merge, whatever the person set for their own: agents write there meanwhile', async () => {
  repo.git('config', 'merge.autoStash', 'true')
  repo.write('file', 'base')
  repo.commit('base')
  repo.git('switch', '-qc', 'other')
  repo.write('file', 'theirs')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  repo.write('file', 'mine')
  const merge = () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  await expect(merge()).rejects.toThrow('Commit or stash it first')
  expect(read('file')).toBe('mine')
})

test('a merge, a rebase and a picked commit stop at conflicts, go on when they are settled, or end as if never begun', async () => {
  repo.write('file', 'base\r\n')
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'other')
  repo.write('file', 'theirs\r\n')
  const theirs = repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  repo.write('file', 'ours\r\n')
  const ours = repo.commit('ours')

  for (const begin of [
    () => gitChanges.mergeBranch({ cwd, name: 'refs/heads/other', noFf: false }),
    () => gitChanges.rebaseBranch({ cwd, onto: 'other' }),
    () => gitChanges.cherryPickCommit({ cwd, sha: theirs }),
  ]) {
    expect(await begin()).toMatchObject({ status: 'conflicts', operation: { conflictedPaths: ['file'] } })
    await expect(gitChanges.continueOperation({ cwd })).rejects.toThrow('Resolve the conflicts')
    expect((await gitChanges.abortOperation({ cwd })).stashed).toEqual([])
    expect([repo.git('rev-parse', 'HEAD').trim(), read('file')]).toEqual([ours, 'ours\r\n'])

    // An agent may have gone on there meanwhile.
    await begin()
    repo.write('file', `${read('file')}work of an agent\r\n`)
    expect((await gitChanges.abortOperation({ cwd })).stashed).toEqual(['file'])
    expect([read('file'), repo.git('status', '--short')]).toEqual(['ours\r\n', ''])
    expect(repo.git('stash', 'show', '-p')).toContain('+work of an agent')
    repo.git('stash', 'drop')
  }

  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  const file = await gitChanges.readConflictFile({ cwd, path: 'file' })
  expect(file).toMatchObject({
    status: 'bothModified',
    baseText: 'base\n',
    oursText: 'ours\n',
    theirsText: 'theirs\n',
  })
  expect(file!.worktreeText).toMatch(/^<{7} HEAD\nours\n={7}\ntheirs\n>{7} .*\n$/)
  const resolution = { kind: 'manual', content: 'both\n', before: file!.worktreeText } as const
  const conflict = read('file')
  repo.write('file', `${conflict}more\r\n`)
  await expect(gitChanges.resolveConflictFile({ cwd, path: 'file', resolution })).rejects.toThrow(
    'file was changed since',
  )
  expect(read('file')).toBe(`${conflict}more\r\n`)
  repo.write('file', conflict)
  expect(
    (await gitChanges.resolveConflictFile({ cwd, path: 'file', resolution })).summary.operation,
  ).toMatchObject({
    conflictedPaths: [],
  })
  expect(read('file')).toBe('both\r\n')
  expect(await gitChanges.continueOperation({ cwd })).toMatchObject({ status: 'done' })
  expect(repo.git('log', '-1', '--format=%s')).toContain("Merge branch 'other'")
  repo.write('another', 'a\n')
  const sha = repo.commit('another')
  await expect(gitChanges.cherryPickCommit({ cwd, sha })).rejects.toThrow('there already')
  expect(status()).toEqual([''])
})

test('a side that is taken as a whole keeps its own line ends', async () => {
  repo.write('file', 'base\n')
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'other')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  repo.write('file', 'ours\r\n')
  repo.commit('ours')
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  const resolution = { kind: 'manual', content: 'theirs\n' } as const
  await gitChanges.resolveConflictFile({ cwd, path: 'file', resolution })
  expect([read('file'), repo.git('show', ':file')]).toEqual(['theirs\n', 'theirs\n'])
})

test.each([
  // The other branch writes line feeds.
  [
    'one kind of line ends',
    'a\r\nb\r\nc\r\n',
    'a\r\nours\r\nc\r\n',
    'a\r\ntheirs\nc\r\n',
    'a\r\nours\r\ntheirs\r\nc\r\n',
  ],
  [
    'both kinds of line ends',
    'a\nb\r\nc\r\n',
    'a\nours\r\nc\r\n',
    'a\ntheirs\r\nc\r\n',
    'a\nours\r\ntheirs\r\nc\r\n',
  ],
  [
    'letters of an older encoding',
    'caf\xe9\nb\n',
    'caf\xe9\nours\n',
    'caf\xe9\ntheirs\n',
    'caf\xe9\nours\ntheirs\n',
  ],
])('a file with %s keeps them when lines of both sides are taken', async (_, base, ours, theirs, merged) => {
  const write = (text: string) => repo.write('file', Buffer.from(text, 'latin1'))
  write(base)
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'other')
  write(theirs)
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  write(ours)
  repo.commit('ours')
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  const { worktreeText } = (await gitChanges.readConflictFile({ cwd, path: 'file' }))!
  const content = worktreeText!.replace(/^(<{7}|={7}|>{7}).*\n/gm, '')
  await gitChanges.resolveConflictFile({ cwd, path: 'file', resolution: { kind: 'manual', content } })
  expect(readFileSync(join(cwd, 'file'), 'latin1')).toBe(merged)
})

test('a stash that no longer fits says why and is kept', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'stashed\n')
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  const pop = () => gitChanges.popStash({ cwd, stashId: stash!.id })
  repo.write('file', 'edited\n')
  await expect(pop()).rejects.toThrow('file has uncommitted changes that would be overwritten.')
  repo.commit('second')
  await expect(pop()).rejects.toThrow('Resolve the conflicts')
  expect([status(), await listStashes({ cwd })]).toMatchObject([['UU file'], [{ id: stash!.id }]])
  repo.git('branch', 'other', 'HEAD~1')
  for (const next of [
    pop(),
    gitChanges.createStash({ cwd, message: null, includeUntracked: true }),
    gitChanges.rebaseBranch({ cwd, onto: 'other' }),
    gitChanges.mergeBranch({ cwd, name: 'other', noFf: true }),
  ])
    await expect(next).rejects.toThrow('Resolve the conflicts first.')

  repo.git('reset', '--hard', '-q')
  for (const name of ['new', 'other']) repo.write(name, 'stashed\n')
  const stashNew = (includeUntracked: boolean) =>
    gitChanges.createStash({ cwd, message: null, includeUntracked })
  await expect(stashNew(false)).rejects.toThrow('Include untracked files')
  const [second] = await stashNew(true)
  repo.write('new', 'later\n')
  await expect(gitChanges.popStash({ cwd, stashId: second!.id })).rejects.toThrow('new would be overwritten')
  expect(status()).toEqual(['?? new'])

  repo.git('clean', '-fq')
  repo.git('clone', '-q', '.', 'inner')
  await expect(stashNew(true)).rejects.toThrow('Nothing was stashed')
})

test('stashes are told apart though their places change, and a reset can keep what it would destroy', async () => {
  repo.write('file', 'a\n')
  const first = repo.commit('first')
  for (const name of ['one', 'two']) {
    repo.write('file', `${name}\n`)
    await gitChanges.createStash({ cwd, message: name, includeUntracked: false })
  }
  const [two, one] = await listStashes({ cwd })
  await gitChanges.dropStash({ cwd, stashId: two!.id })
  await gitChanges.popStash({ cwd, stashId: one!.id })
  expect([read('file'), await listStashes({ cwd })]).toEqual(['one\n', []])
  await expect(gitChanges.popStash({ cwd, stashId: one!.id })).rejects.toThrow('is gone')
  repo.write('new', 'x')
  await gitChanges.resetBranch({ cwd, sha: first, mode: 'hard', stashFirst: true })
  expect(status()).toEqual([''])
  await gitChanges.popStash({ cwd, stashId: (await listStashes({ cwd }))[0]!.id })
  expect(status()).toEqual([' M file', '?? new'])

  repo.write('file', 'b\r\n')
  repo.commit('second')
  // Git calls it changed whatever is done with it.
  repo.write('.git/info/attributes', 'file text')
  repo.write('file', 'b\r\n')
  repo.write('new', 'y')
  const reset = gitChanges.resetBranch({ cwd, sha: first, mode: 'hard', stashFirst: true })
  await expect(reset).rejects.toThrow('Nothing was reset, but your changes are in the latest stash')
})

test('what is written while changes are being stashed stays', async () => {
  for (const name of ['file', 'busy']) repo.write(name, 'a\n')
  repo.write('.gitattributes', 'file filter=agent\n')
  repo.commit('first')
  for (const name of ['file', 'busy', 'deep/new']) repo.write(name, 'b\n')
  repo.git('add', 'busy')
  // Git asks this for what it stores of the file: an agent writes just then.
  repo.git('config', 'filter.agent.clean', 'echo late > late; echo c >> busy; cat')
  const stash = () => gitChanges.createStash({ cwd, message: 'away', includeUntracked: true })
  await expect(stash()).rejects.toThrow('Files are being written here just now')
  expect([read('late'), read('file'), status().length, await listStashes({ cwd })]).toEqual([
    'late\n',
    'b\n',
    4,
    [],
  ])
  expect(repo.git('diff', '--cached', '--name-only')).toBe('busy\n')

  repo.git('config', 'filter.agent.clean', 'cat')
  const [kept] = await stash()
  expect([read('file'), read('busy'), status()]).toEqual(['a\n', 'a\n', ['']])
  await gitChanges.popStash({ cwd, stashId: kept!.id })
  expect([read('deep/new'), status()]).toEqual(['b\n', ['MM busy', ' M file', '?? deep/', '?? late']])
})

test('what is written while a merge is refused stays', async () => {
  for (const name of ['busy', 'file']) repo.write(name, 'a\n')
  repo.write('.gitattributes', 'file filter=agent\n')
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'other')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  repo.write('new', 'ours\n')
  repo.commit('ours')
  repo.write('file', 'mine\n')
  // Git asks this for what it reads of the file: an agent writes just then.
  repo.write('.git/written', '')
  repo.git('config', 'filter.agent.clean', 'echo late | tee -a busy >> .git/written; cat')
  const refuseMerge = async (path: string, file: string) => {
    const merge = gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
    const refusal = `${path} has uncommitted changes that would be overwritten. Commit or stash`
    await expect(merge).rejects.toThrow(refusal)
    expect([read('file'), read('busy')]).toEqual([file, `a\n${read('.git/written')}`])
  }
  await refuseMerge('file', 'mine\n')

  // The branch would only move on, but the person wants a commit for every merge.
  repo.git('config', 'merge.ff', 'false')
  repo.git('restore', 'file')
  repo.git('switch', '-q', '--detach', 'main^')
  repo.write('new', 'staged\n')
  repo.git('add', 'new')
  await refuseMerge('new', 'a\n')
})

test('a stash stays where it is all that is left of a file, and waits for who locks the repository', async () => {
  for (const name of ['file', 'other']) repo.write(name, 'a\n')
  repo.commit('first')
  const stash = () => gitChanges.createStash({ cwd, message: 'away', includeUntracked: true })
  const change = () => ['file', 'other', 'new'].forEach(name => repo.write(name, 'b\n'))
  repo.write('.git/info/attributes', 'other filter=agent\n')
  repo.git('config', 'filter.agent.clean', 'cat')
  // Git asks this for what it writes into the folder.
  repo.git(
    'config',
    'filter.agent.smudge',
    'touch .git/index.lock; (sleep 1; rm .git/index.lock) >&- 2>&- & cat',
  )
  change()
  repo.git('add', 'new')
  const [first] = await stash()
  expect([first?.message, read('file'), status()]).toEqual(['away', 'a\n', ['']])

  repo.git('config', 'filter.agent.smudge', 'false')
  repo.git('config', 'filter.agent.required', 'true')
  change()
  await expect(stash()).rejects.toThrow('Everything is in the latest stash')
  expect([repo.git('show', 'stash@{0}:file'), (await listStashes({ cwd })).length]).toEqual(['b\n', 2])
})

test('a rebase takes no merge apart in which something was settled by hand', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  for (const name of ['theirs', 'plain']) {
    repo.git('checkout', '-qb', name, 'main')
    repo.write(name === 'plain' ? 'plain' : 'file', `${name}\n`)
    repo.commit(name)
  }
  repo.git('checkout', '-q', 'main')
  repo.git('branch', 'before')
  repo.write('file', 'ours\n')
  repo.commit('ours')
  repo.git('merge', '-q', '--no-edit', 'plain')
  const rebase = () => gitChanges.rebaseBranch({ cwd, onto: 'before' })
  expect(await rebase()).toMatchObject({ status: 'done' })
  await gitChanges.mergeBranch({ cwd, name: 'theirs', noFf: false })
  repo.write('file', 'ours\ntheirs\nsettled\n')
  repo.commit('Merge theirs')
  await expect(rebase()).rejects.toThrow(
    'the merge “Merge theirs”, and lose what was settled by hand in file. Merge',
  )
  expect(read('file')).toContain('settled')
})

test('of a conflict that is too long to edit one side is chosen, not shown as the whole', async () => {
  const long = 'a line of text\n'.repeat(1_800_000)
  repo.write('file', long)
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'other')
  repo.write('file', `theirs\n${long}`)
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  repo.write('file', `ours\n${long}`)
  repo.commit('ours')
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  expect(await gitChanges.readConflictFile({ cwd, path: 'file' })).toMatchObject({
    binary: true,
    oursText: null,
  })
})

test('commits that were made without a branch are named before they are left', async () => {
  const first = repo.commit('first')
  expect(await describeDetachedCommits({ cwd })).toBeNull()
  repo.git('checkout', '-q', first)
  expect(await describeDetachedCommits({ cwd })).toBeNull()
  repo.commit('only here')
  expect(await describeDetachedCommits({ cwd })).toMatch(/^One commit is on no branch:\n\w+ only here$/)
})

test('a status that is asked for while git writes the files of a merge shows none of them as deleted', async () => {
  repo.write('.gitattributes', 'file filter=slow\n')
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'fix')
  repo.write('file', 'b\n')
  repo.commit('second')
  repo.git('switch', '-q', 'main')
  // Git has taken the old file away by then.
  const begun = join(repo.folder, 'begun')
  repo.git('config', 'filter.slow.smudge', `touch '${begun}'; sleep 0.7; cat`)
  const merging = tasks.mergeBranch({ cwd, name: 'fix', noFf: false })
  await expect.poll(() => existsSync(begun), { timeout: 10_000 }).toBe(true)
  const shown = await tasks.readWorktree({ cwd })
  await merging
  expect(shown).toMatchObject({ staged: [], unstaged: [] })
})

test('a branch that is renamed while its remote takes it is not called published', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  repo.git('branch', 'one')
  const rename = `unset $(git rev-parse --local-env-vars)\ngit -C '${cwd}' branch -m one two`
  writeFileSync(join(remote, 'hooks/post-receive'), `#!/bin/sh\n${rename}\n`, { mode: 0o755 })
  await expect(remoteChanges.publishBranch({ cwd, name: 'one' })).rejects.toThrow('renamed or deleted')
  expect(repo.git('config', '--list')).not.toContain('branch.one')
})

test('a branch that was renamed since it was published goes to the remote by its new name', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  const request = { cwd, limit: 5 }
  await remoteChanges.pushRepository(request)
  repo.git('branch', '-m', 'main', 'sale')
  const sha = repo.commit('second')
  expect((await remoteChanges.pushRepository(request))!.summary).toMatchObject({
    upstream: 'origin/sale',
    ahead: 0,
  })
  expect(repo.git('ls-remote', 'origin', 'sale')).toContain(sha)
})

test('a branch that is not checked out is pushed to where it is already', async () => {
  repo.commit('first')
  for (const name of ['origin', 'fork']) {
    repo.git('init', '-q', '--bare', '-b', 'main', join(repo.folder, name))
    repo.git('remote', 'add', name, join(repo.folder, name))
  }
  repo.git('switch', '-q', '-c', 'sale')
  repo.git('push', '-q', '-u', 'fork', 'sale')
  const sha = repo.commit('second')
  repo.git('switch', '-q', 'main')
  await remoteChanges.publishBranch({ cwd, name: 'sale' })
  expect(repo.git('ls-remote', 'fork', 'sale')).toContain(sha)
  expect(repo.git('ls-remote', 'origin')).toBe('')
  repo.git('branch', '-f', 'sale', repo.commit('another'))
  repo.git('push', '-q', 'fork', 'main:refs/heads/other')
  repo.git('branch', '-q', 'other', sha)
  repo.git('branch', '-q', '-u', 'fork/other', 'other')
  await expect(remoteChanges.publishBranch({ cwd, name: 'other' })).rejects.toThrow('Check it out and pull')
  await expect(remoteChanges.publishBranch({ cwd, name: 'sale' })).rejects.toThrow('-lease fork sale”')
})

test('who pushes to a fork goes on pulling from elsewhere, and is not told to replace what others have there', async () => {
  for (const name of ['origin', 'fork']) {
    repo.git('init', '-q', '--bare', '-b', 'main', join(repo.folder, name))
    repo.git('remote', 'add', name, join(repo.folder, name))
  }
  const first = repo.commit('first')
  repo.git('push', '-q', '-u', 'origin', 'main')
  repo.git('config', 'remote.pushDefault', 'fork')
  const sha = repo.commit('second')
  repo.git('switch', '-q', '-c', 'other', first)
  await remoteChanges.publishBranch({ cwd, name: 'main' })
  expect(repo.git('ls-remote', 'fork', 'main')).toContain(sha)
  expect(repo.git('config', 'branch.main.remote').trim()).toBe('origin')
  repo.git('reset', '-q', '--hard', sha)
  repo.commit('of others')
  repo.git('push', '-q', 'fork', 'other:main')
  await expect(remoteChanges.publishBranch({ cwd, name: 'main' })).rejects.toThrow('Check it out and pull')
})

test('what was asked for a branch reaches no other that was checked out since', async () => {
  const first = repo.commit('first')
  const sha = repo.commit('second')
  repo.git('branch', 'other', first)
  repo.git('switch', '-q', '-c', 'plums')
  const asked = { cwd, branch: 'main' }
  for (const act of [
    () => gitChanges.mergeBranch({ ...asked, name: 'other', noFf: true }),
    () => gitChanges.rebaseBranch({ ...asked, onto: 'other' }),
    () => gitChanges.cherryPickCommit({ ...asked, sha: first }),
    () => gitChanges.revertCommit({ ...asked, sha }),
    () => gitChanges.commitChanges({ ...asked, message: 'Plums', noVerify: false, autoStageAll: true }),
    () => gitChanges.resetBranch({ ...asked, sha: first, mode: 'hard', stashFirst: false }),
    () => remoteChanges.pushRepository({ ...asked, limit: 5 }),
  ])
    await expect(act()).rejects.toThrow('main is not checked out any more')
  expect(repo.git('rev-parse', 'plums').trim()).toBe(sha)
  await gitChanges.resetBranch({ cwd, branch: 'plums', sha: first, mode: 'soft', stashFirst: false })
  expect(repo.git('rev-parse', 'plums').trim()).toBe(first)
})

test('a tag is never taken for the branch that is called the same', async () => {
  repo.commit('first')
  repo.git('tag', 'main')
  repo.git('switch', '-q', '-c', 'v1')
  repo.commit('released')
  repo.git('tag', 'v1')
  const sha = repo.commit('mended since')
  repo.git('switch', '-q', 'main')
  await gitChanges.mergeBranch({ cwd, branch: 'main', name: 'v1', noFf: false })
  expect(repo.git('rev-parse', 'HEAD').trim()).toBe(sha)
})

test('a branch that grows while its end is decided is asked about again, here and on its remote', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'fix')
  const told = repo.commit('told')
  repo.git('push', '-q', 'origin', 'fix')
  repo.git('update-ref', '-d', 'refs/remotes/origin/fix')
  const grow = (message: string) => {
    repo.git('switch', '-q', 'fix')
    repo.commit(message)
    repo.git('switch', '-q', 'main')
  }
  grow('later')
  const remove = (sha?: string) => refChanges.deleteBranch({ cwd, name: 'fix', force: !!sha, sha })
  const again = await remove(told)
  expect(again).toMatchObject({ status: 'notMerged', message: expect.stringContaining('later') })
  const later = again.sha!
  expect(await remove(later)).toMatchObject({ status: 'deleted' })

  const removeThere = (sha: string) =>
    remoteChanges.deleteRemoteBranch({ cwd, remote: 'origin', name: 'fix', sha })
  await expect(removeThere(later)).rejects.toThrow('Somebody has pushed to fix since')
  await removeThere(told)
  expect(repo.git('ls-remote', 'origin').trim()).toBe('')
  // It was gone already.
  await removeThere(told)
})

test('a merge calls our own branches as the window does', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.git('checkout', '-q', '-b', 'velmora/fix')
  repo.write('fix', 'a\n')
  repo.commit('fix')
  repo.git('checkout', '-q', 'main')
  await gitChanges.mergeBranch({ cwd, name: 'refs/heads/velmora/fix', noFf: true })
  repo.git('checkout', '-q', 'velmora/fix')
  await gitChanges.mergeBranch({ cwd, name: 'main', noFf: true })
  const subjects = ["Merge branch 'main' into fix", "Merge branch 'fix' into main"]
  expect(repo.git('log', '--first-parent', '-2', '--format=%s', 'main').split('\n')[0]).toBe(subjects[1])
  expect(repo.git('log', '-1', '--format=%s').trim()).toBe(subjects[0])
})

test('branches go to the remote, come from it, and are not lost by accident', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  const request = { cwd, limit: 5 }
  expect((await remoteChanges.pushRepository(request))!.summary).toMatchObject({
    upstream: 'origin/main',
    ahead: 0,
  })
  const branch = { cwd, startPoint: null, checkout: true }
  await expect(refChanges.createBranch({ ...branch, name: '--force' })).rejects.toThrow("can't be the name")
  await refChanges.createBranch({ ...branch, name: 'fix/one' })
  repo.commit('fix')
  await remoteChanges.publishBranch({ cwd, name: 'fix/one' })
  await gitChanges.checkoutReference({ ...request, name: 'refs/heads/main', kind: 'local' })
  repo.git('branch', '-q', '--unset-upstream', 'fix/one')
  expect(await refChanges.deleteBranch({ cwd, name: 'fix/one', force: false })).toMatchObject({
    status: 'notMerged',
  })
  repo.git('branch', '-q', 'fix/two', 'main')
  repo.git('switch', '-q', 'fix/two')
  repo.commit('only here')
  repo.git('switch', '-q', 'main')
  const { message } = await refChanges.deleteBranch({ cwd, name: 'fix/two', force: false })
  expect(message).toMatch(/^One commit is on no branch but fix\/two:\n\w+ only here$/)
  // Ahead of its remote branch, but merged here.
  repo.git('switch', '-q', '-c', 'fix/three')
  await remoteChanges.publishBranch({ cwd, name: 'fix/three' })
  repo.commit('merged')
  repo.git('switch', '-q', 'main')
  repo.git('branch', '-q', 'merged', 'fix/three')
  expect(await refChanges.deleteBranch({ cwd, name: 'fix/three', force: false })).toMatchObject({
    status: 'deleted',
  })
  await refChanges.deleteBranch({ cwd, name: 'fix/one', force: true })
  const back = await gitChanges.checkoutReference({ ...request, name: 'origin/fix/one', kind: 'remote' })
  expect(back!.summary).toMatchObject({ branch: 'fix/one', upstream: 'origin/fix/one' })

  repo.git('clone', '-q', remote, join(repo.folder, 'clone'))
  const inClone = ['-C', join(repo.folder, 'clone'), '-c', 'user.name=O', '-c', 'user.email=o@o']
  await gitChanges.checkoutReference({ ...request, name: 'main', kind: 'local' })
  repo.git(...inClone, 'commit', '-q', '--allow-empty', '-m', 'elsewhere')
  repo.git(...inClone, 'push', '-q')
  repo.commit('here')
  expect((await remoteChanges.syncRepository(request))!.summary).toMatchObject({ ahead: 0, behind: 0 })
  expect(repo.git('log', '--format=%s')).toContain('elsewhere')
  repo.git('commit', '-q', '--amend', '-m', 'rewritten')
  // Its own old commit would come back by a pull.
  await expect(remoteChanges.pushRepository(request)).rejects.toThrow('before you changed them')
  repo.git('reset', '-q', '--hard', 'origin/main')
  repo.git(...inClone, 'pull', '-q')
  repo.git(...inClone, 'commit', '-q', '--allow-empty', '-m', 'elsewhere again')
  repo.git(...inClone, 'push', '-q')
  repo.commit('here again')
  await expect(remoteChanges.pushRepository(request)).rejects.toThrow('Pull first')
  repo.git('fetch', '-q')
  await expect(remoteChanges.pushRepository(request)).rejects.toThrow('Pull first')
  // Git is asked some hundred times.
}, 90_000)

test('files are staged while a remote does not answer, and a commit waits for its own checkout only', async () => {
  repo.write('file', 'x')
  repo.commit('first')
  repo.git('remote', 'add', 'origin', 'ssh://nowhere/repo')
  repo.git('config', 'core.sshCommand', 'sleep 4; false')
  const tree = join(repo.folder, 'tree')
  repo.git('worktree', 'add', '-q', '-b', 'other', tree)
  const order: string[] = []
  const end = (name: string) => () => void order.push(name)
  const fetch = tasks.fetchRepository({ cwd, limit: 5 }).catch(end('fetch'))
  repo.write('.git/hooks/pre-commit', '#!/bin/sh\nsleep 2\n')
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o755)
  writeFileSync(join(tree, 'new'), 'x')
  const request = { message: 'slow', noVerify: false, autoStageAll: true }
  const commit = tasks.commitChanges({ cwd: tree, ...request }).then(end('commit'))
  // Names of commits wait for neither.
  await tasks.createTag({ cwd: tree, name: 'v1', sha: 'HEAD', message: null }).then(end('tag'))
  repo.write('file', 'y')
  await tasks.stagePath({ cwd, path: 'file' }).then(end('stage'))
  await Promise.all([fetch, commit])
  expect(order).toEqual(['tag', 'stage', 'commit', 'fetch'])
})

test('a push ends a fetch that nobody asked for', async () => {
  const remote = join(repo.folder, 'remote.git')
  repo.commit('first')
  repo.git('init', '-q', '--bare', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('remote', 'add', 'away', 'ssh://nowhere/repo')
  repo.git('config', 'remote.pushDefault', 'origin')
  repo.git('config', 'core.sshCommand', 'sleep 30; false')
  const fetch = remoteChanges.fetchRepository({ cwd, limit: 1, unasked: true })
  await expect.poll(() => existsSync(join(cwd, '.git/FETCH_HEAD'))).toBe(true)
  await remoteChanges.pushRepository({ cwd, limit: 1 })
  expect((await fetch)!.summary).toMatchObject({ branch: 'main' })
  expect(repo.git('-C', remote, 'log', '--format=%s', 'main')).toBe('first\n')
})

test('what was asked for one branch reaches no other that is checked out meanwhile', async () => {
  const remote = join(repo.folder, 'remote.git')
  repo.commit('first')
  repo.git('init', '-q', '--bare', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('push', '-q', '--set-upstream', 'origin', 'main')
  repo.git('branch', '-q', 'private')
  // The person goes on while the remote thinks.
  repo.write('.git/upload', `#!/bin/sh\ngit -C '${cwd}' switch -q private\nexec git-upload-pack "$@"\n`)
  chmodSync(join(cwd, '.git/upload'), 0o755)
  repo.git('config', 'remote.origin.uploadpack', join(cwd, '.git/upload'))
  const { syncRepository, pullRepository } = remoteChanges
  for (const ask of [syncRepository, pullRepository, syncRepository]) {
    // The other branch may have nothing to push, or to pull.
    if (ask === pullRepository) repo.git('branch', '-q', '--set-upstream-to=origin/main', 'private')
    repo.git('switch', '-q', 'main')
    await expect(ask({ cwd, limit: 1 })).rejects.toThrow('main is not checked out any more')
  }
  expect(repo.git('-C', remote, 'branch', '--format=%(refname:short)')).toBe('main\n')
})

test('a newer commit is neither undone nor renamed in place of the one that was meant', async () => {
  const sha = repo.commit('mine')
  repo.commit('by an agent')
  await expect(gitChanges.undoCommit({ cwd, sha })).rejects.toThrow('newer commit')
  const renamed = { cwd, sha, message: 'renamed', noVerify: true }
  await expect(gitChanges.amendCommitMessage(renamed)).rejects.toThrow('newer commit')
  expect(repo.git('log', '-1', '--format=%s')).toBe('by an agent\n')
})
