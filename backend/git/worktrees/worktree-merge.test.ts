import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { readTaskWork } from '../finished-work.ts'
import { TestRepository } from '../test-repository.ts'
import { removeWorktree } from './remove-worktree.ts'
import { renewWorktree } from './renew-worktree.ts'
import { mergeWorktree, previewWorktreeMerge, wouldMergeWorktree } from './worktree-merge.ts'
import { findUnsavedWork } from './unsaved-work.ts'
import { readWorktree } from './worktree-changes.ts'
import { addWorktree } from './worktrees.ts'

let repo: TestRepository
let cwd: string
let tree: string
beforeEach(async () => {
  repo = new TestRepository()
  cwd = repo.cwd
  repo.write('file', 'a\n')
  repo.commit('first')
  tree = (await addWorktree({ cwd, parent: join(repo.folder, 'trees'), name: 'fix', start: null })).path
})
afterEach(() => repo.remove())

const inTree = (...args: string[]) => repo.git('-C', tree, ...args)
const merge = (message: string, targetBranch = 'main') =>
  mergeWorktree({
    projectCwd: cwd,
    worktreePath: tree,
    targetBranch,
    message,
    autoStageAll: true,
    isWritten: true,
  })
const readTask = () =>
  readTaskWork({ projectCwd: cwd, worktreePath: tree, beganOn: 'main', mode: 'merge', paths: [] })
const preview = () => previewWorktreeMerge({ projectCwd: cwd, worktreePath: tree, targetBranch: 'main' })

test('previews and merges commits and uncommitted changes, which need a message', async () => {
  writeFileSync(join(tree, 'new'), 'x\n')
  inTree('add', '.')
  inTree('commit', '-qm', 'add new')
  writeFileSync(join(tree, 'loose'), 'y\n')
  const { files, commits } = await preview()
  expect([files.map(({ path }) => path), commits.map(({ subject }) => subject)]).toEqual([
    ['loose', 'new'],
    ['add new'],
  ])
  expect(inTree('status', '--porcelain')).toBe('?? loose\n')

  await expect(merge('')).rejects.toThrow('Write a message')
  await merge('add loose')
  expect([existsSync(join(cwd, 'loose')), repo.git('log', '-1', '--format=%s')]).toEqual([
    true,
    'add loose\n',
  ])
  expect(await preview()).toMatchObject({ files: [], commits: [] })
})

test('a merge starts git some fifty times at most, as each start takes up to a tenth of a second on Windows', async () => {
  const trace = join(repo.folder, 'trace')
  vi.stubEnv('GIT_TRACE2_EVENT', trace)
  writeFileSync(join(tree, 'new'), 'x\n')
  await merge('add new')
  vi.unstubAllEnvs()
  const starts = readFileSync(trace, 'utf8').match(/"event":"start"/g)
  expect(starts?.length).toBeLessThan(60)
})

test('a preview leaves nothing in the repository, whatever the files hold', async () => {
  writeFileSync(join(tree, 'file'), 'a\nb\n')
  writeFileSync(join(tree, 'model.bin'), randomBytes(100_000))
  const count = () => repo.git('count-objects')
  const before = count()
  const { files } = await preview()
  const { conflict, paths } = await readTask()
  expect(files).toMatchObject([
    { path: 'file', kind: 'modified', additions: 1 },
    { path: 'model.bin', kind: 'added', binary: true },
  ])
  expect([conflict, paths]).toEqual([null, ['file', 'model.bin']])
  const merge = { projectCwd: cwd, worktreePath: tree, targetBranch: 'main', message: 'add model' }
  expect([await wouldMergeWorktree(merge), count()]).toEqual([true, before])
})

test('a merge also brings files that lie outside of a sparse checkout', async () => {
  inTree('sparse-checkout', 'set', '--cone', 'docs')
  mkdirSync(join(tree, 'src'))
  writeFileSync(join(tree, 'src/new'), 'x\n')
  expect(await readTask()).toMatchObject({ paths: ['src/new'] })
  await merge('add new')
  expect(repo.git('show', '--name-only', '--format=')).toBe('src/new\n')
})

test('a merge leaves out repositories that an agent has cloned into the worktree', async () => {
  inTree('clone', '-q', cwd, 'notes/example')
  writeFileSync(join(tree, 'new'), 'x\n')
  inTree('add', 'new')
  inTree('commit', '-qm', 'add new')
  expect([await readTask(), await preview()]).toMatchObject([
    { paths: ['new'] },
    { files: [{ path: 'new' }] },
  ])
  await merge('add new')
  expect(repo.git('show', '--name-only', '--format=')).toBe('new\n')
  const { kept } = await removeWorktree({ cwd, path: tree, onlyIfSaved: true, targetBranch: 'main' })
  expect(kept).toBe('it holds notes/example, a repository of its own')
})

test('files that a new worktree had before anybody worked there are no work', async () => {
  // Git LFS installs its hooks in each new worktree. Where the project keeps hooks of its own, these aren't ignored.
  repo.write('.husky/pre-commit', '')
  repo.commit('hooks')
  repo.git('config', 'core.hooksPath', '.husky')
  const hook = join(cwd, '.husky/post-checkout')
  writeFileSync(hook, '#!/bin/sh\nmkdir -p .husky/_ && echo lfs | tee .husky/pre-push .husky/_/h >file\n')
  chmodSync(hook, 0o755)
  repo.commit('post-checkout')
  const late = await addWorktree({ cwd, parent: join(repo.folder, 'trees'), name: 'late', start: null })
  tree = late.path
  const unsaved = () => findUnsavedWork({ cwd, path: tree, targetBranch: 'main' })
  expect(inTree('status', '--short').split('\n')).toHaveLength(4)
  expect([await readWorktree({ cwd: tree }), await unsaved()]).toMatchObject([
    { staged: [], unstaged: [] },
    { uncommitted: false },
  ])
  writeFileSync(join(tree, 'new'), 'x\n')
  expect((await preview()).files).toMatchObject([{ path: 'new' }])
  await merge('add new')
  expect(repo.git('show', '--name-only', '--format=')).toBe('new\n')
  writeFileSync(join(tree, '.husky/pre-push'), 'changed by hand')
  expect(await unsaved()).toMatchObject({ uncommitted: true })
})

test.each([
  ['Merge task#2: Notes', 'task#2: Notes', 'Merge task#2: Notes'],
  ['Add notes\n\nThey were missing.', 'Add notes', "Merge branch 'fix' into main"],
])('a commit and its merge have different subjects: %s', async (message, committed, merged) => {
  repo.write('notes', 'n\n')
  repo.commit('notes')
  writeFileSync(join(tree, 'new'), 'x\n')
  await merge(message)
  const subjects = repo.git('log', '-3', '--topo-order', '--format=%s').split('\n')
  expect(subjects.slice(0, 2)).toEqual([merged, committed])
})

test("a hook checks the person's message, and not that of the merge, which nobody has written", async () => {
  repo.write('notes', 'n\n')
  repo.commit('notes')
  const hook = join(cwd, '.git/hooks/commit-msg')
  writeFileSync(hook, '#!/bin/sh\ngrep -q "^feat: " "$1"\n')
  chmodSync(hook, 0o755)
  writeFileSync(join(tree, 'new'), 'x\n')
  await expect(merge('Add new')).rejects.toMatchObject({ reason: 'commitRefused' })
  await merge('feat: add new')
  const subjects = repo.git('log', '-3', '--topo-order', '--format=%s').split('\n')
  expect(subjects.slice(0, 2)).toEqual(["Merge branch 'fix' into main", 'feat: add new'])
})

test.each([
  ['a checkout', 'git switch -q -c elsewhere', 'main is not checked out any more', 'first'],
  ['a merge', 'git merge -q --no-ff --no-commit other', 'A merge is under way here', 'of others'],
])('%s in the project folder during the hooks of a worktree is kept', async (_, command, refusal, left) => {
  repo.git('switch', '-q', '-c', 'other')
  repo.write('theirs', 'x\n')
  repo.commit('of others')
  repo.git('switch', '-q', 'main')
  const hook = join(cwd, '.git/hooks/pre-commit')
  writeFileSync(
    hook,
    `#!/bin/sh\nunset $(git rev-parse --local-env-vars)\ncd ${quoteWord(cwd)} && ${command}\n`,
  )
  chmodSync(hook, 0o755)
  writeFileSync(join(tree, 'new'), 'x\n')
  await expect(merge('add new')).rejects.toThrow(refusal)
  const begun = existsSync(join(cwd, '.git/MERGE_HEAD')) ? 'MERGE_HEAD' : 'HEAD'
  expect(repo.git('log', '-1', '--format=%s', begun).trim()).toBe(left)
})

test('a conflict leaves both sides as they were', async () => {
  writeFileSync(join(tree, 'file'), 'theirs\n')
  repo.write('file', 'ours\n')
  const head = repo.commit('ours')
  const before = inTree('rev-parse', 'HEAD')
  await expect(merge('change file')).rejects.toMatchObject({ reason: 'wouldConflict' })
  expect([repo.git('rev-parse', 'main').trim(), inTree('rev-parse', 'HEAD')]).toEqual([head, before])
  expect([repo.git('status', '--porcelain'), inTree('status', '--porcelain')]).toEqual(['', ' M file\n'])

  // The conflict was resolved in the worktree, whose commit has this message already. So the merge gets no further commit with
  // it.
  inTree('commit', '-qam', 'change file')
  inTree('merge', '-q', '-m', 'merge main', '-X', 'ours', 'main')
  await merge('change file')
  const subjects = repo.git('log', '--format=%s', 'main').trim().split('\n')
  expect(subjects.toSorted()).toEqual(['change file', 'first', 'merge main', 'ours'])
})

test.each([
  ['an edited file', 'file'],
  ['a new file', 'new'],
])('%s in the way is named before anything is committed', async (_, path) => {
  for (const name of ['file', 'new']) writeFileSync(join(tree, name), 'theirs\n')
  repo.write('other', 'o\n')
  const head = repo.commit('go on')
  repo.write(path, 'half done\n')
  const before = [inTree('log', '--oneline'), repo.git('status', '--porcelain')]
  await expect(merge('change files')).rejects.toMatchObject({
    message: expect.stringContaining(`in the way: ${path}. Commit`),
    reason: 'unfinishedAtTarget',
  })
  expect([inTree('log', '--oneline'), repo.git('status', '--porcelain')]).toEqual(before)
  expect(repo.git('rev-parse', 'main').trim()).toBe(head)
})

test.each([
  ['a rebase', 'git rebase --exec false HEAD~1', 'main is being rebased in '],
  [
    'a rebase of the branch above it',
    'git switch -qc above && git commit -q --allow-empty -m x && git rebase --update-refs --exec false HEAD~2',
    'main is being rebased in ',
  ],
  ['a bisect', 'git bisect start HEAD HEAD~1 && git checkout -q HEAD~1', 'main is being bisected in '],
])('a branch is not moved under %s of it', async (_, command, refusal) => {
  writeFileSync(join(tree, 'new'), 'x\n')
  repo.commit('second')
  const read = () => [repo.git('rev-parse', 'main'), inTree('status', '--short'), inTree('log', '--oneline')]
  const before = read()
  execFileSync('sh', ['-c', `${command} || true`], { cwd, stdio: 'ignore' })
  await expect(merge('add new')).rejects.toMatchObject({
    message: expect.stringContaining(refusal + cwd),
    reason: 'unfinishedAtTarget',
  })
  expect(read()).toEqual(before)
})

test.each([
  ['a squash', () => repo.git('merge', '-q', '--squash', 'velmora/fix') + repo.commit('squashed')],
  ['a rebase', () => repo.git('cherry-pick', 'velmora/fix~..velmora/fix')],
  ['a merge', () => repo.git('merge', '-q', '--no-ff', 'velmora/fix')],
])('what follows %s of earlier work does not conflict with that', async (_, bring) => {
  const change = (text: string) => writeFileSync(join(tree, 'file'), text)
  change('one\n')
  inTree('commit', '-qam', 'one')
  repo.write('other', 'o\n')
  repo.commit('other')
  bring()
  const merged = repo.git('rev-parse', 'main').trim()
  expect(await preview()).toMatchObject({ files: [], commits: [] })
  change('one\ntwo\n')
  inTree('commit', '-qam', 'two')
  change('one\ntwo\nthree\n')
  writeFileSync(join(tree, 'new'), 'x\n')
  const { files } = await preview()
  expect(files).toMatchObject([{ path: 'file', additions: 2, deletions: 0 }, { path: 'new' }])

  // Whatever doesn't fit the merged state leaves everything as it is.
  repo.write('file', 'one\nsomething else\n')
  repo.commit('elsewhere')
  const before = [inTree('status', '--porcelain', '--branch'), inTree('rev-parse', 'HEAD')]
  await expect(merge('three')).rejects.toMatchObject({
    message: expect.stringMatching(/conflict in file/),
    reason: 'wouldConflict',
  })
  expect([inTree('status', '--porcelain', '--branch'), inTree('rev-parse', 'HEAD')]).toEqual(before)

  repo.git('reset', '-q', '--hard', merged)
  await merge('three')
  expect(readFileSync(join(cwd, 'file'), 'utf8')).toBe('one\ntwo\nthree\n')
  const news = repo.git('log', '--no-merges', '--format=%s', `${merged}..main`)
  expect([news, repo.git('stash', 'list')]).toEqual(['three\ntwo\n', ''])
})

test('merges also for people who only want fast-forwards, once their branch has moved on', async () => {
  repo.git('config', 'merge.ff', 'only')
  writeFileSync(join(tree, 'new'), 'x\n')
  repo.write('file', 'b\n')
  repo.commit('mine')
  await merge('add new')
  expect(existsSync(join(cwd, 'new'))).toBe(true)
})

test("uncommitted changes in other files are kept and don't prevent the merge", async () => {
  writeFileSync(join(tree, 'file'), 'theirs\n')
  repo.write('notes', 'half done\n')
  repo.git('add', '.')
  await merge('change file')
  expect([readFileSync(join(cwd, 'file'), 'utf8'), repo.git('status', '--porcelain')]).toEqual([
    'theirs\n',
    'A  notes\n',
  ])
})

test('refuses to commit only what is staged, as the rest would be left behind', async () => {
  for (const name of ['staged', 'loose']) writeFileSync(join(tree, name), 'x\n')
  inTree('add', 'staged')
  await expect(merge('add files')).rejects.toMatchObject({ reason: 'unfinished' })
  expect(inTree('status', '--porcelain')).toBe('A  staged\n?? loose\n')
})

test("signs a merge into a branch that isn't checked out, if the person signs all commits", async () => {
  const key = join(repo.folder, 'key')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', key])
  const settings = { 'gpg.format': 'ssh', 'user.signingkey': key, 'commit.gpgsign': 'yes' }
  for (const [name, value] of Object.entries(settings)) repo.git('config', name, value)
  repo.git('branch', 'release')
  repo.git('checkout', '-q', 'release')
  repo.write('notes', 'n\n')
  repo.commit('notes')
  repo.git('checkout', '-q', 'main')
  writeFileSync(join(tree, 'new'), 'x\n')
  await merge('add new', 'release')
  expect(repo.git('ls-tree', '--name-only', 'release')).toBe('file\nnew\nnotes\n')
  expect(repo.git('log', '-1', '--format=%s', 'release')).toBe("Merge branch 'fix' into release\n")
  expect(repo.git('cat-file', 'commit', 'release')).toContain('BEGIN SSH SIGNATURE')
  expect(existsSync(join(cwd, 'new'))).toBe(false)
})

test.each([
  ['Merge task#2: Notes', 'Merge task#2: Notes', true],
  ['', "Merge branch 'fix' into main", true],
  // These messages need a merge commit, because a fast-forward would lose them.
  ['Merge task#2: Notes', 'Merge task#2: Notes', false],
  ['', 'add new', false],
])('with everything committed, the merge itself has the message "%s"', async (message, subject, hasMoved) => {
  writeFileSync(join(tree, 'new'), 'x\n')
  inTree('add', '.')
  inTree('commit', '-qm', 'add new')
  repo.git('branch', 'release')
  if (hasMoved) {
    repo.write('notes', 'n\n')
    repo.commit('notes')
    repo.git('branch', '-f', 'release')
  }
  for (const target of ['main', 'release']) {
    await merge(message, target)
    expect(repo.git('log', '-1', '--format=%s', target)).toBe(`${subject.replace('main', target)}\n`)
  }
})

test('commits and merges nothing when there are files or lines that the person has not seen', async () => {
  for (const name of ['seen', 'late']) writeFileSync(join(tree, name), 'x\n')
  const before = [repo.git('rev-parse', 'main'), inTree('log', '--oneline')]
  const { unstaged } = (await readWorktree({ cwd: tree }))!
  const shown = Object.fromEntries(unstaged.map(({ path, fileKey }) => [path, fileKey]))
  const mergeSeen = (...only: string[]) =>
    mergeWorktree({
      projectCwd: cwd,
      worktreePath: tree,
      targetBranch: 'main',
      message: 'add seen',
      autoStageAll: true,
      only,
      shown,
    })
  await expect(mergeSeen('seen')).rejects.toMatchObject({ reason: 'unfinished' })
  writeFileSync(join(tree, 'seen'), 'written since\n')
  await expect(mergeSeen('seen', 'late')).rejects.toThrow('seen has changed since it was shown')
  expect([repo.git('rev-parse', 'main'), inTree('log', '--oneline')]).toEqual(before)
  writeFileSync(join(tree, 'seen'), 'x\n')
  await mergeSeen('seen', 'late')
  expect(existsSync(join(cwd, 'late'))).toBe(true)
})

test('everything that the person saw is merged, also where main has changed the same file since a squash', async () => {
  const text = (...lines: string[]) => [lines[0], ...Array(20).fill('same'), lines[1]].join('\n')
  repo.write('long', text('a', 'b'))
  repo.commit('long')
  inTree('merge', '-q', 'main')
  writeFileSync(join(tree, 'done'), 'x\n')
  inTree('add', '.')
  inTree('commit', '-qm', 'done')
  repo.git('merge', '-q', '--squash', 'velmora/fix')
  repo.write('long', text('of main', 'b'))
  repo.commit('squashed')
  for (const [name, lines] of Object.entries({ long: text('a', 'of tree'), new: 'x' }))
    writeFileSync(join(tree, name), lines)
  const { unstaged } = (await readWorktree({ cwd: tree }))!
  const shown = Object.fromEntries(unstaged.map(({ path, fileKey }) => [path, fileKey]))
  const seen = { only: Object.keys(shown), shown, message: 'work', autoStageAll: true }
  await mergeWorktree({ projectCwd: cwd, worktreePath: tree, targetBranch: 'main', ...seen })
  expect([repo.git('show', 'main:long'), inTree('status', '--short')]).toEqual([
    text('of main', 'of tree'),
    '',
  ])
})

test('a log that is written continuously is merged as it was committed', async () => {
  repo.write('.git/hooks/post-commit', '#!/bin/sh\necho more >> server.log\n')
  chmodSync(join(cwd, '.git/hooks/post-commit'), 0o755)
  writeFileSync(join(tree, 'server.log'), 'up\n')
  await merge('serve')
  expect(repo.git('log', '--format=%s', 'main')).toBe('serve\nfirst\n')
  expect([repo.git('show', 'main:server.log'), inTree('status', '--short')]).toEqual([
    'up\n',
    ' M server.log\n',
  ])
})

test.each([
  [
    'an older commit',
    'git checkout -q HEAD~1 && git checkout -q HEAD~1',
    'its branch velmora/fix, which holds more',
  ],
  [
    'a new branch from main',
    'git switch -q -C fresh main && git commit -qam fresh',
    'Check out velmora/fix there and merge fresh',
  ],
  [
    'a new branch from an older commit',
    'git switch -q -C fresh HEAD~1',
    'its branch velmora/fix, which holds more',
  ],
  [
    'a rebase that was given up',
    'git commit -qam last; git rebase -q --exec false HEAD~3; git rebase --quit',
    'its branch velmora/fix',
  ],
  [
    'a detached commit of a renamed branch',
    'git switch -q --detach HEAD~1 && git branch -m velmora/fix better',
    'its branch better',
  ],
  ['a bisect', 'git bisect start HEAD HEAD~2', 'a bisect in progress'],
  ['a rebase', 'git rebase --autostash --exec false HEAD~2', 'a rebase in progress'],
  ['a cherry-pick', 'git cherry-pick other', 'a cherry-pick in progress'],
  ['a merge that put changes aside', 'git merge --autostash other', 'a merge in progress'],
])('refuses to merge only a part of the work: %s', async (_, command, refusal) => {
  repo.git('switch', '-q', '-c', 'other')
  repo.write('one', 'of others\n')
  repo.commit('other')
  repo.git('switch', '-q', 'main')
  for (const name of ['one', 'two', 'three']) {
    writeFileSync(join(tree, name), 'x\n')
    inTree('add', '.')
    inTree('commit', '-qm', name)
  }
  writeFileSync(join(tree, 'file'), 'half done\n')
  const before = repo.git('rev-parse', 'main')
  execFileSync('sh', ['-c', `${command} || true`], { cwd: tree, stdio: 'ignore' })
  await expect(merge('Bring it')).rejects.toThrow(refusal)
  expect(repo.git('rev-parse', 'main')).toBe(before)
})

test('a detached commit is merged when its branch has no more commits', async () => {
  inTree('switch', '-q', '--detach')
  writeFileSync(join(tree, 'new'), 'x\n')
  await merge('add new')
  expect(existsSync(join(cwd, 'new'))).toBe(true)
})

test.each([
  ['amended', ['commit', '-q', '--amend', '-m', 'half of it']],
  ['given another message', ['commit', '-q', '--amend', '--only', '-m', 'without the password']],
  ['reset', ['reset', '-q', '--hard', 'HEAD~1']],
  ['rebased', ['rebase', '-q', '--autostash', '--onto', 'theirs', 'HEAD~1']],
])('a commit that the person has %s does not return with the merge', async (_, takeBack) => {
  repo.git('switch', '-qc', 'theirs')
  repo.write('theirs', 'x\n')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  repo.write('secret', 'x\n')
  repo.commit('too much')
  const request = { cwd, parent: join(repo.folder, 'trees'), name: 'late', start: null }
  const { path } = await addWorktree(request)
  tree = path
  writeFileSync(join(tree, 'new'), 'x\n')
  repo.write('secret', 'nothing\n')
  repo.git('add', '.')
  repo.git(...takeBack)
  const list = () => repo.git('log', '--format=%s').split('\n')
  const before = list()
  const refusal = String(await merge('add new').catch((error: unknown) => error))
  expect(refusal).toContain('“too much”, which main no longer has')
  // The message ends with the command that helps.
  inTree(...refusal.split(': git ')[1]!.split(' '))
  await merge('add new')
  expect(list()).toEqual(['add new', ...before])
  expect(existsSync(join(cwd, 'new'))).toBe(true)
})

test.each([
  ['a submodule', ['-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', './', 'part']],
  [
    'a checkout whose git folder is elsewhere',
    ['clone', '--quiet', '--separate-git-dir=../records', '.', 'part'],
  ],
])('merges into %s', async (_, args) => {
  repo.git('remote', 'add', 'origin', cwd)
  repo.git(...args)
  const part = join(cwd, 'part')
  repo.git('-C', part, 'config', 'user.name', 'Test')
  repo.git('-C', part, 'config', 'user.email', 'test@example.com')
  repo.trust(part)
  const own = await addWorktree({ cwd: part, parent: join(repo.folder, 'parts'), name: 'fix', start: null })
  writeFileSync(join(own.path, 'new'), 'x\n')
  await mergeWorktree({
    projectCwd: part,
    worktreePath: own.path,
    targetBranch: 'main',
    message: 'Bring new',
    autoStageAll: true,
  })
  expect(existsSync(join(part, 'new'))).toBe(true)
})

describe('new work on a branch that nobody has pulled', () => {
  const begin = () => addWorktree({ cwd, parent: join(repo.folder, 'trees'), name: 'next', start: null })
  beforeEach(() => {
    writeFileSync(join(tree, 'merged'), 'm\n')
    inTree('add', '.')
    inTree('commit', '-qm', 'merged at the forge')
    repo.git('config', 'remote.origin.url', repo.folder)
    repo.git('config', 'remote.origin.fetch', '+refs/heads/*:refs/remotes/origin/*')
    repo.git('update-ref', 'refs/remotes/origin/main', 'velmora/fix')
    repo.git('branch', '-q', '--set-upstream-to=origin/main')
  })

  test('begins with what was fetched, and brings that along', async () => {
    repo.git('config', 'merge.ff', 'false')
    const made = await begin()
    expect(made).toMatchObject({ apartFrom: null, head: repo.git('rev-parse', 'origin/main').trim() })
    tree = made.path
    // The agent that begins there later finds it at the same commit.
    await renewWorktree({ cwd: tree, targetBranch: 'main' })
    expect(inTree('rev-parse', 'HEAD').trim()).toBe(made.head)
    writeFileSync(join(tree, 'new'), 'x\n')
    expect((await preview()).files).toMatchObject([{ path: 'new' }])
    await merge('Merge task#2: Add new')
    expect(existsSync(join(cwd, 'merged'))).toBe(true)
    const main = repo.git('log', '--first-parent', '--format=%s')
    expect(main).toBe('Merge task#2: Add new\nmerged at the forge\nfirst\n')
  })

  test('begins with the local branch if that has commits of its own, and says so', async () => {
    const head = repo.commit('mine')
    expect(await begin()).toMatchObject({ apartFrom: 'origin/main', head })
  })

  test("doesn't bring back what the person has taken back", async () => {
    const head = repo.git('rev-parse', 'HEAD').trim()
    repo.git('update-ref', 'refs/remotes/origin/main', repo.commit('a mistake'))
    repo.git('reset', '-q', '--hard', head)
    expect((await begin()).head).toBe(head)
  })
})
