import { chmodSync, existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { commitPlace } from '@shared/remote-places.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { isRunning } from '@system/processes.ts'
import { quoteWord } from '@system/shells.ts'
import { gitChanges } from './watch/git-changes.ts'
import { checkSplit } from './commit-split/check-split.ts'
import { captureChanges } from './commit-split/split-changes.ts'
import { createGitTasks } from './git-tasks.ts'
import { runAlone } from './alone.ts'
import { remoteStop, stopAtRemote } from './remote-stops.ts'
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
  // Unstaging a moved file unstages both its old and its new path.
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

// Only on Linux can a variable move the trash, and tests read it.
const ownsTrash = process.platform === 'linux'
test.runIf(ownsTrash)(
  '"Discard" names new files that the trash refuses, such as those of a container',
  async () => {
    repo.write('pgdata/PG_VERSION', '16\n')
    // A file can't hold the trash's folders.
    vi.stubEnv('XDG_DATA_HOME', join(cwd, 'pgdata/PG_VERSION'))
    onTestFinished(() => void vi.unstubAllEnvs())
    await expect(gitChanges.discardAll({ cwd })).rejects.toThrow("The trash didn't take pgdata/PG_VERSION.")
  },
)

test.runIf(ownsTrash)('the trash knows where a discarded new file was', async () => {
  vi.stubEnv('HOME', repo.folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  repo.write('Mein Spiel/spiel.js', 'a\n')
  await gitChanges.discardAll({ cwd })
  const trash = join(repo.folder, '.local/share/Trash')
  expect(readFileSync(join(trash, 'files/spiel.js'), 'utf8')).toBe('a\n')
  expect(readFileSync(join(trash, 'info/spiel.js.trashinfo'), 'utf8')).toContain('/Mein%20Spiel/spiel.js\n')
})

test("a repository in the home folder takes none of the person's other files", async () => {
  repo.write('.bashrc', 'a\n')
  repo.commit('first')
  repo.git('config', 'status.showUntrackedFiles', 'no')
  repo.write('.ssh/key', 'secret\n')
  const change = () => repo.write('.bashrc', 'b\n')
  change()
  expect((await readWorktree({ cwd }))!.unstaged.map(({ path }) => path)).toEqual(['.bashrc'])
  const split = { cwd, ...(await captureChanges({ cwd })) }
  expect(await checkSplit(split)).toEqual({ headMoved: false, worktreeChanged: false })
  await gitChanges.commitChanges({ cwd, message: 'All', noVerify: false, autoStageAll: true })
  expect(repo.git('ls-files')).toBe('.bashrc\n')
  repo.write('.bashrc', 'c\n')
  await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  change()
  await gitChanges.resetBranch({ cwd, sha: 'HEAD~1', mode: 'hard', stashFirst: true })
  change()
  await gitChanges.discardAll({ cwd })
  expect([read('.bashrc'), read('.ssh/key')]).toEqual(['a\n', 'secret\n'])
})

test('a project in a repository around the home folder commits, stashes and discards nothing of the rest', async () => {
  vi.stubEnv('HOME', cwd)
  const game = join(cwd, 'Mein Spiel')
  repo.write('.bashrc', 'a\n')
  repo.commit('first')
  const change = () => {
    repo.write('.bashrc', 'b\n')
    repo.write('.ssh/key', 'secret\n')
    repo.write('Mein Spiel/spiel.js', 'a\n')
  }
  change()
  const names = (await readWorktree({ cwd: game }))!.unstaged.map(({ path }) => path)
  expect(names).toEqual(['.bashrc', 'Mein Spiel/spiel.js'])
  await gitChanges.discardAll({ cwd: game })
  expect([existsSync(join(game, 'spiel.js')), read('.bashrc'), read('.ssh/key')]).toEqual([
    false,
    'b\n',
    'secret\n',
  ])
  change()
  await gitChanges.createStash({ cwd: game, message: null, includeUntracked: true })
  expect([read('.ssh/key'), read('Mein Spiel/spiel.js')]).toEqual(['secret\n', 'a\n'])
  await gitChanges.commitChanges({ cwd: game, message: 'All', noVerify: false, autoStageAll: true })
  expect(repo.git('ls-files')).toBe('.bashrc\nMein Spiel/spiel.js\n')
  await expect(gitChanges.initRepository({ cwd: repo.folder })).rejects.toThrow('all that you own')
  vi.unstubAllEnvs()
})

test('new files are staged in the folder that git knows, if the disk ignores case', async () => {
  repo.write('src/components/a', 'a\n')
  repo.write('.git/info/exclude', '.GIT\nsrc/components\n')
  repo.git('add', '--force', 'src')
  repo.commit('first')
  // A link and a copy stand for the disk, which would find both folders under either name.
  symlinkSync('.git', join(cwd, '.GIT'))
  for (const folder of ['components', 'Components']) repo.write(`src/${folder}/b`, 'b\n')
  await gitChanges.stageAll({ cwd })
  expect(repo.git('ls-files')).toBe('src/components/a\nsrc/components/b\n')
})

test('files with the name of a device stay out of commits on Windows, and are named', async () => {
  repo.write('nul', 'output\n')
  repo.write('file', 'a\n')
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'win32' })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  const request = { cwd, message: 'All', noVerify: false, autoStageAll: true }
  expect(await gitChanges.commitChanges(request)).toMatchObject({ devices: ['nul'] })
  Object.defineProperty(process, 'platform', { value: platform })
  expect(repo.git('ls-files')).toBe('file\n')
})

test('new files are hidden for all repositories only where the person keeps everything', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  const linked = join(repo.folder, 'linked')
  repo.git('worktree', 'add', '-q', linked)
  repo.trust(linked)
  for (const folder of [cwd, linked]) writeFileSync(join(folder, 'new'), 'work of an agent\n')
  const settings = join(repo.folder, 'settings')
  writeFileSync(settings, '[status]\n\tshowUntrackedFiles = no\n')
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings)
  const count = async (folder: string) => (await readWorktree({ cwd: folder }))!.unstaged.length
  expect([await count(cwd), await count(linked)]).toEqual([1, 1])
  vi.stubEnv('HOME', cwd)
  expect(await count(cwd)).toBe(0)
  vi.unstubAllEnvs()
  repo.git('config', 'status.showUntrackedFiles', 'no')
  expect([await count(cwd), await count(linked)]).toEqual([0, 1])
})

test('stages files that have changed places with folders and links', async () => {
  for (const path of ['linked/file', 'folder/file', 'file', 'moved']) repo.write(path, `${path}\n`)
  repo.commit('first')
  for (const path of ['linked', 'folder', 'file', 'moved']) rmSync(join(cwd, path), { recursive: true })
  symlinkSync('elsewhere', join(cwd, 'linked'))
  repo.write('folder', 'a file now\n')
  repo.write('file/inside', 'a folder now\n')
  repo.write('new', 'moved\n')
  repo.git('add', '--intent-to-add', 'new')
  expect((await gitChanges.stageAll({ cwd })).unstaged).toEqual([])
  expect(repo.git('ls-files').split('\n')).toEqual(['file/inside', 'folder', 'linked', 'new', ''])
})

test("stages all of what was asked, also if an agent's git command comes between", async () => {
  for (const path of ['edited', 'gone']) repo.write(path, 'old')
  repo.commit('first')
  repo.write('edited', 'new')
  rmSync(join(cwd, 'gone'))
  // Locks the index for a moment after each change of it.
  const hook = '.git/hooks/post-index-change'
  repo.write(hook, '#!/bin/sh\ntouch .git/index.lock; (sleep 0.3; rm .git/index.lock) >&- 2>&- &\n')
  chmodSync(join(cwd, hook), 0o755)
  await gitChanges.stageAll({ cwd })
  expect(status()).toEqual(['M  edited', 'D  gone'])
})

test('a change that is stopped while it waits for its turn never begins, and the next one still waits', async () => {
  const done: string[] = []
  let begin = () => {}
  let end = () => {}
  const begun = new Promise<void>(resolve => (begin = resolve))
  const ended = new Promise<void>(resolve => (end = resolve))
  const first = runAlone(cwd, async () => {
    begin()
    await ended
    done.push('first')
  })
  await begun
  const stop = new AbortController()
  const second = remoteStop.run(stop.signal, () => runAlone(cwd, async () => done.push('second')))
  stop.abort()
  await expect(second).rejects.toThrow('It was stopped.')
  const third = runAlone(cwd, async () => done.push('third'))
  await readWorktree({ cwd })
  end()
  await Promise.all([first, third])
  expect(done).toEqual(['first', 'third'])
})

test('discarding everything keeps ignored and staged files and nested repositories', async () => {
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
  // The nested repository has no commit, and `git add --all` would fail because of it, for all files.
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
])('%s can be stopped with all processes of its hook, and nothing is lost', async (_, run, left) => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'b\n')
  repo.write('new', 'b\n')
  const pid = join(repo.folder, 'pid')
  repo.write(
    '.git/hooks/pre-commit',
    `#!/bin/sh\nsh -c 'echo $$ > "$1"; sleep 60' sh ${quoteWord(pid)} | cat\n`,
  )
  repo.git('config', 'core.hooksPath', '.git/hooks')
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o755)
  const commit = run().then(() => 'done', String)
  await expect.poll(() => existsSync(pid) && readFileSync(pid, 'utf8')).toMatch(/\d\n/)
  await stopAtRemote({ place: commitPlace(cwd) })
  expect(await commit).toContain('It was stopped.')
  expect(status()).toEqual(left)
  // The killed process still exists for a moment, until its new parent has read its exit code.
  await expect.poll(() => isRunning(Number(readFileSync(pid, 'utf8')))).toBe(false)
})

test('discarding a folder or link that replaced another never reaches beyond the link', async () => {
  repo.write('../shared/file', 'theirs\n')
  for (const path of ['folder/file', 'util', 'z']) repo.write(path, 'a\n')
  symlinkSync('../shared', join(cwd, 'link'))
  repo.commit('first')
  for (const path of ['folder', 'link', 'util']) rmSync(join(cwd, path), { recursive: true })
  symlinkSync('../shared', join(cwd, 'folder'))
  for (const path of ['link/file', 'util/index', 'z']) repo.write(path, 'b\n')
  await gitChanges.discardAll({ cwd })
  expect(repo.git('status', '--porcelain')).toBe('')
  expect(readFileSync(join(repo.folder, 'shared/file'), 'utf8')).toBe('theirs\n')
})

test("changes that the person hasn't seen are neither staged, committed nor discarded, but a file written again with the same text is", async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'shown\n')
  repo.write('new', 'shown\n')
  const { unstaged } = (await readWorktree({ cwd }))!
  const shown = Object.fromEntries(unstaged.map(({ path, fileKey }) => [path, fileKey]))
  repo.write('file', 'later\n')
  const commit = { cwd, message: 'Seen', noVerify: false, autoStageAll: true, shown }
  for (const change of [
    () => gitChanges.stagePath({ cwd, path: 'file', shown }),
    () => gitChanges.discardPath({ cwd, path: 'file', shown }),
    () => gitChanges.stageAll({ cwd, shown }),
  ])
    await expect(change()).rejects.toThrow('file has changed since it was shown')
  // The changed file doesn't hold up the other one.
  expect(status()).toEqual([' M file', 'A  new'])
  repo.git('reset', '--quiet')
  expect(await gitChanges.commitChanges(commit)).toMatchObject({ changed: ['file'] })
  expect(status()).toEqual([' M file'])
  repo.write('new', 'again\n')
  await expect(gitChanges.discardAll({ cwd, shown: { file: shown.file! } })).rejects.toThrow(
    'All other files',
  )
  expect(status()).toEqual([' M file'])
  await expect(gitChanges.commitChanges(commit)).rejects.toThrow('file has changed since it was shown')
  repo.git('add', 'file')
  const staged = gitChanges.commitChanges({ ...commit, autoStageAll: false })
  await expect(staged).rejects.toThrow('file has changed since it was shown')
  repo.git('reset', '--quiet')
  repo.write('file', 'shown\n')
  await gitChanges.commitChanges(commit)
  expect(status()).toEqual([''])
})

test.each([
  ['stages all of a partly staged file', () => repo.git('add', 'file')],
  [
    'stages a part of a later edit',
    () => {
      repo.write('file', 'shown\nsecret\n')
      repo.git('add', 'file')
      repo.write('file', 'shown\nsecret\nmore\n')
    },
  ],
])('a commit holds only the staged lines that the person saw, though an agent %s', async (_, stageMore) => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'shown\n')
  repo.git('add', 'file')
  repo.write('file', 'shown\nleft out\n')
  const { staged: seen } = (await readWorktree({ cwd }))!
  const staged = Object.fromEntries(seen.map(({ path, contentKey }) => [path, contentKey]))
  const commit = () =>
    gitChanges.commitChanges({ cwd, message: 'Seen', noVerify: false, autoStageAll: false, staged })
  stageMore()
  await expect(commit()).rejects.toThrow('staged meanwhile')
  await expect(gitChanges.amendCommit({ cwd, noVerify: false, staged })).rejects.toThrow('staged meanwhile')
  repo.write('file', 'shown\n')
  repo.git('add', 'file')
  repo.write('file', 'edited since\n')
  await commit()
  expect(repo.git('show', 'HEAD:file')).toBe('shown\n')
})

test('files written after the person looked are neither discarded nor committed', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  for (const name of ['file', 'seen', 'sub/seen', 'sub/later', 'later']) repo.write(name, 'b\n')
  await gitChanges.discardPath({ cwd, path: 'sub', only: ['sub/seen'] })
  await gitChanges.discardAll({ cwd, only: ['file'] })
  const commit = { message: 'Seen', noVerify: false, autoStageAll: true }
  await gitChanges.commitChanges({ cwd, ...commit, only: ['seen'] })
  expect(status()).toEqual(['?? later', '?? sub/'])
  // A commit is refused when another program staged only some of the shown files, or files that weren't shown.
  repo.git('add', 'later')
  const all = gitChanges.commitChanges({ cwd, ...commit, only: ['later', 'sub/later'] })
  await expect(all).rejects.toThrow('staged meanwhile')
  const staged = gitChanges.commitChanges({ cwd, ...commit, autoStageAll: false, only: ['sub/later'] })
  await expect(staged).rejects.toThrow('staged meanwhile')
  const amended = gitChanges.amendCommit({ cwd, noVerify: false, only: [] })
  await expect(amended).rejects.toThrow('staged meanwhile')
  repo.git('reset', '--quiet')
  repo.write('file', 'c\n')
  await expect(gitChanges.commitChanges({ cwd, ...commit, autoStageAll: false })).rejects.toThrow(
    'Nothing is staged',
  )
  expect(repo.git('log', '-1', '--format=%s').trim()).toBe('Seen')
})

// Other systems refuse such names.
test.runIf(process.platform === 'linux')(
  'a file whose name is in an older encoding is never left out without a word',
  async () => {
    repo.write('a', '1')
    repo.write('unpacked/Gr\uFFFD\uFFFDe', '1')
    writeFileSync(Buffer.concat([Buffer.from(`${cwd}/`), Buffer.from('Größe', 'latin1')]), 'text')
    const commit = gitChanges.commitChanges({ cwd, message: 'all', noVerify: false, autoStageAll: true })
    await expect(commit).rejects.toThrow("aren't in UTF-8: Gr\uFFFD\uFFFDe.")
    for (const change of [gitChanges.stageAll, gitChanges.discardAll])
      await expect(change({ cwd })).rejects.toThrow('Nothing was done')
    await gitChanges.stagePath({ cwd, path: 'a' })
    // Some programs write this letter themselves when they unpack such a name.
    await gitChanges.stagePath({ cwd, path: 'unpacked' })
    await gitChanges.unstageAll({ cwd })
    await gitChanges.stagePath({ cwd, path: 'a' })
    expect(status()).toEqual(['A  a', String.raw`?? "Gr\366\337e"`, '?? unpacked/'])
    // Staged in a terminal, it is in the way of no other change.
    repo.git('add', '--all')
    repo.write('new', '1')
    await gitChanges.discardAll({ cwd })
    expect(existsSync(join(cwd, 'new'))).toBe(false)
    repo.commit('all')
    repo.git('mv', 'unpacked', 'renamed')
    await gitChanges.unstageAll({ cwd })
    expect(status().at(-1)).toBe('?? renamed/')
  },
)

test('commits what is staged, or everything when nothing is; a refusing hook leaves all as it was', async () => {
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

test('undoing or renaming a commit is refused when there is a newer one', async () => {
  const sha = repo.commit('mine')
  repo.commit('by an agent')
  await expect(gitChanges.undoCommit({ cwd, sha })).rejects.toThrow('newer commit')
  const renamed = { cwd, sha, message: 'renamed', noVerify: true }
  await expect(gitChanges.amendCommitMessage(renamed)).rejects.toThrow('newer commit')
  expect(repo.git('log', '-1', '--format=%s')).toBe('by an agent\n')
})
