import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { commitPlace } from '@shared/remote-places.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gitChanges } from './watch/git-changes.ts'
import { createGitTasks } from './git-tasks.ts'
import { readOperation } from './operation.ts'
import { stopAtRemote } from './remote-stops.ts'
import { TestRepository } from './test-repository.ts'
import { readWorktree } from './worktrees/worktree-changes.ts'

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

/** Creates the branches `other` and `main`, which differ in files that merge without a conflict. Neither changes `notes`. */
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

test('the end of a rebase names files whose earlier changes stay in the stash, because newer ones are in their place', async () => {
  branchOff()
  repo.write('theirs', 'ours\n')
  repo.commit('conflict')
  repo.git('config', 'rebase.autoStash', 'true')
  repo.write('notes', 'put aside')
  await gitChanges.rebaseBranch({ cwd, onto: 'other' })
  repo.write('notes', 'newer')
  expect(await gitChanges.abortOperation({ cwd })).toMatchObject({ stashed: ['notes'] })
  expect([read('notes'), repo.git('show', 'stash@{0}:notes')]).toEqual(['newer', 'put aside'])
})

test.each([
  ['merge', 'pre-merge-commit', () => tasks.mergeBranch({ cwd, name: 'other', noFf: false })],
  ['rebase', 'prepare-commit-msg', () => tasks.rebaseBranch({ cwd, onto: 'other' })],
  ['picked commit', 'prepare-commit-msg', () => tasks.cherryPickCommit({ cwd, sha: 'other' })],
  ['reverted commit', 'prepare-commit-msg', () => tasks.revertCommit({ cwd, sha: 'HEAD' })],
  ['pull', 'commit-msg', () => tasks.pullRepository({ cwd, limit: 1 })],
])('a %s is undone when its hook is stopped, and keeps files written meanwhile', async (_, hook, run) => {
  branchOff()
  repo.git('config', 'branch.main.remote', '.')
  repo.git('config', 'branch.main.merge', 'refs/heads/other')
  repo.git('config', 'core.hooksPath', '.git/hooks')
  repo.write(`.git/hooks/${hook}`, '#!/bin/sh\ntouch .git/begun; sleep 60\n')
  chmodSync(join(cwd, '.git/hooks', hook), 0o755)
  const before = repo.git('log', '--oneline')
  const ended = run().then(() => 'done', String)
  await expect.poll(() => existsSync(join(cwd, '.git/begun'))).toBe(true)
  repo.write('new', 'mine')
  await stopAtRemote({ place: commitPlace(cwd) })
  expect(await ended).toContain('It was stopped.')
  expect([status(), repo.git('log', '--oneline')]).toEqual([['?? new'], before])
  expect(await readOperation(join(cwd, '.git'), [])).toBeNull()
})

test('a stopped rebase is undone and keeps changes made meanwhile', async () => {
  branchOff()
  repo.git('config', 'core.hooksPath', '.git/hooks')
  repo.write('.git/hooks/prepare-commit-msg', '#!/bin/sh\ntouch .git/begun; sleep 60\n')
  chmodSync(join(cwd, '.git/hooks/prepare-commit-msg'), 0o755)
  const ended = tasks.rebaseBranch({ cwd, onto: 'other' }).then(() => 'done', String)
  await expect.poll(() => existsSync(join(cwd, '.git/begun'))).toBe(true)
  repo.write('notes', 'mine')
  await stopAtRemote({ place: commitPlace(cwd) })
  expect(await ended).toContain('It was stopped.')
  expect(read('notes')).toBe('mine')
  repo.write('notes', 'a\n')
  repo.git('config', 'core.hooksPath', '.git/none')
  expect(await tasks.rebaseBranch({ cwd, onto: 'other' })).toMatchObject({ status: 'done' })
  expect(repo.git('log', '--format=%s').trim().split('\n')).toEqual(['ours', 'theirs', 'first'])
})

test('a merge that was undone is a merge again when committed, and can be aborted', async () => {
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
  // Stashing is refused during a merge: it would end the merge without recording it.
  const stash = gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  await expect(stash).rejects.toThrow('A merge is under way here. Continue or abort it first.')
  repo.git('merge', '--abort')
  expect(repo.git('status', '--porcelain').trim()).toBe('')
  expect(repo.git('log', '-1', '--format=%s').trim()).toBe('base')
})

test("a merge isn't aborted when that would lose newer changes", async () => {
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
  repo.write('.git/index.lock', '')
  await expect(gitChanges.abortOperation({ cwd })).rejects.toThrow(
    'Another program is changing this repository',
  )
  expect([read('file'), repo.git('stash', 'list')]).toEqual(['settled', ''])
  rmSync(join(cwd, '.git/index.lock'))
  expect(await gitChanges.abortOperation({ cwd })).toMatchObject({ status: 'done', stashed: ['file'] })
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('aborting a merge restores binary and deleted files, and stashes what was written to them', async () => {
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

test("patches that stop at a conflict in a terminal's “git am” are applied or taken back", async () => {
  branchOff()
  repo.git('checkout', '-q', 'other')
  repo.write('file', 'c\n')
  repo.commit('#7 Theirs')
  const patch = join(repo.folder, 'patch')
  repo.git('format-patch', '-q', '-1', '--src-prefix=a/', '--dst-prefix=b/', `--output=${patch}`)
  repo.git('checkout', '-q', 'main')
  const apply = () => expect(() => repo.git('am', '--3way', patch)).toThrow('Command failed')
  const last = () => repo.git('log', '-1', '--format=%s').trim()
  apply()
  expect((await readWorktree({ cwd }))!.summary.operation).toMatchObject({
    kind: 'am',
    conflictedPaths: ['file'],
  })
  await tasks.abortOperation({ cwd })
  expect([last(), repo.git('status', '--porcelain')]).toEqual(['ours', ''])
  apply()
  repo.write('file', 'd\n')
  repo.git('add', 'file')
  await tasks.continueOperation({ cwd })
  expect([last(), (await readWorktree({ cwd }))!.summary.operation]).toEqual(['#7 Theirs', null])
})

test.each([['HEAD~1'], ['main', 'other']])(
  "a rebase whose steps are still open in a terminal's editor (%s) isn't continued, but can be aborted",
  async (...range) => {
    branchOff()
    const other = repo.git('rev-parse', 'other')
    const [opened, closed] = [join(repo.folder, 'opened'), join(repo.folder, 'closed')]
    const editor = 'touch "$OPENED"; until [ -e "$CLOSED" ]; do sleep 0.05; done; :'
    const env = { ...process.env, GIT_SEQUENCE_EDITOR: editor, OPENED: opened, CLOSED: closed }
    const rebase = spawn('git', ['rebase', '-i', ...range], { cwd, env })
    const ended = once(rebase, 'exit')
    await expect.poll(() => existsSync(opened)).toBe(true)
    await expect(tasks.continueOperation({ cwd })).rejects.toThrow('still open in an editor')
    await expect(tasks.skipOperation({ cwd })).rejects.toThrow('still open in an editor')
    const last = repo.commit('#8 Made meanwhile')
    repo.write('staged', 'work\n')
    repo.git('add', 'staged')
    await tasks.abortOperation({ cwd })
    writeFileSync(closed, '')
    await ended
    expect(repo.git('rev-parse', 'main', 'other')).toBe(`${last}\n${other}`)
    expect(repo.git('status', '--porcelain', '--branch')).toBe('## main\nA  staged\n')
    expect(await readOperation(join(cwd, '.git'), [])).toBeNull()
  },
)

test.each([
  ['cherry-pick', 'other'],
  ['rebase', 'main', 'other'],
  ['rebase', '--apply', 'main', 'other'],
])(
  "a %s that a terminal has begun keeps the letters of its message in the person's encoding",
  async (...command) => {
    repo.git('config', 'i18n.commitEncoding', 'Shift_JIS')
    repo.write('file', 'a\n')
    repo.commit('first')
    repo.git('checkout', '-q', '-b', 'other')
    repo.write('file', 'b\n')
    repo.git('add', 'file')
    repo.write('.git/message', Buffer.from('93fa967b', 'hex'))
    repo.git('commit', '-q', '-F', '.git/message')
    repo.git('checkout', '-q', 'main')
    repo.write('file', 'c\n')
    repo.commit('ours')
    expect(() => repo.git(...command)).toThrow('Command failed')
    repo.write('file', 'd\n')
    repo.git('add', 'file')
    await tasks.continueOperation({ cwd })
    expect(repo.git('log', '-1', '--format=%s', '--encoding=UTF-8')).toBe('日本\n')
  },
)

test('a rebase is only aborted if another branch was checked out since, which stays as it is', async () => {
  branchOff()
  repo.write('notes', 'mine\n')
  const rebase = ['rebase', '--autostash', '--exec', 'false', 'main', 'other']
  expect(() => repo.git(...rebase)).toThrow('Command failed')
  repo.git('checkout', '--force', '-q', '-b', 'urgent', 'main')
  repo.write('notes', 'urgent\n')
  const last = repo.commit('Urgent')
  for (const goOn of [tasks.continueOperation, tasks.skipOperation])
    await expect(goOn({ cwd })).rejects.toThrow('urgent is checked out')
  await tasks.abortOperation({ cwd })
  expect([repo.git('rev-parse', 'urgent').trim(), repo.git('status', '--porcelain', '--branch')]).toEqual([
    last,
    '## urgent\n',
  ])
  expect(repo.git('show', 'stash:notes')).toBe('mine\n')
})

test("a rebase that was left for its own branch gives back what it had set aside when it's aborted", async () => {
  branchOff()
  repo.write('notes', 'mine\n')
  expect(() => repo.git('rebase', '--autostash', '--exec', 'false', 'other')).toThrow('Command failed')
  repo.git('checkout', '-q', 'main')
  await gitChanges.abortOperation({ cwd })
  expect([read('notes'), repo.git('stash', 'list')]).toEqual(['mine\n', ''])
})

test('aborting a rebase that waits without conflicts stashes what was staged meanwhile', async () => {
  branchOff()
  expect(() => repo.git('rebase', '--exec', 'false', 'other')).toThrow('Command failed')
  repo.write('notes', 'mine\n')
  repo.write('new', 'mine\n')
  repo.git('add', '--all')
  // A submodule whose files were never fetched can't be stashed.
  mkdirSync(join(cwd, 'module'))
  repo.git('update-index', '--add', '--cacheinfo', `160000,${repo.git('rev-parse', 'HEAD').trim()},module`)
  expect((await gitChanges.abortOperation({ cwd })).stashed).toEqual(['new', 'notes'])
  expect(repo.git('status', '--porcelain', '--branch')).toBe('## main\n')
  expect(repo.git('show', 'stash:new', 'stash:notes')).toBe('mine\n'.repeat(2))
})

test('patches that fail before the first commit can be aborted', async () => {
  branchOff()
  repo.git('format-patch', '-1', '-o', '.git')
  repo.git('checkout', '-q', '--orphan', 'empty')
  repo.git('rm', '-rfq', '.')
  expect(() => repo.git('am', '.git/0001-ours.patch')).toThrow('Command failed')
  await gitChanges.abortOperation({ cwd })
  expect(await readOperation(join(cwd, '.git'), [])).toBeNull()
})

test('continuing ends a cherry-pick or revert that has no changes left', async () => {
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

test('aborting a revert or a rebase keeps changes in other files', async () => {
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
  // Refuses requests made for another step of the rebase, or for another kind of operation.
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

  // An abort that would overwrite a new file is refused. After a successful one, the changes that autostash set aside are back.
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

test.each([
  ['merge', () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: false }), "Merge branch 'other'"],
  ['cherry-pick', () => gitChanges.cherryPickCommit({ cwd, sha: 'other' }), '#12 Dearer pears'],
  ['rebase', () => gitChanges.rebaseBranch({ cwd, onto: 'other' }), '#11 Apples'],
])('a continued %s keeps all lines of the message, also those with "#"', async (_, begin, subject) => {
  repo.write('file', 'one')
  repo.commit('one')
  repo.git('switch', '-q', '-c', 'other')
  repo.write('file', 'two')
  repo.commit('#12 Dearer pears\n\n#13 is next')
  repo.git('switch', '-q', 'main')
  repo.write('file', 'three')
  repo.git('add', '.')
  repo.git('commit', '-q', '--author=Zoë <zoe@example.com>', '-m', '#11 Apples')
  expect(await begin()).toMatchObject({ status: 'conflicts' })
  repo.write('file', 'four')
  repo.git('add', '.')
  expect(await gitChanges.continueOperation({ cwd })).toMatchObject({ status: 'done' })
  const [line, ...rest] = repo.git('log', '-1', '--format=%B').trim().split('\n')
  expect([line, rest]).toEqual([subject, subject.startsWith('#12') ? ['', '#13 is next'] : []])
})

test.each([
  ['continued', 'squash', 'one\n\nthree'],
  ['continued', 'fixup', 'one'],
  ['skipped', 'squash', 'one\n\nfour'],
] as const)('a %s rebase leaves its own comments out of joined messages (%s)', async (how, join, message) => {
  for (const text of ['zero', 'one', 'two', 'three']) {
    repo.write('file', text)
    repo.commit(text)
  }
  repo.write('other', 'four')
  repo.commit('four')
  // Without the commit "two", "three" conflicts. "four" is joined only after a skipped "three".
  const four = how === 'skipped' ? [`-e 's/^pick \\(.* four\\)/${join} \\1/'`] : []
  const edit = ['sed -i.old', "-e '/ two$/d'", `-e 's/^pick \\(.* three\\)/${join} \\1/'`, ...four].join(' ')
  expect(() => repo.git('-c', `sequence.editor=${edit}`, 'rebase', '-i', 'HEAD~4')).toThrow('could not apply')
  if (how === 'continued') {
    repo.write('file', 'one and three')
    repo.git('add', '.')
    await gitChanges.continueOperation({ cwd })
  } else await gitChanges.skipOperation({ cwd })
  const [last] = repo.git('log', '--format=%B%x00', how === 'skipped' ? 'HEAD' : 'HEAD~1').split('\0')
  expect(last!.trim()).toBe(message)
})

test('a continued rebase that joins commits keeps lines with "#", or says that git would leave them out', async () => {
  const texts = ['zero', 'one', '#12 pears', '#13 plums', '#14 figs', '#15 kiwis']
  for (const [i, text] of texts.entries()) {
    repo.write(['#13 plums', '#14 figs'].includes(text) ? text : 'file', `${i}`)
    repo.commit(text)
  }
  const edit = "sed -i.old -e '/ one$/d' -e 's/^pick \\(.* #1[45] .*\\)/squash \\1/'"
  expect(() => repo.git('-c', `sequence.editor=${edit}`, 'rebase', '-i', 'HEAD~5')).toThrow('could not apply')
  const resolve = async (text: string) => {
    repo.write('file', text)
    repo.git('add', '.')
    return await gitChanges.continueOperation({ cwd })
  }
  expect(await resolve('pears')).toMatchObject({ status: 'conflicts' })
  expect(await resolve('kiwis')).toMatchObject({ status: 'done' })
  expect(repo.git('log', '-2', '--format=%B').split(/\n+/).filter(Boolean)).toEqual([
    '#13 plums',
    '#14 figs',
    '#15 kiwis',
    '#12 pears',
  ])
  repo.write('file', 'melons')
  repo.commit('#16 melons')
  repo.write('file', 'limes')
  repo.commit('#17 limes')
  const joined = "sed -i.old -e '/ #16 /d' -e 's/^pick \\(.* #17 .*\\)/squash \\1/'"
  expect(() => repo.git('-c', `sequence.editor=${joined}`, 'rebase', '-i', 'HEAD~3')).toThrow(
    'could not apply',
  )
  await expect(resolve('limes')).rejects.toThrow('git rebase --continue')
})

test('continuing a cherry-pick of several commits picks the next ones, too', async () => {
  repo.write('file', 'one')
  repo.commit('one')
  repo.git('switch', '-q', '-c', 'other')
  for (const text of ['two', 'three']) {
    repo.write('file', text)
    repo.write(text, '')
    repo.commit(text)
  }
  repo.git('switch', '-q', 'main')
  repo.write('file', 'four')
  repo.commit('four')
  expect(() => repo.git('cherry-pick', 'other~1', 'other')).toThrow('cherry-pick')
  for (const text of ['two', 'three']) {
    repo.write('file', text === 'two' ? 'five' : 'six')
    repo.git('add', '.')
    expect(await gitChanges.continueOperation({ cwd })).toMatchObject({
      status: text === 'two' ? 'conflicts' : 'done',
    })
  }
  expect(repo.git('log', '--format=%s').trim().split('\n')).toEqual(['three', 'two', 'four', 'one'])
})

test("a rebase that asks for new messages isn't continued, because git would keep the old ones", async () => {
  for (const text of ['one', 'two', 'three']) {
    repo.write('file', text)
    repo.commit(text)
  }
  repo.git('switch', '-q', '-c', 'other', 'HEAD~2')
  repo.write('file', 'four')
  repo.commit('four')
  const reword = ['-c', 'sequence.editor=sed -i.bak s/^pick/reword/']
  expect(() => repo.git(...reword, 'rebase', '-q', '-i', '--onto', 'other', 'main~2', 'main')).toThrow(
    'rebase',
  )
  repo.write('file', 'five')
  repo.git('add', '.')
  await expect(gitChanges.continueOperation({ cwd })).rejects.toMatchObject({
    message: expect.stringContaining('2 new commit messages'),
    reason: 'needsTerminal',
  })
})
