import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { createGitTasks } from './git-tasks.ts'
import { TestRepository } from './test-repository.ts'
import { gitChanges } from './watch/git-changes.ts'

let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
  // Git lists the filtered files last, so it has written the others when the filter fails.
  repo.write('.git/info/attributes', 'z* filter=large\n')
  repo.git('config', 'filter.large.clean', 'cat')
  for (const name of ['edited', 'deep/edited', 'deleted/file', 'notes', 'own', 'z-large'])
    repo.write(name, 'a\n')
  repo.commit('first')
})
afterEach(() => repo.remove())

const readState = () => ({
  files: readdirSync(cwd, { recursive: true, encoding: 'utf8' })
    .filter(path => !path.startsWith('.git'))
    .toSorted()
    .map(path => [path, statSync(join(cwd, path)).isFile() && readFileSync(join(cwd, path), 'utf8')]),
  refs: repo.git('for-each-ref') + repo.git('branch', '--show-current'),
  status: repo.git('status', '--porcelain'),
})
const change = () => {
  for (const name of ['edited', 'deep/edited', 'new/file', 'z-new']) repo.write(name, 'b\n')
  repo.write('z-large', 'c\n')
  repo.git('rm', '-qr', 'deleted')
}
/** Fails like Git LFS without a network: only for a text that was never here. */
const breakFilter = (more = '') => {
  repo.git('config', 'filter.large.smudge', `grep -v c || { ${more} false; }`)
  repo.git('config', 'filter.large.required', 'true')
}
/** Takes away the text of a file that is to be written. Git then leaves out the file, as in a read-only folder. */
const loseText = () => {
  const id = repo.git('rev-parse', 'other:z-large').trim()
  rmSync(join(cwd, '.git/objects', id.slice(0, 2), id.slice(2)))
}
/**
 * Creates the branch `other`, in which all files but `notes` and `own` are changed. Returns a commit that takes these changes
 * back.
 */
function branchOff(): string {
  repo.git('branch', 'first')
  repo.git('switch', '-qc', 'other')
  change()
  repo.commit('change')
  repo.git('switch', '-q', 'main')
  const done = repo.git('commit-tree', '-p', 'first', '-m', 'done', 'other^{tree}').trim()
  const undone = repo.git('commit-tree', '-p', done, '-m', 'undone', 'first^{tree}').trim()
  repo.git('reset', '-q', '--hard', undone)
  repo.write('notes', 'b\n')
  repo.commit('notes')
  return undone
}
/** Moves `.git` to another disk, if this computer has one. Worktrees often lie on another disk than their repository. */
function moveGitFolder(): void {
  const disk = '/dev/shm'
  if (!existsSync(disk) || statSync(disk).dev === statSync(tmpdir()).dev) return
  const folder = mkdtempSync(join(disk, 'orvo-git-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  cpSync(join(cwd, '.git'), folder, { recursive: true })
  rmSync(join(cwd, '.git'), { recursive: true })
  repo.write('.git', `gitdir: ${folder}\n`)
  repo.trust()
}
const checkOut = () => gitChanges.checkoutReference({ cwd, name: 'other', kind: 'local', limit: 1 })

test('a command that fails while it writes files leaves none of them', async () => {
  const undone = branchOff()
  breakFilter()
  repo.write('untracked', 'mine\n')
  moveGitFolder()
  const before = readState()
  for (const run of [
    checkOut,
    () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: false }),
    () => gitChanges.cherryPickCommit({ cwd, sha: 'other' }),
    () => gitChanges.revertCommit({ cwd, sha: undone }),
    () => gitChanges.rebaseBranch({ cwd, onto: 'other' }),
  ]) {
    await expect(run()).rejects.toThrow('z-large: smudge filter large failed. Nothing was changed.')
    expect(readState()).toEqual(before)
  }
})

test('what an agent writes during a command that fails stays', async () => {
  branchOff()
  breakFilter('echo mine >edited; echo mine >new/file;')
  await expect(checkOut()).rejects.toThrow('Discard or stash what has changed in edited and 1 other file.')
  expect(repo.git('status', '--porcelain', '-uall')).toBe(' M edited\n?? new/file\n')
  expect(readFileSync(join(cwd, 'edited'), 'utf8')).toBe('mine\n')
})

test('a checkout that fails spares what was staged or announced before', async () => {
  branchOff()
  breakFilter()
  repo.write('own', 'staged\n')
  repo.git('add', 'own')
  repo.write('own', 'a\n')
  repo.write('announced', 'mine\n')
  repo.git('add', '--intent-to-add', 'announced')
  const before = readState()
  await expect(checkOut()).rejects.toThrow('Nothing was changed')
  expect(readState()).toEqual(before)
})

test('a stash keeps earlier work when an agent writes while it fails', async () => {
  change()
  repo.git('config', 'filter.large.smudge', 'echo mine >edited; false')
  repo.git('config', 'filter.large.required', 'true')
  await expect(gitChanges.createStash({ cwd, message: null, includeUntracked: true })).rejects.toThrow(
    'Everything is in the latest stash, but some may still be here: z-large: smudge filter large failed',
  )
  expect(repo.git('show', 'stash:edited')).toBe('b\n')
  expect(readFileSync(join(cwd, 'edited'), 'utf8')).toBe('mine\n')
  // The edited file is restored before the other one fails, so this must not say that nothing was changed.
  await expect(gitChanges.discardAll({ cwd })).rejects.toThrow(/^z-large: smudge filter large failed$/)
})

test('changes that a failed merge has removed are in a stash', async () => {
  branchOff()
  loseText()
  // Git restores uncommitted changes after the merge has failed. That fails, too, as on a full disk.
  repo.write('z-own', 'a\n')
  repo.commit('own')
  repo.write('z-own', 'mine\n')
  repo.git('config', 'filter.large.smudge', 'grep -v mine')
  repo.git('config', 'filter.large.required', 'true')
  await expect(gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })).rejects.toThrow(
    'Your changes in other files are in the latest stash.',
  )
  expect(repo.git('show', 'stash:z-own')).toBe('mine\n')
})

test('a file may become a folder, and a folder a file', async () => {
  const replace = (old: string, path: string, text: string) => {
    rmSync(join(cwd, old), { recursive: true })
    repo.write(path, text)
  }
  const read = (path: string) => readFileSync(join(cwd, path), 'utf8')
  const stashAndPop = async (isCleared: () => void) => {
    const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
    isCleared()
    expect(repo.git('status', '--porcelain')).toBe('')
    await gitChanges.popStash({ cwd, stashId: stash!.id })
  }
  repo.write('util', 'a\n')
  const first = repo.commit('file')
  repo.git('switch', '-qc', 'other')
  replace('util', 'util/index', 'b\n')
  await stashAndPop(() => expect(read('util')).toBe('a\n'))
  expect(read('util/index')).toBe('b\n')
  repo.commit('folder')
  replace('util', 'util', 'c\n')
  await stashAndPop(() => expect(read('util/index')).toBe('b\n'))
  expect(read('util')).toBe('c\n')

  repo.git('reset', '-q', '--hard')
  repo.git('switch', '-q', 'main')
  repo.git('branch', '-q', '--set-upstream-to=other')
  for (const run of [
    checkOut,
    () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: false }),
    () => createGitTasks(() => {}).pullRepository({ cwd, limit: 1 }),
  ]) {
    await run()
    expect(read('util/index')).toBe('b\n')
    repo.git('switch', '-q', 'main')
    repo.git('reset', '-q', '--hard', first)
  }
})

test.each([
  ['merge', () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })],
  ['rebase', () => gitChanges.rebaseBranch({ cwd, onto: 'other' })],
])('a %s can still be aborted after an abort that failed midway', async (_, begin) => {
  branchOff()
  repo.git('switch', '-q', 'other')
  repo.write('notes', 'theirs\n')
  repo.commit('notes of theirs')
  repo.git('switch', '-q', 'first')
  repo.write('notes', 'ours\n')
  repo.commit('notes of ours')
  const before = readState()
  await begin()
  repo.write('notes', 'settled\n')
  repo.git('config', 'filter.large.smudge', 'grep -v a')
  repo.git('config', 'filter.large.required', 'true')
  await expect(gitChanges.abortOperation({ cwd })).rejects.toThrow(
    'z-large: smudge filter large failed. What was written since the conflicts is in the latest stash.',
  )
  repo.git('config', 'filter.large.smudge', 'cat')
  await gitChanges.abortOperation({ cwd })
  expect(repo.git('show', 'stash:notes')).toBe('settled\n')
  repo.git('stash', 'drop', '-q')
  expect(readState()).toEqual(before)
})

test('a checkout that leaves out a file says so, and discarding that change writes the file', async () => {
  branchOff()
  const text = repo.gitBytes('cat-file', 'blob', 'other:z-large')
  loseText()
  await expect(checkOut()).rejects.toThrow("This is checked out, but 1 file couldn't be written")
  expect(readState()).toMatchObject({ status: ' D z-large\n' })
  repo.write('.git/text', text)
  repo.git('hash-object', '-w', '.git/text')
  await gitChanges.discardAll({ cwd })
  expect(readState()).toMatchObject({ status: '' })
})

test('a revert that cannot be committed leaves nothing staged', async () => {
  repo.write('edited', 'b\n')
  repo.commit('second')
  repo.git('config', 'user.name', '')
  await expect(gitChanges.revertCommit({ cwd, sha: 'HEAD' })).rejects.toThrow("Git doesn't know you yet")
  expect(readState()).toMatchObject({ status: '' })
})

test('a remote branch is checked out whole even if its remote is not configured', async () => {
  branchOff()
  repo.git('update-ref', 'refs/remotes/origin/theirs', 'other')
  await gitChanges.checkoutReference({ cwd, limit: 1, name: 'origin/theirs', kind: 'remote' })
  expect(repo.git('status', '--short', '--branch')).toBe('## theirs\n')
})
