import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { keepModelsByLfs } from './fake-lfs.ts'
import { gitChanges } from './watch/git-changes.ts'
import { createGitTasks } from './git-tasks.ts'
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

/** Commits a base, and then different texts on the branches `other` and `main`, so that their merge conflicts. */
function diverge(write: (text: 'base' | 'theirs' | 'ours') => void): string {
  write('base')
  repo.commit('base')
  repo.git('switch', '-q', '-c', 'other')
  write('theirs')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  write('ours')
  return repo.commit('ours')
}

test('a merge never stashes local changes, whatever `merge.autoStash` says: agents may be writing them', async () => {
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

test.each([
  ['a rebase', () => gitChanges.rebaseBranch({ cwd, onto: 'other' })],
  ['a pull', () => tasks.pullRepositoryRebase({ cwd, limit: 1 })],
])('%s is no success if changes that git had stashed conflict with the new commits', async (_, run) => {
  repo.git('config', 'rebase.autoStash', 'true')
  repo.write('file', 'base\n')
  repo.commit('base')
  repo.git('switch', '-qc', 'other')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  repo.git('branch', '-q', '--set-upstream-to=other')
  repo.write('second', 'ours\n')
  repo.commit('ours')
  repo.write('file', 'mine\n')
  await expect(run()).rejects.toThrow('your uncommitted changes conflict')
  expect(repo.git('stash', 'list')).toContain('autostash')
  expect(read('file')).toContain('mine')
})

test('conflicts that git resolves as before wait for the person to continue', async () => {
  const ours = diverge(text => repo.write('file', `${text}\n`))
  for (const name of ['enabled', 'autoUpdate']) repo.git('config', `rerere.${name}`, 'true')
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  repo.write('file', 'both\n')
  repo.commit('merged')
  repo.git('reset', '-q', '--hard', ours)
  for (const begin of [
    () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: false }),
    () => gitChanges.cherryPickCommit({ cwd, sha: 'other' }),
  ]) {
    expect(await begin()).toMatchObject({ status: 'conflicts', operation: { conflictedPaths: [] } })
    expect(read('file')).toBe('both\n')
    await gitChanges.continueOperation({ cwd })
    expect(status()).toEqual([''])
    repo.git('reset', '-q', '--hard', ours)
  }
  repo.git('branch', '-q', '--set-upstream-to=other')
  const pull = tasks.pullRepositoryRebase({ cwd, limit: 1 })
  await expect(pull).rejects.toMatchObject({ reason: 'conflicts' })
})

test('a rebase names a file with unstaged changes, and continues once they are staged', async () => {
  repo.write('other', 'one\n')
  repo.write('file', 'base\n')
  const base = repo.commit('base')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('switch', '-qc', 'mine', base)
  repo.write('file', 'mine\n')
  repo.commit('mine')
  expect(await gitChanges.rebaseBranch({ cwd, onto: 'main' })).toMatchObject({ status: 'conflicts' })
  repo.write('file', 'both\n')
  repo.git('add', 'file')
  repo.write('other', 'two\n')
  await expect(gitChanges.continueOperation({ cwd })).rejects.toThrow("Changes in other aren't staged")
  repo.git('add', 'other')
  expect(await gitChanges.continueOperation({ cwd })).toMatchObject({ status: 'done' })
})

test('a merge, a rebase and a cherry-pick stop at conflicts, and can be continued or aborted', async () => {
  repo.git('config', 'rebase.backend', 'apply')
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

    // An agent edits the file during the merge. Its text has to survive in a stash when the merge is aborted.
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

test('a binary or deleted file in conflict is told from one that was edited since', async () => {
  for (const path of ['image', 'deleted']) repo.write(path, 'base\0')
  repo.commit('base')
  repo.git('switch', '-q', '-c', 'other')
  repo.write('image', 'theirs\0')
  repo.git('rm', '-q', 'deleted')
  repo.commit('theirs')
  repo.git('switch', '-q', 'main')
  for (const path of ['image', 'deleted']) repo.write(path, 'ours\0')
  repo.commit('ours')
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  for (const path of ['image', 'deleted']) {
    expect(await gitChanges.readConflictFile({ cwd, path })).toMatchObject({ isEdited: false })
    repo.write(path, 'edited\0')
    expect(await gitChanges.readConflictFile({ cwd, path })).toMatchObject({ isEdited: true })
  }
})

test('a conflict in a folder that a sparse checkout leaves out can be settled', async () => {
  diverge(text => ['web/shop', 'api/till'].forEach(path => repo.write(path, `${text}\n`)))
  repo.git('sparse-checkout', 'set', 'web')
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  for (const path of ['web/shop', 'api/till'])
    await gitChanges.resolveConflictFile({ cwd, path, resolution: { kind: 'side', side: 'theirs' } })
  expect(status()).toEqual(['M  api/till', 'M  web/shop'])
})

test("a file that git doesn't merge line by line is settled with the content of one side", async () => {
  keepModelsByLfs(repo)
  const PATHS = ['car.bin', 'some.lock']
  repo.write('.git/info/attributes', '*.lock -merge\n')
  diverge(text => PATHS.forEach(path => repo.write(path, text)))
  expect(() => repo.git('merge', 'other')).toThrow('git merge')
  expect(read('car.bin')).toContain('<<<<<<<')
  for (const path of PATHS) {
    expect(await gitChanges.readConflictFile({ cwd, path })).toMatchObject({
      binary: true,
      isEdited: false,
      oursText: null,
    })
    await gitChanges.resolveConflictFile({ cwd, path, resolution: { kind: 'side', side: 'theirs' } })
    expect(read(path)).toBe('theirs')
  }
})

test('a conflict between two commits of a submodule is settled with the commit of one side', async () => {
  const [base, ours, theirs] = ['a', 'b', 'c'].map(digit => digit.repeat(40)) as [string, string, string]
  const moveTo = (commit: string) => {
    repo.git('update-index', '--add', '--cacheinfo', `160000,${commit},lib`)
    repo.git('commit', '-qm', commit)
  }
  repo.write('lib/text', 'mine\n')
  moveTo(base)
  repo.git('branch', 'other')
  moveTo(ours)
  repo.git('symbolic-ref', 'HEAD', 'refs/heads/other')
  repo.git('read-tree', 'other')
  moveTo(theirs)
  repo.git('symbolic-ref', 'HEAD', 'refs/heads/main')
  repo.git('read-tree', 'main')
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  expect(await gitChanges.readConflictFile({ cwd, path: 'lib' })).toMatchObject({ binary: true })
  await gitChanges.resolveConflictFile({ cwd, path: 'lib', resolution: { kind: 'side', side: 'theirs' } })
  expect(await gitChanges.continueOperation({ cwd })).toMatchObject({ status: 'done' })
  expect([repo.git('rev-parse', 'HEAD:lib').trim(), read('lib/text')]).toEqual([theirs, 'mine\n'])
})

test('resolving with one whole side keeps the line ends of that side', async () => {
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
  // All lines end with CRLF, except the other branch's new one.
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

const encoded = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex')
test.each([
  // "Корзина", "Товар", "Цена" and "Итог"
  ['windows-1251', 'ca ee f0 e7 e8 ed e0', 'd2 ee e2 e0 f0', 'd6 e5 ed e0', 'Корзина', 'Итог', 'c8 f2 ee e3'],
  // "カートの中身", "商品", "価格" and "合計"
  [
    'Shift_JIS',
    '83 4a 81 5b 83 67 82 cc 92 86 90 67',
    '8f a4 95 69',
    '89 bf 8a 69',
    'カートの中身',
    '合計',
    '8d 87 8c 76',
  ],
])(
  'a file in %s stays in it when its conflict is edited',
  async (_, title, ours, theirs, read, typed, written) => {
    const write = (...lines: (Buffer | string)[]) =>
      repo.write('file', Buffer.concat(lines.flatMap(line => [Buffer.from(line), Buffer.from('\n')])))
    write(encoded(title), 'one')
    repo.commit('base')
    repo.git('checkout', '-q', '-b', 'other')
    write(encoded(title), encoded(theirs))
    repo.commit('theirs')
    repo.git('checkout', '-q', 'main')
    write(encoded(title), encoded(ours))
    repo.commit('ours')
    await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
    const { worktreeText } = (await gitChanges.readConflictFile({ cwd, path: 'file' }))!
    expect(worktreeText).toContain(`${read}\n<<<<<<<`)
    const content = `${worktreeText!.replace(/^(<{7}|={7}|>{7}).*\n/gm, '')}${typed}\n`
    const resolve = (text: string) =>
      gitChanges.resolveConflictFile({ cwd, path: 'file', resolution: { kind: 'manual', content: text } })
    await expect(resolve(`${content}🛒\n`)).rejects.toThrow('has no “🛒”')
    await resolve(content)
    const lines = [title, ours, theirs, written].map(hex => `${encoded(hex).toString('latin1')}\n`)
    expect(readFileSync(join(cwd, 'file'), 'latin1')).toBe(lines.join(''))
  },
)

test('a rebase is refused when it would drop a merge with manually resolved conflicts', async () => {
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

  // A pull that rebases by the person's settings is refused, too. A merge is possible, whatever the settings say.
  repo.git('checkout', '-qb', 'upstream', 'before')
  repo.commit('news')
  repo.git('checkout', '-q', 'main')
  repo.git('branch', '-q', '--set-upstream-to=upstream')
  repo.git('config', 'pull.rebase', 'true')
  await expect(tasks.pullRepository({ cwd, limit: 1 })).rejects.toMatchObject({ reason: 'settledMerge' })
  repo.git('config', 'pull.ff', 'only')
  await tasks.pullRepository({ cwd, limit: 1, withMerge: true })
  expect(repo.git('log', '-3', '--format=%s')).toContain('news')
  expect(read('file')).toContain('settled')
})

test('a conflict in a very long file can only be resolved by choosing a side', async () => {
  const long = 'a line of text\n'.repeat(1_800_000)
  diverge(text => repo.write('file', `${text}\n${long}`))
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  expect(await gitChanges.readConflictFile({ cwd, path: 'file' })).toMatchObject({
    binary: true,
    isEdited: false,
    oursText: null,
  })
})

test('a status read during a merge shows no files as deleted', async () => {
  repo.write('.gitattributes', 'file filter=slow\n')
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'fix')
  repo.write('file', 'b\n')
  repo.commit('second')
  repo.git('switch', '-q', 'main')
  // The filter makes the merge slow. When the filter runs, git has deleted the old file and not yet written the new one.
  const begun = join(repo.folder, 'begun')
  repo.git('config', 'filter.slow.smudge', `touch ${quoteWord(begun)}; sleep 0.7; cat`)
  const merging = tasks.mergeBranch({ cwd, name: 'fix', noFf: false })
  await expect.poll(() => existsSync(begun)).toBe(true)
  const shown = await tasks.readWorktree({ cwd })
  await merging
  expect(shown).toMatchObject({ staged: [], unstaged: [] })
})

test('merge messages name our branches without their prefix', async () => {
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

test.each(['merge', 'diff3'])('a heading in a conflict is not taken for its divider (%s)', async style => {
  repo.git('config', 'merge.conflictStyle', style)
  const texts = { base: 'Prices\n', theirs: 'Dearer\n=======\ntheirs\n', ours: 'Cheaper\n=======\nours\n' }
  diverge(text => repo.write('file', texts[text]))
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  expect((await gitChanges.readConflictFile({ cwd, path: 'file' }))?.worktreeText).toBe(
    '<<<<<<<< HEAD\nCheaper\n=======\nours\n========\nDearer\n=======\ntheirs\n>>>>>>>> other\n',
  )
})

test('a conflict in a file with very many lines can be read', async () => {
  diverge(text => repo.write('data.csv', `${text}\n`.repeat(70_000)))
  await gitChanges.mergeBranch({ cwd, name: 'other', noFf: false })
  const file = await tasks.readConflictFile({ cwd, path: 'data.csv' })
  expect(file!.worktreeText!.split('\n')).toHaveLength(140_004)
})
