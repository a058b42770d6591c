/*
 * Runs the reading functions against real repositories and compares their results with what git
 * was made to do before. Each test builds its history with `write`, `git` and `commit` of a fresh
 * repository, then reads it through the same functions as the application. The repository and its
 * path are shared variables that are replaced before each test, so the tests of this file can't
 * run at the same time. Many expected values follow from the exact texts written, so a changed
 * text often needs new line counts too.
 */
import { existsSync, symlinkSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readBlame } from './blame.ts'
import { readCommitGraph } from './commit-graph.ts'
import { readCommitDiff, readRefDiff } from './diffs.ts'
import { readFileHistory } from './file-history.ts'
import { readCommitFile, readWorktreeFile } from './file-texts.ts'
import { searchFiles } from './search-files.ts'
import { listTrackedFiles } from './tracked-files.ts'
import { listStashes, listTags } from '../refs.ts'
import { readRepoSnapshot } from '../watch/repo-snapshot.ts'
import { rebaseBranch, revertCommit } from '../run-operation.ts'
import { TestRepository } from '../test-repository.ts'
import { requireRepository } from '../repository.ts'
import { readGitStatus, readWorktree, summarize as summarizeStatus } from '../worktrees/worktree-changes.ts'

let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
})
afterEach(() => repo.remove())

/**
 * Names that break careless calls or parsers: blanks, quotes, line breaks and tabs disturb the
 * splitting of output, `--output=x` looks like an option, and `:(top)a` and `*` have a special
 * meaning as git pathspecs.
 */
const AWKWARD = [
  'with blank',
  'say "hi"',
  'line\nbreak',
  'tab\there',
  'Übung.txt',
  '--output=x',
  ':(top)a',
  '*',
]

/**
 * Tells each change as one string, such as `old > new renamed +0 -0`, so that a test can compare
 * whole lists. A conflict's own status takes precedence over the unstaged kind, which is the same
 * for all conflicts.
 */
const summarize = async () => {
  const { staged, unstaged } = (await readWorktree({ cwd }))!
  const tell = (change: (typeof staged)[number], kind: string | null) =>
    `${change.previousPath ? `${change.previousPath} > ` : ''}${change.path} ${kind} +${change.additions} -${change.deletions}`
  return {
    staged: staged.map(change => tell(change, change.stagedKind)),
    unstaged: unstaged.map(change => tell(change, change.conflictStatus ?? change.unstagedKind)),
  }
}

test('files with awkward names are listed and read in every state', async () => {
  for (const path of AWKWARD) repo.write(path, 'one\ntwo\n')
  // Only the expected list is sorted here, so this also checks the order in which the changes are
  // returned.
  expect((await summarize()).unstaged).toEqual(AWKWARD.map(path => `${path} untracked +2 -0`).toSorted())
  for (const path of AWKWARD)
    expect(await readWorktreeFile({ cwd, path, staged: false })).toEqual({
      oldText: null,
      newText: 'one\ntwo\n',
    })
  const unknown = await readBlame({ cwd, path: AWKWARD[0]!, rev: null, ignoreWhitespace: false })
  // Lines that aren't committed yet have a sha of zeros only, which `Number` turns into 0.
  expect(unknown.lines.map(({ text, sha }) => [text, Number(sha)])).toEqual([
    ['one', 0],
    ['two', 0],
  ])
  const first = repo.commit('first')
  // The first line stays and the second changes, so blame has to name both commits below. The line
  // break at the end is missing on purpose: the texts must come back exactly as written.
  for (const path of AWKWARD) repo.write(path, 'one\nzwei')
  const changed = { oldText: 'one\ntwo\n', newText: 'one\nzwei' }
  for (const path of AWKWARD) expect(await readWorktreeFile({ cwd, path, staged: false })).toEqual(changed)
  repo.git('add', '--all')
  for (const path of AWKWARD) expect(await readWorktreeFile({ cwd, path, staged: true })).toEqual(changed)
  const second = repo.commit('second')
  const { files } = await readCommitDiff({ cwd, sha: second })
  expect(files.map(({ path }) => path).toSorted()).toEqual(AWKWARD.toSorted())
  expect(files[0]).toMatchObject({ kind: 'modified', additions: 1, deletions: 1, binary: false })
  for (const path of AWKWARD) {
    expect(await readCommitFile({ cwd, sha: second, path, previousPath: null })).toEqual(changed)
    const { entries } = await readFileHistory({ cwd, path, cursor: null })
    expect(entries.map(({ sha }) => sha)).toEqual([second, first])
    const blame = await readBlame({ cwd, path, rev: null, ignoreWhitespace: false })
    expect(blame.lines.map(({ sha }) => sha)).toEqual([first, second])
    // The path before the second commit is given although the file wasn't renamed.
    expect(blame.commits[second]?.previousPath).toBe(path)
  }
  const [path] = AWKWARD as [string]
  const readFirstSha = async (rev: string | null) =>
    (await readBlame({ cwd, path, rev, ignoreWhitespace: false })).lines[0]?.sha
  // The file is now missing from the disk and the index. Blame must still find its last text,
  // first with the deletion uncommitted, then with the deleting commit itself as the revision.
  repo.git('rm', '-q', '--', path)
  expect(await readFirstSha(null)).toBe(first)
  expect(await readFirstSha(repo.commit('deleted'))).toBe(first)
})

test('a file is found by its name, also if a Mac has written "й" as two characters', async () => {
  // NFD splits "й" into "и" and a combining breve, while the query below has it as one character.
  // The query's capitals check that case is ignored as well.
  repo.write('Чайный список.md'.normalize('NFD'), '')
  repo.commit('first')
  const asked = { cwd, query: 'ЧАЙНЫЙ', limit: 9 }
  const found = [...(await listTrackedFiles(asked)), ...(await searchFiles(asked)).map(({ path }) => path)]
  // Both results are composed before the comparison, so the form in which a path is returned stays
  // open.
  expect(found.map(path => path.normalize())).toEqual(['Чайный список.md', 'Чайный список.md'])
})

test('blame tells when a change was written, and when its commit was made', async () => {
  repo.write('a', 'one\n')
  repo.git('add', 'a')
  // After a rebase, the two times differ in the same way.
  repo.git('commit', '-q', '-m', 'moved', '--date=2001-02-03T04:05:06Z')
  // The commit is made at the time of the test, so the expected value comes from git.
  // `toISOString` turns git's local offset into UTC with milliseconds, as in the result.
  const committed = new Date(repo.git('log', '-1', '--format=%cI').trim()).toISOString()
  const { commits } = await readBlame({ cwd, path: 'a', rev: null, ignoreWhitespace: false })
  expect(Object.values(commits)).toMatchObject([
    { authorTime: '2001-02-03T04:05:06.000Z', committerTime: committed },
  ])
})

test('separates staged from unstaged changes, also for files that are moved or have both', async () => {
  repo.write('old', 'a\nb\nc\nd\n')
  repo.write('both', 'a\n')
  repo.write('gone', 'a\n')
  repo.commit('first')
  repo.git('mv', 'old', 'new')
  // `git mv` has staged the rename alone, so this fifth line is unstaged: the same file counts as
  // `renamed +0 -0` in one list and `modified +1 -0` in the other.
  repo.write('new', 'a\nb\nc\nd\ne\n')
  repo.write('both', 'b\n')
  repo.git('add', 'both')
  // The file now has three texts: "a" in the commit, "b" in the index, and "b", "c" on disk.
  // Staged is +1 -1 from the first to the second, unstaged +1 -0 from the second to the third.
  repo.write('both', 'b\nc\n')
  unlinkSync(join(cwd, 'gone'))
  expect(await summarize()).toEqual({
    staged: ['both modified +1 -1', 'old > new renamed +0 -0'],
    unstaged: ['both modified +1 -0', 'gone deleted +0 -1', 'new modified +1 -0'],
  })
  repo.git('add', 'new')
  // Only the new path is passed, yet the old text must come from the path before the rename.
  expect(await readWorktreeFile({ cwd, path: 'new', staged: true })).toEqual({
    oldText: 'a\nb\nc\nd\n',
    newText: 'a\nb\nc\nd\ne\n',
  })
  // The new text has as many changed lines as the old one, so the key can't be based on their number.
  const keyOf = async () =>
    (await readWorktree({ cwd }))!.unstaged.find(({ path }) => path === 'both')?.contentKey
  const before = await keyOf()
  repo.write('both', 'b\nd\n')
  expect(await keyOf()).not.toBe(before)
})

test('reads texts as git compares them: line ends, links, types, binary and empty files', async () => {
  // With this attribute git stores the file with plain line feeds and writes CRLF to the disk.
  // Both sides must be read in the stored form, or each line would look changed.
  repo.write('.gitattributes', 'crlf text eol=crlf\n')
  repo.write('crlf', 'a\r\nb\r\n')
  // The zero byte makes git treat the file as binary. Such files have null on both sides, unlike
  // the empty file, whose text is an empty string.
  repo.write('data', new Uint8Array([1, 0, 2]))
  repo.write('latin', new Uint8Array([0xfc, 10]))
  repo.write('empty', '')
  repo.write('type', 'text\n')
  symlinkSync('crlf', join(cwd, 'link'))
  const first = repo.commit('first')
  repo.write('crlf', 'a\r\nc\r\n')
  repo.write('data', new Uint8Array([1, 0, 3]))
  unlinkSync(join(cwd, 'link'))
  // The text of a link is the path it points to, without a line break, and not the content of that
  // file.
  symlinkSync('data', join(cwd, 'link'))
  unlinkSync(join(cwd, 'type'))
  symlinkSync('crlf', join(cwd, 'type'))
  const ofDisk = (path: string) => readWorktreeFile({ cwd, path, staged: false })
  expect(await ofDisk('crlf')).toEqual({ oldText: 'a\nb\n', newText: 'a\nc\n' })
  expect(await ofDisk('data')).toEqual({ oldText: null, newText: null })
  expect(await ofDisk('link')).toEqual({ oldText: 'crlf', newText: 'data' })
  expect(await ofDisk('type')).toEqual({ oldText: 'text\n', newText: 'crlf' })
  // The first commit has no parent, so the old text of its files is null.
  const ofFirst = (path: string) => readCommitFile({ cwd, sha: first, path, previousPath: null })
  expect(await ofFirst('latin')).toEqual({ oldText: null, newText: 'ü\n' })
  expect(await ofFirst('empty')).toEqual({ oldText: null, newText: '' })
})

test('reads texts in older encodings: named by the repository, told by their letters, converted since', async () => {
  // Takes bytes as hex, since a string would be written as UTF-8, and adds a line break (0a).
  const write = (path: string, hex: string) => repo.write(path, Buffer.from(`${hex}0a`, 'hex'))
  repo.write('.gitattributes', 'named encoding=cp866\n')
  write('named', 'a4a0') // "да" in the encoding of old terminals. Elsewhere, "¤ "
  write('told', 'cff0e8e2e5f2') // "Привет" in windows-1251
  write('accents', '6e61ef76652072e973756de9') // "naïve résumé" in windows-1252, which could also be Polish
  write('pasted', '5ac3bc72696368204bc3b66c6e20e9') // "Zürich Köln é", but only its last letter is in windows-1252
  const first = repo.commit('first')
  // From here on the file is UTF-8. The diff of the second commit must decode each side by itself,
  // or one of them would be garbled.
  repo.write('told', 'Привет, мир\n')
  const second = repo.commit('second')
  const ofCommit = (sha: string, path: string) => readCommitFile({ cwd, sha, path, previousPath: null })
  expect(await ofCommit(first, 'named')).toEqual({ oldText: null, newText: 'да\n' })
  expect(await ofCommit(first, 'accents')).toEqual({ oldText: null, newText: 'naïve résumé\n' })
  // One stray byte must not change the encoding of the whole file: the valid UTF-8 stays, and only
  // that byte becomes the replacement character.
  expect(await ofCommit(first, 'pasted')).toEqual({ oldText: null, newText: 'Zürich Köln \ufffd\n' })
  expect(await ofCommit(second, 'told')).toEqual({ oldText: 'Привет\n', newText: 'Привет, мир\n' })
  const { commits, lines } = await readBlame({ cwd, path: 'told', rev: first, ignoreWhitespace: false })
  expect([lines[0]!.text, Object.values(commits)[0]!.summary]).toEqual(['Привет', 'first'])
})

test('reads conflicts and the operation that stopped at them', async () => {
  repo.write('file', 'base\n')
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'other')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  // Both branches now change the same line of `base`, so merging or rebasing one onto the other
  // has to stop.
  repo.write('file', 'ours\n')
  repo.commit('ours')
  const repository = await requireRepository(cwd)
  // Kept from before the merge on purpose, as an outdated status to pass to `summarizeStatus`
  // below.
  const before = await readGitStatus(repository, 'normal')
  expect(() => repo.git('merge', 'other')).toThrow('merge')
  expect((await summarize()).unstaged).toEqual([expect.stringContaining('file bothModified')])
  // The summary has to show the merge even if the given status was read before the merge began.
  for (const summary of [
    (await readRepoSnapshot({ cwd, limit: 5 }))!.summary,
    await summarizeStatus(repository, before),
  ])
    expect(summary.operation).toEqual({ kind: 'merge', onto: 'other', conflictedPaths: ['file'] })
  const { oldText, newText } = await readWorktreeFile({ cwd, path: 'file', staged: false })
  // In a conflict the old text is our side, and the new one is the file on disk with git's
  // conflict markers.
  expect([oldText, newText]).toEqual(['ours\n', expect.stringContaining('=======')])
  // Each operation is aborted before the next, as git refuses to start one while another is
  // unfinished. This also puts `main` back to its two commits.
  repo.git('merge', '--abort')
  expect(await rebaseBranch({ cwd, onto: 'other' })).toMatchObject({
    operation: { kind: 'rebase', headName: 'main', onto: 'other', step: 1, total: 1 },
  })
  repo.git('rebase', '--abort')
  // `main~1` is the commit that created the file. Reverting it would delete the file, which `ours`
  // has changed since, so this stops as well.
  expect(await revertCommit({ cwd, sha: 'main~1' })).toMatchObject({
    operation: { kind: 'revert', subject: 'base', conflictedPaths: ['file'] },
  })
})

test('reads a repository without commits, with a detached HEAD and from a subfolder; null outside of one', async () => {
  const read = async (at = cwd) => (await readRepoSnapshot({ cwd: at, limit: 2 }))!
  // The folder that holds the test's files is no repository, which gives null. A path that doesn't
  // exist is an error instead.
  expect(await read(repo.folder)).toBeNull()
  await expect(read(join(cwd, 'missing'))).rejects.toThrow('is gone')
  expect(await read()).toMatchObject({
    summary: { branch: 'main', headSha: null, dirty: false },
    recentCommits: [],
  })
  expect(await readCommitGraph({ cwd, mode: 'auto', branchRefs: [], limit: 300 })).toEqual({
    rows: [],
    branches: [],
  })
  repo.write('sub/file', 'a\n')
  repo.commit('first\n\nwith more to say')
  // Lies outside of `sub`, from where the snapshot is read next. A count of 1 shows that the whole
  // repository is covered, not just the subfolder.
  repo.write('top', 'a\n')
  repo.git('checkout', '-q', '--detach')
  const { summary, recentCommits, branches } = await read(join(cwd, 'sub'))
  expect(summary).toMatchObject({ branch: null, detached: true, unstagedCount: 1, rootPath: cwd })
  expect(recentCommits).toMatchObject([
    { subject: 'first', message: 'first\n\nwith more to say', head: true },
  ])
  // The detached HEAD is on the same commit as `main`, but the branch still doesn't count as
  // current.
  expect(branches).toMatchObject([{ name: 'refs/heads/main', shortName: 'main', current: false }])
})

test('a ref or path that looks like an option is not taken as one', async () => {
  repo.write('file', 'a\n')
  const sha = repo.commit('first')
  // As an option, this would make git write its output to that file. The last line of the test
  // checks that the file was never made, whatever the calls returned.
  const evil = `--output=${join(repo.folder, 'written')}`
  expect(await readRefDiff({ cwd, base: evil, head: 'main', mergeBase: false })).toBeNull()
  await expect(readCommitDiff({ cwd, sha: evil })).rejects.toThrow('There is no commit')
  await expect(readCommitFile({ cwd, sha, path: evil, previousPath: null })).resolves.toBeDefined()
  expect(existsSync(join(repo.folder, 'written'))).toBe(false)
})

test("a file's history continues under its old name, page by page", async () => {
  repo.write('old', 'a\nb\nc\n')
  repo.commit('made')
  // Together with `made` and `moved`, these 49 commits make 51, one more than a page of 50. The
  // first page thus ends with the commit `0`, and `made` is left for the second.
  for (let n = 0; n < 49; n++) {
    repo.write('old', `a\nb\nc\n${n}\n`)
    repo.commit(`${n}`)
  }
  repo.git('mv', 'old', 'new')
  repo.commit('moved')
  const first = await readFileHistory({ cwd, path: 'new', cursor: null })
  expect(first.entries[0]).toMatchObject({ changeKind: 'renamed', path: 'new', previousPath: 'old' })
  expect([first.entries.length, first.hasMore]).toEqual([50, true])
  // The path is still the new name, although the remaining entry dates from the old one.
  const second = await readFileHistory({ cwd, path: 'new', cursor: first.nextCursor })
  expect(second).toMatchObject({
    entries: [{ subject: 'made', path: 'old' }],
    nextCursor: null,
    hasMore: false,
  })
})

test("a file's history has merges that resolved a conflict in it, but not those that took one side", async () => {
  repo.write('file', 'base\n')
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'side')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  // `main` hasn't moved since `side` began, so git would only fast-forward without `--no-ff`. The
  // merge takes the file as it is in `side`, and so must be missing from the history.
  repo.git('merge', '-q', '--no-ff', '-m', 'taken', 'side')
  repo.write('file', 'ours\n')
  repo.commit('ours')
  repo.git('checkout', '-q', 'side')
  repo.write('file', 'theirs again\n')
  repo.commit('theirs again')
  repo.git('checkout', '-q', 'main')
  expect(() => repo.git('merge', '-q', 'side')).toThrow('merge')
  repo.write('file', 'both\n')
  // Committing during the stopped merge completes it. The text differs from both parents, which is
  // why this merge belongs to the history.
  repo.commit('settled')
  const { entries } = await readFileHistory({ cwd, path: 'file', cursor: null })
  // Sorted because the order of commits from parallel branches isn't what matters here. Only the
  // newest entry has a fixed place, checked below.
  expect(entries.map(({ subject }) => subject).toSorted()).toEqual(
    ['base', 'ours', 'settled', 'theirs', 'theirs again'].toSorted(),
  )
  expect(entries[0]).toMatchObject({ subject: 'settled', changeKind: 'modified', path: 'file' })
})

test('lanes of the graph split and join with the commits', async () => {
  repo.commit('base')
  repo.git('checkout', '-q', '-b', 'side')
  repo.commit('side')
  repo.git('checkout', '-q', 'main')
  repo.commit('main')
  repo.git('merge', '-q', '--no-ff', '-m', 'merge', 'side')
  repo.git('tag', 'v1')
  const { rows } = await readCommitGraph({ cwd, mode: 'auto', branchRefs: [], limit: 300 })
  const told = rows.map(({ commit, laneIndex, laneCount, connectors, branchBadges }) => ({
    commit: commit.subject,
    lanes: `${laneIndex}/${laneCount}`,
    lines: connectors.map(({ key }) => key).toSorted(),
    badges: branchBadges.map(({ label }) => label),
  }))
  // The merge opens column 0 and passes it on to its first parent, `main`. The second parent,
  // `side`, gets column 1. Nothing comes from the top, as no row above leads here. The two rows in
  // between aren't checked.
  expect(told[0]).toEqual({
    commit: 'merge',
    lanes: '0/2',
    lines: ['0middle-0bottom', '0middle-1bottom'],
    badges: ['main', 'v1'],
  })
  // Both lanes wait for `base` and end in its column 0. Column 1 still counts in this row, hence
  // 0/2.
  expect(told[3]).toEqual({
    commit: 'base',
    lanes: '0/2',
    lines: ['0top-0middle', '1top-0middle'],
    badges: [],
  })
})

test('reads tags and stashes', async () => {
  repo.write('file', 'a\n')
  const sha = repo.commit('first')
  repo.git('tag', 'plain')
  repo.git('tag', '-a', '-m', 'Known: good', 'told')
  // The annotated tag is an object of its own, but its target must be the sha of the commit, as
  // for the plain one.
  expect(await listTags({ cwd })).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ name: 'plain', annotated: false, targetSha: sha }),
      expect.objectContaining({ name: 'told', annotated: true, targetSha: sha, subject: 'Known: good' }),
    ]),
  )
  // Each stash resets the file to "a", so the next round has a change to stash again. Git puts the
  // branch and a colon before the message, so the colon inside of it must not be taken for that
  // one. The newest stash comes first.
  for (const text of ['b\n', 'c\n']) {
    repo.write('file', text)
    repo.git('stash', 'push', '-q', '-m', `keep: ${text.trim()}`)
  }
  expect(await listStashes({ cwd })).toMatchObject([
    { message: 'keep: c', branchName: 'main' },
    { message: 'keep: b', branchName: 'main' },
  ])
})

test('shows no ignored file, and none of git’s own records', async () => {
  repo.write('.gitignore', '.env\n')
  for (const path of ['.env', 'new']) repo.write(path, 'text')
  // Tries both ways to a file's text: its content, then the first line of its blame. The result is
  // undefined only if neither reveals anything. `new` is untracked too, but not ignored, and shows
  // that the helper does find texts.
  const show = async (path: string) =>
    (await readWorktreeFile({ cwd, path, staged: false })).newText ??
    (await readBlame({ cwd, path, rev: null, ignoreWhitespace: false })).lines[0]?.text
  const shown = await Promise.all(['.env', '.git/config', './.git/config', 'new'].map(show))
  expect(shown).toEqual([undefined, undefined, undefined, 'text'])
})

test('counts the lines of long new files, and shows no file outside of the repository', async () => {
  // 15 bytes a line make 4.5 MB, and the count must still be exact rather than cut off or
  // estimated.
  repo.write('long.txt', 'a line of text\n'.repeat(300_000))
  const { unstaged } = (await readWorktree({ cwd: repo.cwd }))!
  expect(unstaged.find(({ path }) => path === 'long.txt')?.additions).toBe(300_000)
  // Climbs out of the repository with relative steps. The call has to fail with an error instead
  // of returning null texts.
  const outside = { cwd: repo.cwd, path: '../../../../../../etc/passwd', staged: false }
  await expect(readWorktreeFile(outside)).rejects.toThrow('outside')
})
