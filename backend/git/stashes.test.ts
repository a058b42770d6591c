import { mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gitChanges } from './watch/git-changes.ts'
import { listStashes } from './refs.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
})
afterEach(() => repo.remove())

const status = () => repo.git('status', '--porcelain').trimEnd().split('\n')
const read = (path: string) => readFileSync(join(cwd, path), 'utf8')

test('a stash that no longer fits is kept, and the error says why', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'stashed\n')
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  const pop = () => gitChanges.popStash({ cwd, stashId: stash!.id })
  repo.write('file', 'edited\n')
  await expect(pop()).rejects.toMatchObject({ reason: 'changedFiles' })
  repo.commit('second')
  await expect(pop()).rejects.toMatchObject({ reason: 'unresolved' })
  expect([status(), await listStashes({ cwd })]).toMatchObject([['UU file'], [{ id: stash!.id }]])
  repo.git('branch', 'other', 'HEAD~1')
  for (const act of [
    pop,
    () => gitChanges.createStash({ cwd, message: null, includeUntracked: true }),
    () => gitChanges.rebaseBranch({ cwd, onto: 'other' }),
    () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: true }),
  ])
    await expect(act()).rejects.toThrow('Resolve the conflicts first.')

  repo.git('reset', '--hard', '-q')
  for (const name of ['new', 'other']) repo.write(name, 'stashed\n')
  const stashNew = (includeUntracked: boolean) =>
    gitChanges.createStash({ cwd, message: null, includeUntracked })
  await expect(stashNew(false)).rejects.toThrow('Include untracked files')
  const [second] = await stashNew(true)
  repo.write('new', 'later\n')
  await expect(gitChanges.popStash({ cwd, stashId: second!.id })).rejects.toMatchObject({
    reason: 'newFiles',
  })
  expect(status()).toEqual(['?? new'])

  repo.git('clean', '-fq')
  repo.git('clone', '-q', '.', 'inner')
  await expect(stashNew(true)).rejects.toThrow('Nothing was stashed')
})

test('popping a stash never drops another one, which a worktree of the same repository adds meanwhile', async () => {
  repo.write('.gitattributes', 'file filter=slow\n')
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'of another worktree\n')
  const other = repo.git('stash', 'create').trim()
  repo.write('file', 'stashed\n')
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  // Git runs this filter while it writes the stashed file.
  repo.git('config', 'filter.slow.smudge', `git stash store -m other ${other} && cat`)
  expect(await gitChanges.popStash({ cwd, stashId: stash!.id })).toMatchObject([{ id: other }])
  expect(read('file')).toBe('stashed\n')
})

test('a stash that is refused because of a changed file leaves none of its new files', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.write('file', 'stashed\n')
  repo.write('new/file', 'stashed\n')
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  repo.write('file', 'later\n')
  const pop = () => gitChanges.popStash({ cwd, stashId: stash!.id })
  await expect(pop()).rejects.toMatchObject({ reason: 'changedFiles' })
  expect([status(), read('file'), await listStashes({ cwd })]).toEqual([[' M file'], 'later\n', [stash]])
  repo.git('restore', 'file')
  await pop()
  expect([status(), read('file')]).toEqual([[' M file', '?? new/'], 'stashed\n'])
})

test('a stash is found by its commit, and a reset can stash changes first', async () => {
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
  // With this attribute, git always reports the file as changed, so the reset is refused after the stash was made.
  repo.write('.git/info/attributes', 'file text')
  repo.write('file', 'b\r\n')
  repo.write('new', 'y')
  const reset = gitChanges.resetBranch({ cwd, sha: first, mode: 'hard', stashFirst: true })
  await expect(reset).rejects.toThrow('Your changes are in the latest stash, but the reset failed')
})

test('files written during a stash are kept', async () => {
  for (const name of ['file', 'busy']) repo.write(name, 'a\n')
  repo.write('.gitattributes', 'file filter=agent\n')
  repo.commit('first')
  for (const name of ['file', 'busy', 'deep/new']) repo.write(name, 'b\n')
  repo.git('add', 'busy')
  // Git runs this filter while it stores the file. It plays an agent that writes files at that moment.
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

test('files written while a merge is refused are kept', async () => {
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
  // Git runs this filter while it reads the file. It plays an agent that writes files at that moment.
  repo.write('.git/written', '')
  repo.git('config', 'filter.agent.clean', 'echo late | tee -a busy >> .git/written; cat')
  const refuseMerge = async (path: string, file: string) => {
    const merge = gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
    const refusal = `${path} has uncommitted changes that would be overwritten. Commit or stash`
    await expect(merge).rejects.toThrow(refusal)
    expect([read('file'), read('busy')]).toEqual([file, `a\n${read('.git/written')}`])
  }
  await refuseMerge('file', 'mine\n')

  // The branch could be fast-forwarded, but with this setting git makes a merge commit.
  repo.git('config', 'merge.ff', 'false')
  repo.git('restore', 'file')
  repo.git('switch', '-q', '--detach', 'main^')
  repo.write('new', 'staged\n')
  repo.git('add', 'new')
  await refuseMerge('new', 'a\n')
})

test('a stash waits for the index lock, and is kept when the files could not be cleared', async () => {
  for (const name of ['file', 'other']) repo.write(name, 'a\n')
  repo.commit('first')
  const stash = () => gitChanges.createStash({ cwd, message: 'away', includeUntracked: true })
  const change = () => ['file', 'other', 'new'].forEach(name => repo.write(name, 'b\n'))
  repo.write('.git/info/attributes', 'other filter=agent\n')
  repo.git('config', 'filter.agent.clean', 'cat')
  // Git runs this filter when it writes the file. It locks the index for a second, as another program might.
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
  repo.git('add', 'new')
  await expect(stash()).rejects.toThrow('Everything is in the latest stash, but some may still be here')
  repo.git('config', 'filter.agent.smudge', 'cat')
  await gitChanges.discardAll({ cwd })
  expect(status()).toEqual([''])
  const [kept] = await listStashes({ cwd })
  await gitChanges.popStash({ cwd, stashId: kept!.id })
  expect(['file', 'other', 'new'].map(read)).toEqual(['b\n', 'b\n', 'b\n'])
})

test.each([
  ['core.autocrlf', 'true', ''],
  ['core.eol', 'crlf', '* text=auto\n'],
])('a stash is popped where git changes line ends: %s', async (key, value, attributes) => {
  repo.git('config', key, value)
  repo.write('.git/info/attributes', attributes)
  // An agent wrote this file, with its own line ends. Git writes others.
  repo.write('file', 'a\n')
  // Git stores the size of a file only if the file is older than the index.
  utimesSync(join(cwd, 'file'), 1, 1)
  repo.commit('first')
  repo.write('file', 'b\n')
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: false })
  expect([status(), read('file')]).toEqual([[''], 'a\r\n'])
  await gitChanges.popStash({ cwd, stashId: stash!.id })
  expect([status(), read('file')]).toEqual([[' M file'], 'b\r\n'])
})

test('files announced with `git add -N` are stashed and discarded like other new files', async () => {
  repo.write('file', 'a\n')
  repo.write('moved', 'a long text\n')
  repo.commit('first')
  repo.git('mv', 'moved', 'there')
  repo.git('reset', '-q')
  repo.write('new', 'n\n')
  repo.write('file', 'b\n')
  repo.git('add', '-N', 'new', 'there')
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  expect([status(), read('moved')]).toEqual([[''], 'a long text\n'])
  await gitChanges.popStash({ cwd, stashId: stash!.id })
  expect([read('new'), read('there'), status()]).toEqual([
    'n\n',
    'a long text\n',
    [' M file', ' D moved', '?? new', '?? there'],
  ])
  repo.git('add', '-N', 'new', 'there')
  await gitChanges.discardAll({ cwd })
  expect([status(), read('moved')]).toEqual([[''], 'a long text\n'])
})

test.each([
  ['an ignored file in a new folder', 'file', 'file/.env', false],
  ['an ignored file in a staged folder', 'file', 'file/.env', true],
  ['an ignored file in place of a folder', 'folder', 'folder', false],
  ['a repository in a staged folder', 'file', 'file/inner/key', true],
])('a stash that would delete %s is refused before it changes anything', async (_, old, key, isStaged) => {
  repo.write('file', 'a\n')
  repo.write('folder/file', 'a\n')
  repo.commit('first')
  repo.write('.git/info/exclude', '.env\nfolder\n')
  rmSync(join(cwd, old), { recursive: true })
  const [, inner] = /^(.*inner\/)/.exec(key) ?? []
  if (inner) repo.git('clone', '-q', '.', inner)
  repo.write(key, 'key\n')
  if (isStaged) {
    repo.write('file/new', 'new\n')
    repo.git('add', '--all')
  }
  const before = status()
  const stash = gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  await expect(stash).rejects.toThrow(`can't hold them: ${inner ?? key}. Move them elsewhere first.`)
  expect([read(key), status(), await listStashes({ cwd })]).toEqual(['key\n', before, []])
})

test.each([
  ['a folder with a file deep in it', 'deep/new'],
  ['an empty folder', ''],
])('%s that replaced a file can be stashed', async (_, name) => {
  repo.write('file', 'a\n')
  repo.commit('first')
  rmSync(join(cwd, 'file'))
  mkdirSync(join(cwd, 'file'))
  if (name) repo.write(`file/${name}`, 'new\n')
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: false })
  expect([status(), read('file')]).toEqual([[''], 'a\n'])
  await gitChanges.popStash({ cwd, stashId: stash!.id })
  expect(status()).toEqual(['D  file', ...(name ? [`A  file/${name}`] : [])])
})

test('what a filter leaves out of commits is never lost by a stash, such as the outputs of notebooks', async () => {
  repo.write('.gitattributes', '*.ipynb filter=strip\n*.key filter=turn\n')
  repo.git('config', 'filter.strip.clean', 'grep -v output')
  repo.git('config', 'filter.turn.clean', 'rev')
  repo.git('config', 'filter.turn.smudge', 'rev')
  for (const name of ['unchanged.ipynb', 'changed.ipynb', 'own.key']) repo.write(name, 'source\n')
  repo.commit('first')
  repo.write('unchanged.ipynb', 'source\noutput\n')
  repo.write('changed.ipynb', 'new source\noutput\n')
  repo.write('own.key', 'new\n')
  const stash = () => gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  await expect(stash()).rejects.toThrow('a part of changed.ipynb, such as')
  expect([read('changed.ipynb'), await listStashes({ cwd })]).toEqual(['new source\noutput\n', []])
  repo.write('changed.ipynb', 'new source\n')
  const [{ id: stashId } = { id: '' }] = await stash()
  expect(['unchanged.ipynb', 'changed.ipynb', 'own.key'].map(read)).toEqual([
    'source\noutput\n',
    'source\n',
    'source\n',
  ])
  await gitChanges.popStash({ cwd, stashId })
  expect([read('changed.ipynb'), read('own.key')]).toEqual(['new source\n', 'new\n'])
})

test('a stash downloads none of the files that a clone of a monorepo has left out', async () => {
  for (const path of ['web/shop', 'api/till', 'docs/guide']) repo.write(path, `${path}\n`)
  repo.commit('first')
  repo.git('config', 'uploadpack.allowFilter', 'true')
  const clone = join(repo.folder, 'clone')
  const inClone = (...args: string[]) => repo.git('-C', clone, ...args)
  repo.git('clone', '-q', '--filter=blob:none', '--sparse', `file://${repo.cwd}`, clone)
  inClone('sparse-checkout', 'set', 'web')
  repo.trust(clone)
  const listMissing = () => inClone('rev-list', '--objects', 'HEAD', '--missing=print').match(/^\?/gm)
  const missing = listMissing()
  writeFileSync(join(clone, 'web/shop'), 'mine\n')
  writeFileSync(join(clone, 'web/new'), 'mine\n')
  await gitChanges.createStash({ cwd: clone, message: null, includeUntracked: true })
  expect([inClone('status', '--short'), missing, listMissing()]).toEqual(['', ['?', '?'], missing])
})
