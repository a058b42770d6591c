import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { toRealPath } from '@system/places.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { checkoutReference } from '../branches.ts'
import { trustRepository } from '../trust.ts'
import { readStatus } from './worktree-changes.ts'
import { parseWorktrees } from './read-worktrees.ts'
import { worktreeFolder } from './worktree-folder.ts'
import { leaveArrivedCommits, renewWorktree } from './renew-worktree.ts'
import { removeWorktree } from './remove-worktree.ts'
import { hasWorkLeft } from './brought-work.ts'
import { findUnsavedWork } from './unsaved-work.ts'
import { addWorktree, findGoneTargets, isDirty, listWorktrees, repairWorktrees } from './worktrees.ts'

let folder: string
let cwd: string
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { cwd, encoding: 'utf8' })
beforeEach(() => {
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-worktrees-')))
  cwd = join(folder, 'repo')
  mkdirSync(join(cwd, 'packages', 'app'), { recursive: true })
  git('init', '-q', '-b', 'main')
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  trustRepository(cwd)
})
// Retries the deletion, because git may still be collecting garbage in the background.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }))

test('reads awkward paths, detached and pruned worktrees', () => {
  const output =
    'worktree /repo\0HEAD 1\0branch refs/heads/main\0\0' +
    'worktree /a path\nwith breaks\0HEAD 1\0detached\0\0' +
    'worktree /gone\0HEAD 1\0branch refs/heads/velmora/x\0prunable gitdir file points to nowhere\0\0'
  expect(parseWorktrees(output)).toEqual([
    { path: '/repo', branch: 'main', head: '1', prunable: false },
    { path: '/a path\nwith breaks', branch: null, head: '1', prunable: false },
    { path: '/gone', branch: 'velmora/x', head: '1', prunable: true },
  ])
})

test('a worktree named after a branch checks it out, unless it is checked out elsewhere', async () => {
  writeFileSync(join(cwd, 'file'), 'x')
  git('add', '.')
  git('commit', '-qm', 'first')
  git('branch', 'sale')
  git('branch', 'sale-prices/old')
  const add = async (existing: string) => {
    const made = await addWorktree({ cwd, parent: join(folder, 'trees'), name: 'new', start: null, existing })
    return [made.branch, made.base]
  }
  expect(await add('sale')).toEqual(['sale', 'main'])
  expect(await add('sale-prices/old')).toEqual(['sale-prices/old', 'main'])
  for (const taken of ['sale', 'main', 'sale-prices', '--detach', 'HEAD'])
    expect((await add(taken))[0]).toMatch(/^velmora\/new/)
  const { path } = (await listWorktrees({ cwd }))[0]!
  await removeWorktree({ cwd, path, onlyIfSaved: false })
  expect(git('branch', '--list', 'sale')).toContain('sale')
})

test('worktrees inside and beside a repository still work after its folder was renamed', async () => {
  git('commit', '-q', '--allow-empty', '-m', 'first')
  git('worktree', 'add', '-q', join(cwd, '.trees', 'inside'))
  git('worktree', 'add', '-q', join(folder, 'beside'))
  const moved = join(folder, 'moved')
  renameSync(cwd, moved)
  await repairWorktrees({ from: cwd, cwd: moved })
  const listed = await listWorktrees({ cwd: moved })
  expect(listed.toSorted((one, other) => one.path.localeCompare(other.path))).toMatchObject([
    { path: join(folder, 'beside'), branch: 'beside', prunable: false },
    { path: join(moved, '.trees', 'inside'), branch: 'inside', prunable: false },
  ])
  for (const { path } of listed) expect(await isDirty({ cwd: path })).toBe(false)
})

test('worktrees far from their repository still work after the folder around all of them was renamed', async () => {
  git('commit', '-q', '--allow-empty', '-m', 'first')
  const home = join(folder, 'home', 'jane')
  mkdirSync(home, { recursive: true })
  renameSync(cwd, join(home, 'shop'))
  trustRepository(join(home, 'shop'))
  execFileSync('git', ['worktree', 'add', '-q', join(home, 'data', 'fix')], { cwd: join(home, 'shop') })
  renameSync(home, join(folder, 'home', 'zoe'))
  const moved = join(folder, 'home', 'zoe', 'shop')
  await repairWorktrees({ from: join(home, 'shop'), cwd: moved })
  const path = join(folder, 'home', 'zoe', 'data', 'fix')
  expect(await listWorktrees({ cwd: moved })).toMatchObject([{ path, branch: 'fix', prunable: false }])
  expect(await isDirty({ cwd: path })).toBe(false)
})

test('nothing is left of a worktree whose files cannot be written', async () => {
  writeFileSync(join(cwd, 'file'), 'x')
  git('add', '.')
  git('commit', '-qm', 'first')
  const id = git('rev-parse', 'HEAD:file').trim()
  rmSync(join(cwd, '.git/objects', id.slice(0, 2), id.slice(2)))
  const parent = join(folder, 'trees')
  await expect(addWorktree({ cwd, parent, name: 'fix', start: null })).rejects.toThrow('unable to read')
  expect([git('branch', '--format=%(refname:short)'), readdirSync(parent)]).toEqual(['main\n', []])
})

test('a worktree of a project in a subfolder starts from a branch, and is removed with its own', async () => {
  const parent = join(folder, 'trees')
  const project = join(cwd, 'packages', 'app')
  const add = (start: string | null) => addWorktree({ cwd: project, parent, name: 'fix', start })
  await expect(add(null)).rejects.toThrow('Make a first commit')
  writeFileSync(join(project, 'file'), 'x')
  git('add', '.')
  git('commit', '-qm', 'first')
  await expect(add('--upload-pack=x')).rejects.toThrow('is no branch')
  const first = await add('main')
  // This branch exists only on the remote, but its name counts as taken.
  git('update-ref', 'refs/remotes/origin/velmora/fix-2', 'main')
  const second = await add(null)
  expect([first.branch, second.branch]).toEqual(['velmora/fix', 'velmora/fix-3'])
  expect([first.base, second.base]).toEqual(['main', 'main'])
  expect(existsSync(join(first.folder, 'file'))).toBe(true)
  rmSync(second.path, { recursive: true })
  const listed = (await listWorktrees({ cwd: project })).map(tree => [tree.folder, tree.prunable])
  expect(new Map(listed as [string, boolean][])).toEqual(
    new Map([
      [first.folder, false],
      [second.folder, true],
    ]),
  )
  const remove = (path: string) => removeWorktree({ cwd: project, path, onlyIfSaved: false })
  await expect(remove(cwd)).rejects.toThrow('no worktree')
  // The first worktree's folder may be opened as a project of its own.
  const own = { cwd: first.folder, path: first.path }
  expect(await listWorktrees({ cwd: own.cwd })).toMatchObject([{ path: second.path }])
  await expect(removeWorktree({ ...own, onlyIfSaved: false })).rejects.toThrow('no worktree')
  await remove(second.path)
  await remove(first.path)
  expect(await listWorktrees({ cwd: project })).toEqual([])
  expect(git('branch', '--format=%(refname:short)')).toBe('main\n')

  git('tag', 'main')
  git('commit', '--allow-empty', '-qm', 'second')
  expect(await add('main')).toMatchObject({ head: git('rev-parse', 'HEAD').trim(), base: 'main' })
})

test('a worktree that starts from a remote branch is merged back into that branch', async () => {
  git('commit', '-q', '--allow-empty', '-m', 'first')
  git('remote', 'add', 'origin', join(folder, 'remote'))
  for (const name of ['next', 'sale/old', 'main']) git('update-ref', `refs/remotes/origin/${name}`, 'main')
  git('symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/main')
  const baseOf = async (start: string, name = 'new') =>
    (await addWorktree({ cwd, parent: join(folder, 'trees'), name, start })).base
  const bases = await Promise.all(['a', 'b', 'c'].map(name => baseOf('origin/next', name)))
  expect(bases).toEqual(['next', 'next', 'next'])
  expect(await baseOf('sale/old')).toBe('sale/old')
  expect(await baseOf('origin/main')).toBe('main')
  const made = git('for-each-ref', '--format=%(refname:short) %(upstream:short)', 'refs/heads')
  expect(made).toContain('next origin/next\nsale/old origin/sale/old\n')
  await expect(baseOf('old')).rejects.toThrow('There is no branch old')
})

test('a failing post-checkout hook leaves a usable worktree and branch', async () => {
  git('commit', '-q', '--allow-empty', '-m', 'first')
  git('branch', 'other')
  writeFileSync(join(cwd, '.git/hooks/post-checkout'), '#!/bin/sh\necho no key >&2\nexit 3\n', {
    mode: 0o755,
  })
  const wanted = { cwd, parent: join(folder, 'trees'), name: 'fix', start: null }
  const { path } = await addWorktree(wanted)
  expect(await listWorktrees({ cwd })).toMatchObject([{ path, branch: 'velmora/fix', prunable: false }])
  const switched = await checkoutReference({ cwd, name: 'other', kind: 'local', limit: 1 })
  expect(switched).toMatchObject({ summary: { branch: 'other' } })
  await expect(checkoutReference({ cwd, name: 'velmora/fix', kind: 'local', limit: 1 })).rejects.toThrow(path)
})

test('after the target branch was merged and deleted, work goes where the project is now', async () => {
  git('commit', '--allow-empty', '-qm', 'first')
  for (const branch of ['tips', 'tips-old/more']) git('branch', branch)
  git('update-ref', 'refs/remotes/origin/next', 'main')
  const targets = ['main', 'tips', 'tips-old', 'origin/next', 'next']
  expect(await findGoneTargets({ cwd, targets })).toEqual({ gone: ['tips-old'], current: 'main' })
})

test('work counts as merged when the target branch or the project contains it', async () => {
  const commit = (name: string) => git('commit', '-q', '--allow-empty', '-m', name)
  commit('first')
  git('branch', 'old')
  git('switch', '-qc', 'work')
  commit('work')
  const headSha = git('rev-parse', 'HEAD').trim()
  const ask = (targetBranch: string | null) => hasWorkLeft({ cwd, headSha, targetBranch, worktreePath: cwd })
  git('switch', '-q', 'old')
  expect(await Promise.all([ask('main'), ask('gone'), ask(null)])).toEqual([true, true, true])
  git('branch', '-f', 'main', 'work')
  expect(await Promise.all([ask('main'), ask('old')])).toEqual([false, true])
  git('merge', '-q', 'work')
  expect(await ask('gone')).toBe(false)
  writeFileSync(join(cwd, 'new.txt'), '')
  expect(await ask('gone')).toBe(true)
})

test('a worktree on an unplugged disk survives the removal of another', async () => {
  git('commit', '--allow-empty', '-qm', 'first')
  const add = (name: string) => addWorktree({ cwd, parent: join(folder, 'trees'), name, start: null })
  const [gone, away] = [await add('gone'), await add('away')]
  rmSync(gone.path, { recursive: true })
  renameSync(away.path, join(folder, 'elsewhere'))
  await removeWorktree({ cwd, path: gone.path, onlyIfSaved: false })
  renameSync(join(folder, 'elsewhere'), away.path)
  expect(await listWorktrees({ cwd })).toMatchObject([{ path: away.path, prunable: false }])
  expect(git('-C', away.path, 'status', '--porcelain')).toBe('')
})

test('reads branch and state of a checkout, also without commits, detached or outside of one', async () => {
  const state = (fields: object) => ({
    branch: 'main',
    dirty: false,
    ahead: 0,
    behind: 0,
    rootPath: cwd,
    ...fields,
  })
  const inside = { cwd: join(cwd, 'packages') }
  expect(await readStatus({ cwd: folder })).toBeNull()
  expect(await readStatus(inside)).toEqual(state({}))
  git('commit', '--allow-empty', '-qm', 'first')
  git('branch', 'base')
  git('commit', '--allow-empty', '-qm', 'second')
  git('branch', '-q', '--set-upstream-to', 'base')
  writeFileSync(join(cwd, 'new'), 'x')
  expect(await readStatus(inside)).toEqual(state({ ahead: 1, dirty: true }))
  git('checkout', '-q', '--detach')
  expect(await readStatus(inside)).toEqual(
    state({ branch: git('rev-parse', 'HEAD').slice(0, 8), dirty: true }),
  )
})

test('lists what would be lost with a worktree', async () => {
  git('commit', '--allow-empty', '-qm', 'first')
  const add = async (start: string | null) =>
    (await addWorktree({ cwd, parent: join(folder, 'trees'), name: 'fix', start })).path
  const loss = (path: string) => findUnsavedWork({ cwd, path })
  const commit = (path: string) => git('-C', path, 'commit', '--allow-empty', '-qm', path)
  const path = await add(null)
  expect(await loss(path)).toMatchObject({ uncommitted: false, commits: 0 })
  writeFileSync(join(path, 'new'), 'x')
  commit(path)
  expect(await loss(path)).toMatchObject({ uncommitted: true, commits: 1, ignored: [] })
  mkdirSync(join(path, 'app', 'build'), { recursive: true })
  writeFileSync(join(path, 'app', 'build', 'x'), 'x')
  writeFileSync(join(path, 'app', 'package.json'), '{}')
  writeFileSync(join(path, 'app', '.gitignore'), 'build\n.env\n')
  writeFileSync(join(path, 'app', '.env'), 'KEY=1')
  expect(await loss(path)).toMatchObject({ ignored: ['app/.env', 'app/build/x'] })
  // The worktree's folder is deleted. Its commit still exists in the repository, but no branch contains it besides the worktree's
  // own.
  rmSync(path, { recursive: true })
  expect(await loss(path)).toMatchObject({ uncommitted: false, commits: 1 })
  git('branch', 'kept', 'velmora/fix')
  expect(await loss(path)).toMatchObject({ uncommitted: false, commits: 0 })

  const detached = await add(null)
  git('-C', detached, 'checkout', '-q', '--detach')
  commit(detached)
  expect(await loss(detached)).toMatchObject({ uncommitted: false, commits: 1 })
  // A branch that the person created isn't deleted with the worktree, so its commits are safe.
  git('-C', detached, 'checkout', '-q', '-b', 'own')
  expect(await loss(detached)).toMatchObject({ uncommitted: false, commits: 0 })
})

test('work that was squash-merged into its target is not lost with its worktree', async () => {
  git('commit', '--allow-empty', '-qm', 'first')
  const { path, base } = await addWorktree({ cwd, parent: join(folder, 'trees'), name: 'fix', start: null })
  const countLost = async () => (await findUnsavedWork({ cwd, path, targetBranch: base })).commits
  const commit = (place: string, name: string, text: string) => {
    writeFileSync(join(place, name), text)
    git('-C', place, 'add', '.')
    git('-C', place, 'commit', '-qm', text)
  }
  commit(path, 'fix', 'a try')
  git('-C', path, 'revert', '--no-edit', 'HEAD')
  // The commits revert each other. Together they change nothing, but they exist nowhere else.
  expect(await countLost()).toBe(2)
  commit(path, 'fix', 'the fix')
  git('merge', '-q', '--squash', 'velmora/fix')
  git('commit', '-qm', 'squashed')
  commit(cwd, 'other', 'later work')
  expect(await countLost()).toBe(0)
  // After a revert, main lacks the fix again, and only the worktree has it.
  git('revert', '--no-edit', 'HEAD~')
  expect(await countLost()).toBe(3)
})

test('a worktree without any work is brought to the newest commit, and work that has begun stays', async () => {
  writeFileSync(join(cwd, 'a'), 'a\n')
  git('add', 'a')
  git('commit', '-q', '-m', 'first')
  const add = async (name: string, file = '') => {
    const { path } = await addWorktree({ cwd, parent: join(folder, 'trees'), name, start: null })
    if (file) writeFileSync(join(path, file), name)
    return path
  }
  const [idle, changed, ahead] = [await add('idle'), await add('changed', 'a'), await add('ahead')]
  const begun = await add('begun', 'new.txt')
  git('-C', ahead, 'commit', '-q', '--allow-empty', '-m', 'work')
  // The person hasn't pushed this commit, so it mustn't get into the pull requests of the others' work.
  writeFileSync(join(cwd, 'b'), 'b')
  git('add', '.')
  git('commit', '-q', '--amend', '-m', 'hotfix')
  const all = [idle, changed, ahead, begun]
  for (const path of all) await renewWorktree({ cwd: path, targetBranch: 'main' })
  const read = (path: string) => [
    git('-C', path, 'log', '-1', '--format=%s').trim(),
    git('-C', path, 'status', '--porcelain').trim(),
  ]
  expect(all.map(read)).toEqual([
    ['hotfix', ''],
    ['first', 'M a'],
    ['work', ''],
    ['first', '?? new.txt'],
  ])
})

test('uncommitted changes stay in the folder of a worktree that moves on, whatever a hook or a lock does', async () => {
  for (const name of ['version', 'file']) writeFileSync(join(cwd, name), 'a\n')
  git('add', '.')
  git('commit', '-qm', 'first')
  const stamp = '#!/bin/sh\ngit rev-parse HEAD >version\n'
  writeFileSync(join(cwd, '.git/hooks/post-checkout'), stamp, { mode: 0o755 })
  const { path } = await addWorktree({ cwd, parent: join(folder, 'trees'), name: 'fix', start: null })
  writeFileSync(join(path, 'merged'), 'm\n')
  git('-C', path, 'add', 'merged')
  git('-C', path, 'commit', '-qm', 'fix')
  git('merge', '-q', '--squash', 'velmora/fix')
  git('commit', '-qm', 'second')
  writeFileSync(join(path, 'file'), 'work\n')
  const leave = () => leaveArrivedCommits({ cwd: path, targetBranch: 'main' })
  const read = () => [git('-C', path, 'log', '-1', '--format=%s'), readFileSync(join(path, 'file'), 'utf8')]
  const lock = join(cwd, '.git/worktrees', basename(path), 'index.lock')
  writeFileSync(lock, '')
  await expect(leave()).rejects.toThrow(lock)
  expect(read()).toEqual(['fix\n', 'work\n'])
  rmSync(lock)
  await leave()
  expect(read()).toEqual(['second\n', 'work\n'])
})

test('after a squash merge, a worktree continues without the merged commits, on a branch that can be pushed', async () => {
  writeFileSync(join(cwd, 'a'), 'a')
  git('add', '.')
  git('commit', '-qm', 'first')
  const parent = join(folder, 'trees')
  const make = async (name: string) => {
    const { path } = await addWorktree({ cwd, parent, name, start: null })
    writeFileSync(join(path, name), name)
    git('-C', path, 'add', '.')
    git('-C', path, 'commit', '-qm', name)
    return path
  }
  const [merged, published, open] = [await make('merged'), await make('published'), await make('open')]
  git('update-ref', 'refs/remotes/origin/velmora/published', 'velmora/published')
  for (const name of ['merged', 'published']) {
    git('merge', '-q', '--squash', `velmora/${name}`)
    git('commit', '-qm', `squashed ${name}`)
  }
  for (const path of [merged, published, open]) {
    writeFileSync(join(path, 'new.txt'), 'stays')
    writeFileSync(join(path, 'a'), 'changed since')
    await leaveArrivedCommits({ cwd: path, targetBranch: 'main' })
  }
  expect(git('log', '--format=%s', 'main..velmora/merged', '--')).toBe('')
  const branches = [merged, published, open].map(path => git('-C', path, 'status', '--porcelain', '--branch'))
  expect(branches).toEqual([
    '## velmora/merged\n M a\n?? new.txt\n',
    '## velmora/published-2\n M a\n?? new.txt\n',
    '## velmora/open\n M a\n?? new.txt\n',
  ])
  expect(git('log', '--format=%s', 'main..velmora/open')).toBe('open\n')
})

test('each worktree has a folder that `docker compose` can tell from all others', () => {
  const parents = ['shop-3fa9b2c1', 'till-90ab12cd'].map(name => join(folder, name))
  const names = [
    'fix-the-tests',
    'обнови-shop',
    'ログインを直してください',
    'ログアウトを直してください',
    'shop',
  ]
  const folders = parents.flatMap(parent => names.map(name => worktreeFolder(parent, name)))
  const projects = folders.map(path =>
    basename(path)
      .replace(/[^a-z0-9_-]/g, '')
      .replace(/^[_-]+/, ''),
  )
  expect([new Set(projects).size, projects[0]]).toEqual([
    10,
    expect.stringMatching(/^shop-fix-the-tests-\w{4}$/),
  ])
  expect(Math.max(...folders.map(path => Buffer.byteLength(basename(path))))).toBeLessThanOrEqual(40)
})
