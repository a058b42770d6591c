/*
 * Runs real git on temporary repositories to check what happens to commits and files in nested
 * submodules when a worktree is merged, migrated, restored or removed. Before each test, a project
 * with `lib` and `lib/deep` is built along with one worktree, and the tests then change either
 * side through `app.git` and `inTree`. Most outcomes are read from the text that a removal gives
 * for keeping the worktree, from what a merge refuses, or from what the task reports as missing.
 * The helpers read the shared `app` and `tree` when they are called, so a test can point them at
 * another worktree.
 */
import { appendFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { toErrorMessage } from '@shared/errors.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { migrateWorktree, readTaskWork } from '../finished-work.ts'
import { TestRepository } from '../test-repository.ts'
import { hasWorkLeft } from './brought-work.ts'
import { removeWorktree } from './remove-worktree.ts'
import { restoreWorktree } from './restore-worktree.ts'
import { mergeWorktree, previewWorktreeMerge } from './worktree-merge.ts'
import { addWorktree, isDirty, listWorktrees } from './worktrees.ts'

// A program with the submodule `lib`, which has one of its own. An agent works in a worktree, where all of them are fetched.
let app: TestRepository
/**
 * Folder of the worktree under test. Some tests assign a second worktree to it, and `inTree`,
 * `merge` and `remove` then act on that one.
 */
let tree: string
beforeEach(async () => {
  app = new TestRepository()
  const settings = join(app.folder, 'settings')
  // Git refuses to clone submodules from local paths unless the file protocol is allowed. The
  // identity is given here because the clones and submodules commit too.
  const allowed = '[protocol "file"]\n\tallow = always\n[user]\n\tname = Test\n\temail = test@example.com\n'
  writeFileSync(settings, `${allowed}[init]\n\tdefaultBranch = main\n`)
  // Set in the environment rather than in one repository, so that it also reaches the repositories
  // that git creates for submodules.
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings)
  const remoteOf = (name: string) => join(app.folder, `${name}.git`)
  // `deep` has to come first, because `lib` adds its pushed repository as a submodule.
  for (const name of ['deep', 'lib']) {
    const own = join(app.folder, name)
    app.git('init', '-q', '--bare', remoteOf(name))
    app.git('clone', '-q', remoteOf(name), own)
    writeFileSync(join(own, 'main.cpp'), 'int main() {}\n')
    if (name === 'lib') app.git('-C', own, 'submodule', '--quiet', 'add', remoteOf('deep'), 'deep')
    app.git('-C', own, 'add', '.')
    app.git('-C', own, 'commit', '-qm', 'first')
    app.git('-C', own, 'push', '-q', 'origin', 'main')
  }
  app.git('submodule', '--quiet', 'add', remoteOf('lib'), 'lib')
  app.git('submodule', '--quiet', 'update', '--init', '--recursive')
  app.commit('with lib')
  const parent = join(app.folder, 'trees')
  tree = (await addWorktree({ cwd: app.cwd, parent, name: 'fix', start: null })).path
  // Git clones submodules separately for each worktree, so commits made here are not in the
  // project's copies.
  inTree('.', 'submodule', '--quiet', 'update', '--init', '--recursive')
})
afterEach(() => app.remove())

const inTree = (place: string, ...args: string[]) => app.git('-C', join(tree, place), ...args)
const merge = () =>
  mergeWorktree({
    projectCwd: app.cwd,
    worktreePath: tree,
    targetBranch: 'main',
    message: 'Read dates',
    autoStageAll: true,
  })
/**
 * Gives null once the worktree is removed, otherwise the reason why it was kept.
 */
const remove = async () =>
  (await removeWorktree({ cwd: app.cwd, path: tree, onlyIfSaved: true, targetBranch: 'main' })).kept
const readTask = () =>
  readTaskWork({ projectCwd: app.cwd, worktreePath: tree, beganOn: 'main', mode: 'merge', paths: [] })
/**
 * Also records an inner submodule's new commit, because `-a` stages it. Tests therefore commit in
 * `lib/deep` before `lib`. The worktree's own repository is left with an uncommitted change of
 * `lib`.
 */
function commitIn(place: string): void {
  appendFileSync(join(tree, place, 'main.cpp'), '// dates\n')
  inTree(place, 'commit', '-qam', 'Parse dates')
}

test("a merge keeps the submodules' commits in the project's copies, beside what is there", async () => {
  // Occupies the worktree's branch name in the project's `lib` with a commit that has no parent.
  // Fetching to that name can't fast-forward, so the work has to arrive under a free name.
  app.git(
    '-C',
    'lib',
    'branch',
    'velmora/fix',
    app.git('-C', 'lib', 'commit-tree', '-m', 'x', 'HEAD^{tree}').trim(),
  )
  commitIn('lib/deep')
  commitIn('lib')
  expect((await readTask()).missing).toBe(null)
  expect(await remove()).toContain('1 commit of the submodule lib that exists nowhere else')
  await merge()
  // Nothing was pushed, so this update only succeeds if the merge has fetched the commits into the
  // project's copies.
  app.git('submodule', '--quiet', 'update', '--recursive')
  expect(app.git('-C', 'lib/deep', 'log', '-1', '--format=%s')).toBe('Parse dates\n')
  expect(app.git('-C', 'lib', 'for-each-ref', '--format=%(subject)', 'refs/heads/velmora')).toBe(
    'x\nParse dates\n',
  )
  expect(await remove()).toBe(null)
})

test("without such copies, a merge waits until the submodules' commits were pushed", async () => {
  // Empties the project's `lib`, and `lib/deep` with it, so that neither has a copy into which a
  // merge could fetch.
  app.git('submodule', '--quiet', 'deinit', '--force', 'lib')
  commitIn('lib/deep')
  commitIn('lib')
  const refusal = String(await merge().catch(toErrorMessage))
  expect(refusal).toMatch(/Only this worktree has \w+ “Parse dates” in lib, \w+ “Parse dates” in lib\/deep/)
  expect((await readTask()).missing?.message).toBe(refusal)
  // The person copies the command that the refusal names.
  const [, command] = /in the worktree: (.*)/.exec(refusal)!
  // Drops the word `git` and passes on the rest. Git resolves a second `-C` from the first, so `-C
  // lib/deep` still starts at the worktree.
  for (const push of command!.split(' && ')) inTree('.', ...push.split(' ').slice(1))
  await merge()
  expect(await remove()).toBe(null)
})

test('a commit that was pushed from a shallow submodule is found at its remote', async () => {
  app.git('submodule', '--quiet', 'deinit', '--force', 'lib')
  // Tracks only `main`, as a shallow clone does. The push to `dates` then leaves no
  // remote-tracking branch, and the commit is only found by asking the remote.
  inTree('lib', 'config', 'remote.origin.fetch', '+refs/heads/main:refs/remotes/origin/main')
  commitIn('lib')
  await expect(merge()).rejects.toThrow('Only this worktree has')
  inTree('lib', 'push', '-q', 'origin', 'HEAD:refs/heads/dates')
  await merge()
  expect(await remove()).toBe(null)
})

test('a new commit of a submodule is not brought as an uncommitted change, which git would drop', async () => {
  commitIn('lib')
  // With the commit at the remote, the refusal can't come from work that only this worktree has.
  inTree('lib', 'push', '-q', 'origin', 'HEAD:main')
  const work = { projectCwd: app.cwd, worktreePath: tree, mode: 'uncommittedChanges' as const }
  const refusal = "New commits of lib can't be brought as uncommitted changes"
  await expect(migrateWorktree({ ...work, message: '' })).rejects.toThrow(refusal)
  const { missing } = await readTaskWork({ ...work, beganOn: 'main', paths: [] })
  expect(missing?.message).toContain(refusal)
})

test('what a build leaves in a submodule is no change to merge', async () => {
  writeFileSync(join(tree, 'new.cpp'), 'int x;\n')
  inTree('.', 'add', '.')
  inTree('.', 'commit', '-qm', 'Add x')
  writeFileSync(join(tree, 'lib/deep/main.o'), 'built')
  expect(await readTask()).toMatchObject({ isUncommitted: false, paths: ['new.cpp'], missing: null })
  expect(await isDirty({ cwd: tree })).toBe(false)
  await merge()
  expect(app.git('show', '--name-only', '--format=')).toBe('new.cpp\n')
  // Removal is stricter than a merge: it would delete the untracked file, so it names it.
  expect(await remove()).toBe('it holds new files in the submodule lib/deep (main.o)')
})

test.each(['lib', 'lib/deep'])('%s is no change to merge if it only has to be updated', async outdated => {
  // A colleague has taken a newer lib with a newer part, and the agent has merged that.
  for (const place of ['lib/deep', 'lib']) {
    appendFileSync(join(app.cwd, place, 'main.cpp'), '// faster\n')
    app.git('-C', place, 'commit', '-qam', 'Faster')
    app.git('-C', place, 'push', '-q', 'origin', 'HEAD:main')
  }
  app.commit('Take the faster lib')
  inTree('.', 'merge', '-q', 'main')
  // Without `--recursive`, this updates `lib` alone and leaves `lib/deep` at its old commit. In
  // the other case, `lib` itself stays behind.
  if (outdated === 'lib/deep') inTree('.', 'submodule', '--quiet', 'update')
  writeFileSync(join(tree, 'new.cpp'), 'int x;\n')
  // Adding everything would record the old commit of `lib` and so undo the colleague's update.
  inTree('.', 'add', 'new.cpp')
  inTree('.', 'commit', '-qm', 'Add x')
  expect(await readTask()).toMatchObject({ isUncommitted: false, paths: ['new.cpp'], missing: null })
  await merge()
  expect(app.git('show', '--name-only', '--format=')).toBe('new.cpp\n')
  const left = await previewWorktreeMerge({ projectCwd: app.cwd, worktreePath: tree, targetBranch: 'main' })
  expect(left).toMatchObject({ files: [], commits: [] })
  const work = { cwd: app.cwd, worktreePath: tree, headSha: left.headSha, targetBranch: 'main' }
  expect(await hasWorkLeft(work)).toBe(false)
  expect(await remove()).toBe(null)
})

test('a worktree is kept if somebody has set a submodule back, which no commit holds', async () => {
  const older = app.git('rev-parse', 'HEAD:lib').trim()
  app.git('-C', 'lib', 'commit', '-q', '--allow-empty', '-m', 'Faster')
  app.git('-C', 'lib', 'push', '-q', 'origin', 'HEAD:main')
  app.commit('Take the faster lib')
  const parent = join(app.folder, 'trees')
  // Created after the update, so the log of its HEAD has no move away from the older `lib`.
  // Checking that one out therefore counts as a change, not as being behind.
  tree = (await addWorktree({ cwd: app.cwd, parent, name: 'older', start: null })).path
  inTree('.', 'submodule', '--quiet', 'update', '--init', '--recursive')
  inTree('lib', 'checkout', '-q', older)
  expect(await remove()).toBe('it holds uncommitted changes')
})

test('changed files of a submodule are named, because only the submodule can commit them', async () => {
  appendFileSync(join(tree, 'lib/main.cpp'), '// dates\n')
  await expect(merge()).rejects.toThrow('Files in lib have changed')
  expect(await readTask()).toMatchObject({ isUncommitted: false, missing: { reason: 'needsTerminal' } })
})

test("commits that came with a submodule's clone are no work, but those of own tags are", async () => {
  // A release that is on no branch, and that the project's copy of the submodule doesn't have yet.
  const release = app.git('-C', '../lib', 'commit-tree', '-p', 'HEAD', '-m', 'Release', 'HEAD^{tree}').trim()
  // The clone below brings this commit along by its tag. If it were taken for work, the removal
  // would count 2 commits instead of 1.
  app.git('-C', '../lib', 'push', '-q', 'origin', `${release}:refs/tags/v1`)
  const parent = join(app.folder, 'trees')
  const { path } = await addWorktree({ cwd: app.cwd, parent, name: 'late', start: null })
  tree = path
  inTree('.', 'submodule', '--quiet', 'update', '--init')
  expect(inTree('lib', 'tag')).toBe('v1\n')
  commitIn('lib')
  inTree('lib', 'tag', 'dates')
  // Puts `lib` back at the recorded commit, so that only the tag `dates` still holds the new one.
  inTree('.', 'submodule', '--quiet', 'update')
  expect(await remove()).toBe('it holds 1 commit of the submodule lib that exists nowhere else')
  // Without the tag, no ref leads to the commit, so it no longer keeps the worktree.
  inTree('lib', 'tag', '-d', 'dates')
  expect(await remove()).toBe(null)
})

test.each<[string, () => unknown]>([
  ['its submodule is given up', () => inTree('.', 'submodule', '--quiet', 'deinit', '--force', 'lib')],
  ['its folder is deleted by hand', () => rmSync(tree, { recursive: true })],
])("a worktree keeps its submodule's commits after %s", async (_, giveUp) => {
  commitIn('lib')
  inTree('.', 'commit', '-qam', 'Take the new lib')
  // Plain git merges only the reference to the new `lib` commit. The commit itself stays in the
  // worktree's repository of the submodule.
  app.git('merge', '-q', 'velmora/fix')
  giveUp()
  // With the folder deleted, this stops before git's entry for the worktree is replaced, because
  // the submodule's repository lies inside that entry.
  await restoreWorktree({ cwd: app.cwd, folder: tree, wasRemoved: false })
  expect(await remove()).toBe('it holds 1 commit of the submodule lib that exists nowhere else')
})

test('a new worktree names the submodules that are still to be fetched', async () => {
  const parent = join(app.folder, 'trees')
  const { path } = await addWorktree({ cwd: app.cwd, parent, name: 'late', start: null })
  // `lib/deep` isn't named for the new worktree, whose `lib` is still empty.
  expect(await listWorktrees({ cwd: app.cwd })).toMatchObject([
    { path: tree, emptySubmodules: [] },
    { path, emptySubmodules: ['lib'] },
  ])
})
