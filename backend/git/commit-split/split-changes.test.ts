/*
 * Runs the split of uncommitted changes against real git in a repository that is set up anew for
 * each test. `captureChanges` gives the `base` and `sha` that everything else works from,
 * `readSplitChanges` turns them into chunks, and a plan assigns chunk ids to commits for
 * `applySplit`. The `createdShas` it returns are passed back in to continue a stopped series, or
 * to `undoSplit` to take it back. `undoSplit` also needs the result of `captureStaged`, which has
 * to be taken before the series starts. Several tests install hooks, which make commits fail or
 * change the repository in the middle of a series.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { applySplit, captureStaged, findCreatedCommits, undoSplit } from './apply-split.ts'
import { checkSplit } from './check-split.ts'
import { holdCaptured } from './held-states.ts'
import { captureChanges, readSplitChanges } from './split-changes.ts'
import { TestRepository } from '../test-repository.ts'

let repo: TestRepository
beforeEach(() => (repo = new TestRepository()))
afterEach(() => repo.remove())

/**
 * `edit` gets each line with its line break and its number from 1. Returning an empty string
 * deletes the line, and returning more text after it inserts lines.
 */
const lines = (edit: (line: string, number: number) => string = line => line) =>
  Array.from({ length: 30 }, (_, i) => edit(`line ${i + 1}\n`, i + 1)).join('')

/**
 * Makes changes of every kind: two edits in one file, a new file, a deleted one, a moved one and one without a last line break.
 */
async function change() {
  repo.write('a.txt', lines())
  repo.write('gone.txt', 'old\n')
  repo.write('from.txt', lines())
  // Without a last line break, appending `three` also rewrites the line `two`, so git reports one
  // hunk that replaces a line with two.
  repo.write('end.txt', 'one\ntwo')
  const base = repo.commit('First')
  repo.write(
    'a.txt',
    lines((line, n) => (n === 3 ? '' : n === 10 ? `${line}added é\n` : n === 25 ? 'LINE 25\n' : line)),
  )
  repo.write('new.txt', 'new\n')
  // `git rm` and `git mv` stage their changes, while the other edits stay unstaged. The tests rely
  // on this mix to see whether the index is restored.
  repo.git('rm', '-q', 'gone.txt')
  repo.git('mv', 'from.txt', 'to.txt')
  repo.write('end.txt', 'one\ntwo\nthree')
  return { cwd: repo.cwd, ...(await captureChanges({ cwd: repo.cwd })), base }
}

test('parts of a file go into different commits, which together give the captured state', async () => {
  const source = await change()
  const before = repo.git('status', '--porcelain')
  const { chunks } = await readSplitChanges(source)
  const idsOf = (path: string) => chunks.filter(chunk => chunk.path === path).map(({ id }) => id)
  const [cut, added, edited] = idsOf('a.txt')
  // Three hunks of `a.txt`, one of `end.txt`, and one whole-file chunk each for the new, the
  // deleted and the moved file make seven.
  expect([chunks.length, idsOf('a.txt').length]).toEqual([7, 3])
  const commits = [
    { message: 'Last', chunkIds: [edited!, ...idsOf('new.txt')] },
    { message: 'Middle', chunkIds: [added!, ...idsOf('to.txt'), ...idsOf('end.txt')] },
    { message: 'Rest\n\nWith a body.', chunkIds: [cut!, ...idsOf('gone.txt')] },
  ]
  const staged = await captureStaged(source)
  const apply = { ...source, commits, createdShas: [], noVerify: false }
  const { createdShas, error } = await applySplit(apply)
  expect([createdShas.length, error]).toEqual([3, null])
  const [first, second, last] = createdShas
  expect(repo.git('show', `${first}:a.txt`)).toBe(lines((line, n) => (n === 25 ? 'LINE 25\n' : line)))
  expect(repo.git('show', `${second}:a.txt`)).toContain('line 3\nline 4')
  // An empty diff proves that the three commits add up to exactly the captured state.
  expect(repo.git('diff', last!, source.sha)).toBe('')
  expect(repo.git('status', '--porcelain')).toBe('')
  expect(repo.git('log', '-1', '--format=%b').trim()).toBe('With a body.')

  await undoSplit({ cwd: repo.cwd, base: source.base, createdShas, staged })
  expect(repo.git('rev-parse', 'HEAD').trim()).toBe(source.base)
  expect(repo.git('status', '--porcelain')).toBe(before)
  expect(existsSync(join(repo.cwd, 'gone.txt'))).toBe(false)
})

test('captured commits survive garbage collection until the plan is dropped', async () => {
  const { cwd, sha } = await change()
  // `--prune=now` removes the grace period for unreachable objects. Otherwise the commit would
  // survive because it is recent, and the test would prove nothing.
  const clear = () => repo.git('gc', '--quiet', '--prune=now')
  await holdCaptured({ cwd, shas: [sha] })
  clear()
  expect(repo.git('cat-file', '-t', sha).trim()).toBe('commit')
  // An empty list releases every pack this checkout held, so the next collection deletes the
  // commit.
  await holdCaptured({ cwd, shas: [] })
  clear()
  expect(() => repo.git('cat-file', '-t', sha)).toThrow('could not get object info')
})

test('later edits stay uncommitted, and a refused commit leaves the earlier ones', async () => {
  const source = await change()
  const { chunks } = await readSplitChanges(source)
  // Written after the capture, so this text is in no chunk. The split has to commit the captured
  // content and leave the file on disk alone.
  repo.write('a.txt', 'edited since\n')
  expect(await checkSplit(source)).toEqual({ headMoved: false, worktreeChanged: true })
  const hook = join(repo.cwd, '.git/hooks/commit-msg')
  writeFileSync(hook, '#!/bin/sh\ngrep -q bad "$1" && echo "No bad words" && exit 1\nexit 0\n', {
    mode: 0o755,
  })
  const ids = chunks.map(({ id }) => id)
  const commits = [
    { message: 'Good', chunkIds: ids.slice(0, 4) },
    { message: 'bad', chunkIds: ids.slice(4) },
  ]
  const failed = await applySplit({ ...source, commits, createdShas: [], noVerify: false })
  expect(failed).toMatchObject({
    createdShas: [expect.any(String)],
    error: expect.stringContaining('No bad words'),
  })
  expect(readFileSync(join(repo.cwd, 'a.txt'), 'utf8')).toBe('edited since\n')
  // Passing the first commit's id continues the series after it. `noVerify` skips the `commit-msg`
  // hook that refused the second message.
  const again = await applySplit({ ...source, commits, createdShas: failed.createdShas, noVerify: true })
  expect(again).toMatchObject({ createdShas: [failed.createdShas[0], expect.any(String)], error: null })
  // Untrimmed, the line starts with a space, which means an unstaged edit. A staged one would keep
  // two spaces before the name and fail here.
  expect(repo.git('status', '--porcelain').trim()).toBe('M a.txt')
  // Without the created ids, the series would have to start at `base`, but HEAD is already two
  // commits further.
  await expect(applySplit({ ...source, commits, createdShas: [], noVerify: true })).rejects.toThrow(
    'HEAD moved',
  )
})

/**
 * Git ignores hooks that aren't executable, hence the mode.
 */
const hook = (name: string, script: string) =>
  writeFileSync(join(repo.cwd, '.git/hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
/** Plans two commits. The first has all changes of the named files, the second the rest. */
async function planSteps(source: Awaited<ReturnType<typeof change>>, ...first: string[]) {
  const { chunks } = await readSplitChanges(source)
  const isFirst = ({ path }: { path: string }) => first.includes(path)
  const steps = [chunks.filter(isFirst), chunks.filter(chunk => !isFirst(chunk))]
  const commits = steps.map((step, i) => ({ message: `Step ${i}`, chunkIds: step.map(({ id }) => id) }))
  return { ...source, commits, createdShas: [], noVerify: false }
}

test('the index matches before post-commit hooks run, and a refused commit leaves the staged files', async () => {
  const apply = await planSteps(await change(), 'a.txt', 'gone.txt')
  const before = repo.git('status', '--porcelain')
  // Git passes hooks the index of the running commit in `GIT_INDEX_FILE`. Without the variable,
  // the command reads the repository's own index.
  const tell = 'env -u GIT_INDEX_FILE git diff --cached --name-only'
  hook('post-commit', `sleep 1; ${tell} >> .git/left`)
  hook('pre-commit', `${tell} > .git/early; exit 1`)
  expect(await applySplit(apply)).toMatchObject({ createdShas: [] })
  expect(repo.git('status', '--porcelain')).toBe(before)
  // While the pre-commit hook runs, git's own index still has exactly what the person staged.
  expect(readFileSync(join(repo.cwd, '.git/early'), 'utf8')).toBe('gone.txt\nto.txt\n')
  // `noVerify` skips the `pre-commit` hook, but `post-commit` still runs after both commits and
  // appends to the same file. The second run has to add nothing.
  expect(await applySplit({ ...apply, noVerify: true })).toMatchObject({ error: null })
  // The moved file was staged before the split, and belongs to the second commit. So it is still staged after the first.
  expect(readFileSync(join(repo.cwd, '.git/left'), 'utf8')).toBe('to.txt\n')
})

test('files that are only in the index are restored after a failed series and after an undo', async () => {
  repo.write('.gitignore', 'made/\nkept.txt\n')
  repo.write('kept.txt', 'kept\n')
  repo.write('a.txt', 'one\n')
  repo.git('add', '--force', 'kept.txt')
  repo.commit('First')
  repo.write('made/forced.txt', 'forced\n')
  repo.git('add', '--force', 'made/forced.txt')
  // `kept.txt` leaves the index but stays on disk, where it is ignored. `made/forced.txt` is the
  // reverse case: ignored, but staged by force.
  repo.git('rm', '--quiet', '--cached', 'kept.txt')
  repo.write('a.txt', 'staged\n')
  repo.git('add', 'a.txt')
  // `a.txt` now differs between HEAD, the index and the disk. The split commits the version on
  // disk, so only `staged` can bring back the middle one.
  repo.write('a.txt', 'edited on\n')
  const before = repo.git('status', '--porcelain')
  const source = { cwd: repo.cwd, ...(await captureChanges({ cwd: repo.cwd })) }
  const apply = await planSteps(source, 'a.txt')
  const staged = await captureStaged(source)
  // Accepts only the first message, so the series stops after one commit.
  hook('commit-msg', 'grep -q "Step 0" "$1"')
  const { createdShas } = await applySplit(apply)
  expect(createdShas.length).toBe(1)
  expect(repo.git('status', '--porcelain')).toBe('D  kept.txt\nA  made/forced.txt\n')
  await undoSplit({ ...source, createdShas, staged })
  expect(repo.git('status', '--porcelain')).toBe(before)
  expect(repo.git('show', ':a.txt')).toBe('staged\n')
})

test('a commit or checkout made during a hook is kept, and the series ends', async () => {
  const source = await change()
  // Points at the same commit as the current branch, so a later switch to it changes the branch
  // but no files.
  repo.git('branch', 'other')
  const apply = await planSteps(source, 'a.txt')
  const staged = await captureStaged(source)
  // During the first commit, the hook commits another file by its path, as agents do.
  hook(
    'pre-commit',
    'test -e .git/once && exit 0; touch .git/once; unset GIT_INDEX_FILE; git commit -qm Theirs -- end.txt',
  )
  // The hook's own commit triggers the hook again, and `.git/once` ends that recursion. HEAD has
  // moved by the time the planned commit is due, so that one isn't created.
  const { createdShas, error } = await applySplit(apply)
  expect([createdShas, error]).toEqual([[], expect.any(String)])
  expect(repo.git('show', '--format=%s', '--name-only')).toBe('Theirs\n\nend.txt\n')
  expect(repo.git('diff', '--cached', '--name-only')).toBe('gone.txt\nto.txt\n')

  // Takes back the foreign commit but keeps the index. `.git/once` still exists, so the
  // `pre-commit` hook now lets commits pass.
  repo.git('reset', '--quiet', '--soft', source.base)
  hook('post-commit', 'git symbolic-ref HEAD refs/heads/other')
  const moved = await applySplit(apply)
  expect(moved.error).toContain('checked out meanwhile')
  await expect(undoSplit({ ...source, createdShas: moved.createdShas, staged })).rejects.toThrow(
    'Something was committed since',
  )
})

test('changes that a hook makes to a commit are kept, or the series ends', async () => {
  const source = await change()
  const { chunks } = await readSplitChanges(source)
  const idsOf = (...paths: string[]) => chunks.filter(({ path }) => paths.includes(path)).map(({ id }) => id)
  // Acts only on the commit that contains `new.txt`. It also adds `end.txt`, which the plan has in
  // the third commit, so that step no longer fits.
  writeFileSync(
    join(repo.cwd, '.git/hooks/pre-commit'),
    '#!/bin/sh\ngit diff --cached --name-only | grep -q new.txt || exit 0\necho tidy > new.txt; echo tidy >> end.txt; git add new.txt end.txt\n',
    { mode: 0o755 },
  )
  const [a, b, c] = [idsOf('new.txt'), idsOf('a.txt'), idsOf('end.txt')]
  const commits = [a, b, c].map((chunkIds, i) => ({ message: `Step ${i} \n\nWhy.`, chunkIds }))
  const apply = { ...source, commits, createdShas: [], noVerify: false }
  const { createdShas, error } = await applySplit(apply)
  expect([createdShas.length, error]).toEqual([2, expect.stringContaining('A hook changed end.txt')])
  expect(repo.git('show', 'HEAD:new.txt')).toBe('tidy\n')
  expect(await applySplit({ ...apply, createdShas })).toEqual({ createdShas, error })
  // After a crash, the record of created commits is missing. They are found by their content.
  expect(await findCreatedCommits(apply)).toEqual(createdShas)
  // The first planned commit now holds the changes of `a.txt`, but the first one made changed
  // `new.txt`. The search finds nothing, although the later steps are the same.
  const others = { ...apply, commits: [{ ...commits[0]!, chunkIds: b }, ...commits.slice(1)] }
  expect(await findCreatedCommits(others)).toEqual([])
})

test('a file whose name is no UTF-8 stays uncommitted, and lines that look like a patch are text', async () => {
  repo.write('a.txt', 'one\n')
  repo.commit('First')
  // A carriage return is no line break for git, so this is one changed line. `HUNK` accepts a
  // header only at the start or after `\n`, and thus skips the one in the text.
  repo.write('a.txt', 'two\rdiff --git x\r@@ -1 +1 @@\n')
  // The byte 0xE9 alone is invalid UTF-8 and is decoded as U+FFFD, which `isText` looks for.
  writeFileSync(Buffer.concat([Buffer.from(`${repo.cwd}/caf`), Buffer.from([0xe9])]), 'x')
  const source = { cwd: repo.cwd, ...(await captureChanges({ cwd: repo.cwd })) }
  const { chunks, files } = await readSplitChanges(source)
  expect([files.length, chunks.length]).toEqual([1, 1])
})

test('nested repositories are left out, and a merge has to be finished first', async () => {
  const source = await change()
  execFileSync('git', ['clone', '-q', repo.cwd, join(repo.cwd, 'inner')])
  const { base, sha } = await captureChanges({ cwd: repo.cwd })
  const { files } = await readSplitChanges({ cwd: repo.cwd, base, sha })
  // The five are the edited `a.txt` and `end.txt`, the new, the deleted and the moved file. A move
  // counts once.
  expect([files.length, files.some(({ path }) => path.startsWith('inner'))]).toEqual([5, false])
  // Git marks an unfinished merge with this file. There are no conflicts, so the refusal comes
  // from the check for a running operation.
  writeFileSync(join(repo.cwd, '.git/MERGE_HEAD'), `${source.base}\n`)
  await expect(captureChanges({ cwd: repo.cwd })).rejects.toThrow('A merge or another operation')
})
