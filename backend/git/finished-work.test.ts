import { chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  branchFromFolder,
  branchFromWorktree,
  commitFiles,
  migrateWorktree,
  readTaskWork,
} from './finished-work.ts'
import { TestRepository } from './test-repository.ts'
import { renewWorktree } from './worktrees/renew-worktree.ts'
import { addWorktree } from './worktrees/worktrees.ts'

let repo: TestRepository
let cwd: string
let tree: string
beforeEach(async () => {
  repo = new TestRepository()
  cwd = repo.cwd
  repo.write('file', 'a\n')
  repo.write('other', 'a\n')
  repo.commit('first')
  tree = (await addWorktree({ cwd, parent: join(repo.folder, 'trees'), name: '1-fix', start: null })).path
  writeFileSync(join(tree, 'file'), 'b\n')
  writeFileSync(join(tree, 'new'), 'n\n')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await repo.remove()
})

const work = (beganOn: string | null = null, mode: 'merge' | 'uncommittedChanges' = 'merge') =>
  readTaskWork({ projectCwd: cwd, worktreePath: tree, beganOn, mode, paths: [] })
const branches = () => repo.git('branch', '--format=%(refname:short)').split('\n').filter(Boolean)
const status = () => repo.git('status', '--porcelain')
const branch = { branch: 'task/1-fix', message: 'Fix it' }

test('moves a worktree onto a permanent branch, which later fixes extend', async () => {
  expect(await work()).toMatchObject({ files: 2, commits: 1, targetBranch: 'main', blockedBy: null })
  await branchFromWorktree({ projectCwd: cwd, worktreePath: tree, ...branch })
  expect(branches()).toEqual(['main', 'task/1-fix'])
  writeFileSync(join(tree, 'new'), 'more\n')
  const again = await branchFromWorktree({ projectCwd: cwd, worktreePath: tree, ...branch })
  expect(again).toEqual({ branch: 'task/1-fix' })
  expect(repo.git('show', 'task/1-fix:new')).toBe('more\n')
})

test("brings the changes into the project folder, but never over the person's own", async () => {
  const bring = (mode: 'merge' | 'uncommittedChanges') =>
    migrateWorktree({ projectCwd: cwd, worktreePath: tree, mode, message: 'Fix it' })
  repo.write('file', 'mine\n')
  await expect(bring('merge')).rejects.toThrow('uncommitted changes')
  await expect(bring('uncommittedChanges')).rejects.toThrow('uncommitted changes in file')
  repo.git('checkout', 'file')
  repo.write('other', 'mine\n')
  await bring('uncommittedChanges')
  expect(status()).toBe(' M file\n M other\n?? new\n')

  // An uncommitted change in another file doesn't prevent the merge.
  repo.git('checkout', 'file')
  rmSync(join(cwd, 'new'))
  await bring('merge')
  expect([status(), repo.git('show', 'HEAD:file')]).toEqual([' M other\n', 'b\n'])
})

test('reports conflicts before a merge', async () => {
  expect((await work()).conflict).toBeNull()
  repo.write('file', 'mine\n')
  repo.commit('mine')
  const { conflict } = await work()
  expect(conflict!.message).toContain('conflict in file.')
  // The message asks the person to resolve conflicts by merging. Once that merge has begun, it asks to finish it.
  repo.git('-C', tree, 'commit', '-qam', 'fix')
  expect(() => repo.git('-C', tree, 'merge', 'main')).toThrow('Command failed')
  expect((await work()).conflict!.message).toContain('the merge that has begun')
})

test('reports that the branch has more commits than the one checked out', async () => {
  repo.git('-C', tree, 'commit', '-qam', 'fix')
  repo.git('-C', tree, 'checkout', '-q', 'HEAD~1')
  expect((await work()).missing!.message).toContain('its branch velmora/1-fix, which holds more work')
})

test('compares the work with the branch that it began on, whatever is checked out', async () => {
  repo.git('checkout', '-qb', 'older', 'HEAD')
  repo.git('checkout', '-q', 'main')
  repo.write('other', 'later\n')
  repo.commit('later')
  repo.git('-C', tree, 'merge', '-q', 'main')
  repo.git('checkout', '-q', 'older')
  const paths = ['file', 'new']
  expect(await work('main')).toMatchObject({ paths, commits: 1, targetBranch: 'main', checkedOut: 'older' })
  // The branch that the work began on was deleted, so the current one is the target.
  expect(await work('gone')).toMatchObject({ targetBranch: 'older', checkedOut: null })

  // During a rebase, no branch is checked out, but the target is in use.
  repo.git('checkout', '-q', 'main')
  expect(() => repo.git('rebase', '--exec', 'false', 'HEAD~1')).toThrow('Command failed')
  expect(await work('main')).toMatchObject({
    checkedOut: null,
    conflict: { message: expect.stringContaining('main is being rebased'), reason: 'unfinishedAtTarget' },
  })
})

test("keeps bytes that are no UTF-8, whatever the person's diff settings", async () => {
  repo.git('config', 'diff.noprefix', 'true')
  repo.git('config', 'color.ui', 'always')
  const bytes = Buffer.from('Gr\xfc\xdfe\n', 'latin1')
  writeFileSync(join(tree, 'new'), bytes)
  await migrateWorktree({ projectCwd: cwd, worktreePath: tree, mode: 'uncommittedChanges', message: '' })
  expect(readFileSync(join(cwd, 'new'))).toEqual(bytes)
})

test('merges the branch of the worktree, not a tag of the same name', async () => {
  await branchFromWorktree({ projectCwd: cwd, worktreePath: tree, ...branch })
  repo.git('tag', branch.branch)
  writeFileSync(join(tree, 'file'), 'c\n')
  await migrateWorktree({ projectCwd: cwd, worktreePath: tree, mode: 'merge', message: 'More' })
  expect(repo.git('show', 'HEAD:file')).toBe('c\n')
})

test("commits only the agents' files from the project folder, and restores the folder", async () => {
  repo.write('file', 'b\n')
  repo.write('made', 'm\n')
  const request = { projectCwd: cwd, paths: [join(cwd, 'file'), join(cwd, 'made')], stays: false, ...branch }
  repo.write('other', 'mine\n')
  await expect(branchFromFolder(request)).rejects.toThrow('other uncommitted changes, as in other')
  repo.git('checkout', 'other')
  repo.write('.git/hooks/pre-commit', '#!/bin/sh\necho no; exit 1\n')
  repo.git('config', 'core.hooksPath', '.git/hooks')
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o755)
  await expect(branchFromFolder(request)).rejects.toThrow('no')
  expect([branches(), status()]).toEqual([['main', 'velmora/1-fix'], ' M file\n?? made\n'])
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o644)
  expect(await branchFromFolder(request)).toMatchObject({
    branch: 'task/1-fix',
    files: 2,
  })
  expect([status(), existsSync(join(cwd, 'made')), repo.git('show', 'task/1-fix:made')]).toEqual([
    '',
    false,
    'm\n',
  ])
})

test("agents' new files are committed also where the person has git hide new files", async () => {
  repo.git('config', 'status.showUntrackedFiles', 'no')
  repo.write('.ssh/key', 'secret\n')
  const bring = () =>
    migrateWorktree({ projectCwd: cwd, worktreePath: tree, mode: 'uncommittedChanges', message: '' })
  await bring()
  writeFileSync(join(tree, 'new'), 'more\n')
  await bring()
  // A folder may have replaced a file since an agent wrote it.
  const paths = ['file', 'new', '.ssh'].map(name => join(cwd, name))
  await commitFiles({ cwd, paths, message: 'Fix it' })
  expect(repo.git('show', 'HEAD:new')).toBe('more\n')
  repo.write('made', 'm\n')
  await branchFromFolder({ projectCwd: cwd, paths: [join(cwd, 'made')], stays: false, ...branch })
  expect(repo.git('ls-tree', '-r', '--name-only', branch.branch)).toBe('file\nmade\nnew\nother\n')
})

test.runIf(process.platform !== 'win32')("agents' files are committed by git before 2.34, too", async () => {
  const path = process.env.PATH!
  const old = `#!/bin/sh\ncase "$*" in *--sparse*) exit 129; esac\nPATH='${path}' exec git "$@"\n`
  writeFileSync(join(repo.folder, 'git'), old, { mode: 0o755 })
  vi.stubEnv('PATH', `${repo.folder}${delimiter}${path}`)
  await migrateWorktree({ projectCwd: cwd, worktreePath: tree, mode: 'uncommittedChanges', message: '' })
  await commitFiles({ cwd, paths: [join(cwd, 'file'), join(cwd, 'new')], message: 'Fix it' })
  expect([status(), repo.git('show', 'HEAD:file', 'HEAD:new')]).toEqual(['', 'b\nn\n'])
})

test("a repository that was cloned into the project folder doesn't hold up the agents' files", async () => {
  repo.git('clone', '-q', '.', 'example')
  repo.write('file', 'b\n')
  const paths = [join(cwd, 'file')]
  await branchFromFolder({ projectCwd: cwd, paths, stays: false, ...branch })
  expect([status(), repo.git('show', 'task/1-fix:file')]).toEqual(['?? example/\n', 'b\n'])
})

test('a hook that formats the files leaves nothing staged that would take the formatting back', async () => {
  repo.write('.git/hooks/pre-commit', '#!/bin/sh\necho formatted > file\ngit add file\n')
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o755)
  repo.write('file', 'raw\n')
  repo.write('other', 'mine\n')
  repo.git('add', 'other')
  await commitFiles({ cwd, paths: [join(cwd, 'file')], message: 'Format' })
  expect(repo.git('show', 'HEAD:file')).toBe('formatted\n')
  expect(status()).toBe('M  other\n')
})

test('later changes of a worktree are brought on top of those that were brought before', async () => {
  const left = () => work(null, 'uncommittedChanges')
  const bring = () =>
    migrateWorktree({ projectCwd: cwd, worktreePath: tree, mode: 'uncommittedChanges', message: 'Fix it' })
  await bring()
  // What was brought is known by the state of the worktree, so the worktree stays where it is.
  repo.write('later', 'l\n')
  repo.git('add', 'later')
  repo.git('commit', '-qm', 'later', 'later')
  await renewWorktree({ cwd: tree, targetBranch: 'main' })
  expect(await left()).toMatchObject({ files: 0, commits: 0 })
  const content = () =>
    ['file', 'new'].map(name => existsSync(join(cwd, name)) && readFileSync(join(cwd, name), 'utf8'))

  writeFileSync(join(tree, 'file'), 'b\nc\n')
  rmSync(join(tree, 'new'))
  expect(await left()).toMatchObject({ files: 2, blockedBy: null })
  await bring()
  expect([content(), status()]).toEqual([['b\nc\n', false], ' M file\n'])

  // The person has committed the changes, and written a line of their own.
  repo.write('file', 'mine\nb\nc\n')
  repo.commit('reviewed')
  writeFileSync(join(tree, 'file'), 'b\nc\nd\n')
  await bring()
  expect(content()[0]).toBe('mine\nb\nc\nd\n')

  repo.write('file', 'mine too\n')
  writeFileSync(join(tree, 'file'), 'b\nc\nd\ne\n')
  expect((await left()).blockedBy).toBe('file')
  await expect(bring()).rejects.toThrow('uncommitted changes in file')

  // The person has taken all of it back, so all of it is brought again.
  repo.git('reset', '-q', '--hard', 'HEAD~1')
  await bring()
  expect(content()[0]).toBe('b\nc\nd\ne\n')
})
