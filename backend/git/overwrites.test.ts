/*
 * Runs changes to a git repository while a file that git doesn't track, or that is only staged,
 * lies where the change would write, and expects a refusal that leaves the file as it was. In the
 * usual course, a branch `other` commits "theirs", the folder of `main` gets "mine" at the same
 * path, and the call has to reject with that path in its message. Many tests then remove the file
 * and repeat the call, which shows that nothing else stood in its way. `repo` and `cwd` are
 * replaced before each test. Later tests cover operations that stop midway, submodules, and a git
 * without `merge-tree`.
 */
import { chmodSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { foreseeChange } from './foresee.ts'
import { createGitTasks } from './git-tasks.ts'
import { TestRepository } from './test-repository.ts'
import { gitChanges } from './watch/git-changes.ts'
import { mergeWorktree } from './worktrees/worktree-merge.ts'

const tasks = createGitTasks(() => {})
let repo: TestRepository
/**
 * The functions below read this only when they are called. The table of ways is built while the
 * file loads, when no repository exists yet.
 */
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
  repo.write('.gitignore', '.env\n')
  repo.commit('first')
  // The remote "." is the repository itself, so that a pull on main takes the local branch `other`
  // without a network.
  repo.git('config', 'branch.main.remote', '.')
  repo.git('config', 'branch.main.merge', 'refs/heads/other')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await repo.remove()
})

/** Commits files, also ignored ones. */
function add(files: Record<string, string>, message = 'add'): string {
  for (const [path, text] of Object.entries(files)) repo.write(path, text)
  // `.env` is listed in .gitignore, and git refuses to add an ignored path without `--force`.
  repo.git('add', '--force', ...Object.keys(files))
  return repo.commit(message)
}
const read = (path: string) => readFileSync(join(cwd, path), 'utf8')
/**
 * What a refused call must leave alone: the commit, the branch, uncommitted files and the stashes.
 * `git status` doesn't list ignored files here, so tests read `.env` separately.
 */
const readState = () => [
  repo.git('rev-parse', 'HEAD'),
  repo.git('branch', '--show-current'),
  repo.git('status', '--porcelain', '--untracked-files=all'),
  repo.git('stash', 'list'),
]

const reset = (stashFirst: boolean) => () =>
  gitChanges.resetBranch({ cwd, sha: 'other', mode: 'hard', stashFirst })
const checkOut = () => gitChanges.checkoutReference({ cwd, name: 'other', kind: 'local', limit: 1 })
const rebase = () => gitChanges.rebaseBranch({ cwd, onto: 'other' })
const merge = (noFf: boolean) => () => gitChanges.mergeBranch({ cwd, name: 'other', noFf })
const cherryPick = () => gitChanges.cherryPickCommit({ cwd, sha: 'other' })
const pull = () => tasks.pullRepository({ cwd, limit: 1 })
const pullWithRebase = () => tasks.pullRepositoryRebase({ cwd, limit: 1 })
/**
 * `isApart` gives main a commit of its own before the run. Without one, main is an ancestor of
 * `other`, and the same `merge(false)` or `pull` fast-forwards; with one, it has to join two
 * histories. That is why both calls stand here twice.
 */
const ways: [way: string, isApart: boolean, run: () => Promise<unknown>][] = [
  ['switch', false, checkOut],
  ['checkout of a commit', true, () => gitChanges.checkoutCommit({ cwd, sha: 'other' })],
  ['fast-forward', false, merge(false)],
  ['merge without fast-forward', false, merge(true)],
  ['merge', true, merge(false)],
  ['fast-forward pull', false, pull],
  ['pull', true, pull],
  ['pull with rebase', true, pullWithRebase],
  ['rebase', true, rebase],
  ['cherry-pick', true, cherryPick],
  ['hard reset', true, reset(false)],
  ['hard reset after a stash', true, reset(true)],
]
test.each(ways)('a %s never overwrites an ignored file', async (_, isApart, run) => {
  repo.git('switch', '-qc', 'other')
  add({ '.env': 'theirs\n' })
  repo.git('switch', '-q', 'main')
  if (isApart) add({ own: 'ours\n' })
  repo.write('.env', 'mine\n')
  const before = readState()
  // Neither committing nor stashing helps an ignored file, so there is no reason for which the page would offer that.
  await expect(run()).rejects.toMatchObject({
    message: ".env isn't in git and would be overwritten. Move it away first.",
    reason: undefined,
  })
  // The state includes the stash list, so a reset that stashed first and was refused only
  // afterwards would fail here.
  expect([read('.env'), readState()]).toEqual(['mine\n', before])
  // The forecast stays null for these four kinds of change even though the file is still in the
  // way.
  for (const by of ['switch', 'merge', 'rebase', 'cherryPick'] as const)
    expect(await foreseeChange({ cwd, by, name: 'other' })).toBeNull()
  rmSync(join(cwd, '.env'))
  await run()
  expect(read('.env')).toBe('theirs\n')
})

// The last way is left out: its stash sets the staged file aside before the reset, so nothing
// would be lost and no refusal is due.
test.each(ways.slice(0, -1))(
  'a %s never deletes a staged file whose folder becomes a file',
  async (_, isApart, run) => {
    repo.git('switch', '-qc', 'other')
    add({ util: 'theirs\n' })
    repo.git('switch', '-q', 'main')
    if (isApart) add({ own: 'ours\n' })
    // `util` is a file on `other` and a folder here. Git can write the file only if the folder
    // goes, and `util/new` with it, which no commit holds yet.
    repo.write('util/new', 'mine\n')
    repo.git('add', 'util')
    const before = readState()
    await expect(run()).rejects.toThrow('util/new')
    expect([read('util/new'), readState()]).toEqual(['mine\n', before])
  },
)

test('neither a stash nor the work of a worktree overwrites an ignored file', async () => {
  const worktreePath = join(repo.folder, 'there')
  repo.git('worktree', 'add', '-qb', 'theirs', worktreePath)
  writeFileSync(join(worktreePath, '.env'), 'theirs\n')
  repo.git('-C', worktreePath, 'add', '--force', '.env')
  repo.write('.env', 'stashed\n')
  repo.git('add', '--force', '.env')
  // Stashing takes the staged `.env` out of the folder, which makes room for another one at the
  // same path. Popping the stash would have to write over that.
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: false })
  repo.write('.env', 'mine\n')
  const before = readState()
  const work = { projectCwd: cwd, worktreePath, targetBranch: 'main', message: 'Work' }
  for (const run of [
    () => gitChanges.popStash({ cwd, stashId: stash!.id }),
    () => mergeWorktree({ ...work, autoStageAll: true }),
  ])
    await expect(run()).rejects.toThrow(".env isn't in git")
  expect([read('.env'), readState()]).toEqual(['mine\n', before])
  // The worktree's file is still staged and uncommitted, so the refused merge hasn't committed the
  // work halfway.
  expect(repo.git('-C', worktreePath, 'status', '--short')).toBe('A  .env\n')
})

test('a branch without commits is left only if no ignored file is in the way', async () => {
  repo.git('switch', '-qc', 'other')
  add({ '.env': 'theirs\n' })
  repo.git('switch', '-q', '--orphan', 'empty')
  repo.write('.env', 'mine\n')
  // HEAD has no commit on the orphan branch, so `rev-parse HEAD` in `readState` would fail. Only
  // the file is compared.
  await expect(checkOut()).rejects.toThrow('.env')
  expect(read('.env')).toBe('mine\n')
})

test('a rebase never overwrites a file that it writes only in between', async () => {
  repo.git('switch', '-qc', 'other')
  add({ theirs: 'theirs\n' })
  repo.git('switch', '-q', 'main')
  add({ '.env': 'keys\n' }, 'oops')
  // `--cached` leaves the file in the folder. Now neither the tip of main nor `other` contains
  // `.env`, and only replaying "oops" would write it: comparing the two ends of the rebase isn't
  // enough.
  repo.git('rm', '-q', '--cached', '.env')
  repo.git('commit', '-qm', 'keep the keys out')
  const before = readState()
  for (const run of [pullWithRebase, rebase]) await expect(run()).rejects.toThrow(".env isn't in git")
  expect([read('.env'), readState()]).toEqual(['keys\n', before])
  // A rebase that has nothing to do writes nothing.
  repo.git('branch', '-f', 'other', 'main~2')
  // `main~2` is the first commit, so main already lies on top of `other`.
  await rebase()
  expect(read('.env')).toBe('keys\n')
})

test('files that are written while a rebase waits for the person are kept', async () => {
  repo.git('switch', '-qc', 'other')
  add({ file: 'theirs\n' })
  repo.git('switch', '-q', 'main')
  add({ file: 'ours\n' })
  add({ '.env': 'ours\n' })
  // Stops at the first commit of main, as both branches add `file` with different text. The second
  // commit, which adds `.env`, is still to come, so the file is absent from the folder now.
  await rebase()
  repo.write('.env', 'mine\n')
  repo.write('file', 'settled\n')
  repo.git('add', 'file')
  // Continuing and skipping would both go on to the commit with `.env`, and aborting returns to
  // main, which has it. Each refusal must leave the rebase in place for the next call.
  for (const run of [gitChanges.continueOperation, gitChanges.skipOperation, gitChanges.abortOperation])
    await expect(run({ cwd })).rejects.toThrow(".env isn't in git")
  expect([read('.env'), read('file')]).toEqual(['mine\n', 'settled\n'])
  rmSync(join(cwd, '.env'))
  await gitChanges.continueOperation({ cwd })
  expect([read('.env'), read('file')]).toEqual(['ours\n', 'settled\n'])
})

test('neither several picked commits nor the end of a bisect overwrite files written meanwhile', async () => {
  repo.git('switch', '-qc', 'other')
  add({ file: 'theirs\n' })
  repo.git('switch', '-q', 'main')
  add({ file: 'ours\n' })
  add({ '.env': 'ours\n' })
  // Removes the file again after the refusal, so that the same operation can then be run for real.
  const refuse = async (run: typeof gitChanges.abortOperation) => {
    repo.write('.env', 'mine\n')
    await expect(run({ cwd })).rejects.toThrow(".env isn't in git")
    expect(read('.env')).toBe('mine\n')
    rmSync(join(cwd, '.env'))
  }
  // Main is bad and `main~2` good, so git checks out `main~1`, the only commit between them. It
  // lacks `.env`, which the return to main would write.
  repo.git('bisect', 'start', 'main', 'main~2')
  await refuse(gitChanges.abortOperation)
  await gitChanges.abortOperation({ cwd })
  await checkOut()
  // The first pick conflicts in `file`; the second, which adds `.env`, waits until the operation
  // is continued.
  expect(() => repo.git('cherry-pick', 'main~1', 'main')).toThrow('conflicts')
  repo.write('file', 'settled\n')
  repo.git('add', 'file')
  await refuse(gitChanges.continueOperation)
  await gitChanges.continueOperation({ cwd })
  expect([read('.env'), read('file')]).toEqual(['ours\n', 'settled\n'])
})

test('files that lose nothing are no obstacle', async () => {
  repo.git('switch', '-qc', 'other')
  add({ new: 'same\n', 'deep/new': 'same\n' })
  repo.git('switch', '-q', 'main')
  // Taken over from the other branch, and edited since.
  repo.git('checkout', 'other', '--', 'new')
  // The index already holds the version of `other`, so switching has nothing to write here and the
  // edit survives.
  repo.write('new', 'mine\n')
  repo.write('deep/own', 'mine\n')
  await checkOut()
  expect([read('new'), read('deep/own')]).toEqual(['mine\n', 'mine\n'])

  // Git leaves the folder of a submodule behind, and finds it again.
  repo.git('switch', '-q', '--force', 'main')
  repo.git('clone', '-q', '.', 'part')
  repo.git('switch', '-q', 'other')
  repo.git('add', 'part')
  repo.git('commit', '-qm', 'part')
  repo.git('switch', '-q', 'main')
  await checkOut()
  expect(repo.git('status', '--porcelain', 'part')).toBe('')
})

test('a submodule stays at its commit if the other one would overwrite an ignored file there', async () => {
  const settings = join(repo.folder, 'settings')
  // Git by default refuses to clone submodules from local paths, hence `allow`. With `recurse`, a
  // switch also updates the submodule's files.
  writeFileSync(settings, '[protocol "file"]\n\tallow = always\n[submodule]\n\trecurse = true\n')
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings)
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => told.mockRestore())
  const lib = new TestRepository()
  onTestFinished(() => lib.remove())
  lib.write('.gitignore', '.env\n')
  lib.commit('first')
  repo.git('submodule', '--quiet', 'add', lib.cwd, 'lib')
  repo.git('commit', '-qm', 'lib')
  lib.write('.env', 'theirs\n')
  lib.git('add', '--force', '.env')
  const newer = lib.commit('newer')
  repo.git('-c', 'submodule.recurse=false', 'switch', '-qc', 'other')
  // Records the newer commit for `lib` in the index alone; 160000 is git's mode for a submodule.
  // The folder stays at the first commit, and `recurse` is turned off around this for the same
  // reason.
  repo.git('update-index', '--cacheinfo', `160000,${newer},lib`)
  repo.git('commit', '-qm', 'newer')
  repo.git('-c', 'submodule.recurse=false', 'switch', '-q', 'main')
  repo.write('lib/.env', 'mine\n')
  await checkOut()
  // The project itself has switched. ` M lib` says that the submodule is at another commit than
  // the one recorded.
  expect([read('lib/.env'), repo.git('status', '--porcelain')]).toEqual(['mine\n', ' M lib\n'])
  rmSync(join(cwd, 'lib/.env'))
  repo.git('-c', 'submodule.recurse=false', 'switch', '-q', 'main')
  // The submodule was cloned before `newer` was made, so this checkout succeeds only if that
  // commit is fetched as well.
  await checkOut()
  expect([read('lib/.env'), repo.git('status', '--porcelain')]).toEqual(['theirs\n', ''])
})

test.runIf(process.platform !== 'win32')(
  'an older git is kept from overwriting ignored files, too',
  async () => {
    const path = process.env.PATH!
    // Stands in for git and fails with 129, git's code for wrong usage, as soon as `merge-tree` is
    // among the arguments. It restores the former PATH before `exec`, or it would call itself
    // forever. Inside `.git`, it doesn't show up as an untracked file.
    repo.write(
      '.git/bin/git',
      `#!/bin/sh\ncase "$*" in *merge-tree*) exit 129; esac\nPATH='${path}' exec git "$@"\n`,
    )
    chmodSync(join(cwd, '.git/bin/git'), 0o755)
    vi.stubEnv('PATH', `${join(cwd, '.git/bin')}${delimiter}${path}`)
    repo.git('switch', '-qc', 'other')
    add({ '.env': 'theirs\n' })
    repo.git('switch', '-q', 'main')
    add({ own: 'ours\n' })
    repo.write('.env', 'mine\n')
    for (const run of [merge(false), pull, cherryPick]) await expect(run()).rejects.toThrow('.env')
    expect(read('.env')).toBe('mine\n')
  },
)
