/*
 * Runs changing commands against a real repository, makes git fail while it writes, and compares
 * what is there before and after. The set-up commits a few files and half of a filter, `change`
 * prepares work that touches them, and `breakFilter` or `loseText` then causes the failure. The
 * breaking has to come after the fixtures are built, because git writes files through the same
 * filter and objects. `readState` gives the picture that has to be equal on both sides, except
 * where an agent has written meanwhile.
 */
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { listStashes } from './refs.ts'
import { TestRepository } from './test-repository.ts'
import { gitChanges } from './watch/git-changes.ts'

let repo: TestRepository
let cwd: string
beforeEach(async () => {
  repo = new TestRepository()
  cwd = repo.cwd
  await repo.trust()
  // Git lists the filtered files last, so it has written the others when the filter fails.
  repo.write('.git/info/attributes', 'z* filter=large\n')
  // Only the clean side is set, so git writes the `z` files unchanged until `breakFilter` adds a
  // smudge side.
  repo.git('config', 'filter.large.clean', 'cat')
  for (const name of ['edited', 'deep/edited', 'deleted/file', 'notes', 'z-large']) repo.write(name, 'a\n')
  repo.commit('first')
})
afterEach(() => repo.remove())

/**
 * Folders are listed with `false` in place of a text, so an empty folder left behind counts as a
 * difference too. `kept` does the same for a `kept-files-` folder that wasn't deleted.
 */
const readState = () => ({
  files: readdirSync(cwd, { recursive: true, encoding: 'utf8' })
    .filter(path => !path.startsWith('.git'))
    .toSorted()
    .map(path => [path, statSync(join(cwd, path)).isFile() && readFileSync(join(cwd, path), 'utf8')]),
  refs: repo.git('for-each-ref') + readFileSync(join(cwd, '.git/HEAD'), 'utf8'),
  status: repo.git('status', '--porcelain'),
  kept: readdirSync(join(cwd, '.git')).filter(name => name.startsWith('kept-files')),
})
/**
 * Covers edited, new, deleted and filtered files. `z-large` gets a text of its own: `loseText` can
 * then remove its object without harming the files with `b`, and `grep -v b` lets it through but
 * not `z-new`.
 */
const change = () => {
  for (const name of ['edited', 'deep/edited', 'new/file', 'z-new']) repo.write(name, 'b\n')
  repo.write('z-large', 'c\n')
  repo.git('rm', '-qr', 'deleted')
}
/** Fails like Git LFS without a network. */
const breakFilter = () => {
  repo.git('config', 'filter.large.smudge', 'false')
  // Without this, git would take the unfiltered text when the filter fails, and go on.
  repo.git('config', 'filter.large.required', 'true')
}
/** Takes away the text of a file that is to be written. Git then leaves out the file, as in a read-only folder. */
const loseText = () => {
  // A loose object lies in a folder named by the first two characters of its id. The branch
  // `other` must exist by now.
  const id = repo.git('rev-parse', 'other:z-large').trim()
  rmSync(join(cwd, '.git/objects', id.slice(0, 2), id.slice(2)))
}

test.each([
  [
    'a filter fails',
    breakFilter,
    ['checkout', 'merge', 'pick', 'revert', 'rebase'],
    'Nothing was changed: z-large: smudge filter large failed',
  ],
  // `git switch` reports success then.
  ['a file cannot be written', loseText, ['checkout', 'track', 'merge'], 'unable to read'],
])('when %s, nothing is left of a command that had begun to write', async (_, breakNow, names, reason) => {
  // Marks the starting commit, whose tree and id are needed below.
  repo.git('branch', 'first')
  repo.git('switch', '-qc', 'other')
  change()
  repo.git('add', '--all')
  repo.git('commit', '-qm', 'change')
  repo.git('update-ref', 'refs/remotes/origin/theirs', 'other')
  repo.git('switch', '-qf', 'main')
  // The last commit but one takes back what the one before it did. When it is reverted, that has to be written again.
  const done = repo.git('commit-tree', '-p', 'first', '-m', 'done', 'other^{tree}').trim()
  // With the commit of `notes`, `main` becomes first, done, undone, notes, and `z-large` goes a,
  // c, a, a. Reverting `undone` therefore has to write c through the filter.
  const undone = repo.git('commit-tree', '-p', done, '-m', 'undone', 'first^{tree}').trim()
  repo.git('reset', '-q', '--hard', undone)
  // `other` leaves this file alone, so merging or rebasing meets no conflict and only the broken
  // write can stop it.
  repo.write('notes', 'b\n')
  repo.commit('notes')
  breakNow()
  const asked = { cwd, limit: 1 }
  const commands: Record<string, () => Promise<unknown>> = {
    checkout: () => gitChanges.checkoutReference({ ...asked, name: 'other', kind: 'local' }),
    track: () => gitChanges.checkoutReference({ ...asked, name: 'origin/theirs', kind: 'remote' }),
    merge: () => gitChanges.mergeBranch({ cwd, name: 'other', noFf: false }),
    pick: () => gitChanges.cherryPickCommit({ cwd, sha: 'other' }),
    revert: () => gitChanges.revertCommit({ cwd, sha: undone }),
    rebase: () => gitChanges.rebaseBranch({ cwd, onto: 'other' }),
  }
  // Read once for all commands: they run one after the other in the same repository, so each also
  // relies on the one before having left nothing.
  const before = readState()
  for (const name of names) {
    const failure = await commands[name]!().then(
      () => 'done',
      (error: Error) => error.message,
    )
    // A command that succeeds gives `done`, which lacks the reason and fails here. The name is
    // compared along so that the output tells which command it was.
    expect([name, failure, readState()]).toEqual([name, expect.stringContaining(reason), before])
  }
})

test('what an agent writes during a command that fails stays', async () => {
  repo.git('switch', '-qc', 'other')
  change()
  repo.commit('change')
  repo.git('switch', '-q', 'main')
  breakFilter()
  // Git runs this filter after it has written the other files. It plays the agent.
  repo.git('config', 'filter.large.smudge', 'echo mine >edited; echo mine >new/file; false')
  const checkout = gitChanges.checkoutReference({ cwd, name: 'other', kind: 'local', limit: 1 })
  await expect(checkout).rejects.toThrow('Nothing was changed')
  // `deep/edited`, `deleted/file` and the `z` files are back. The two others hold `mine`, which is
  // neither a nor b, so `takeBack` doesn't regard them as written by git.
  expect(repo.git('status', '--porcelain', '-uall')).toBe(' M edited\n?? new/file\n')
  // The status alone isn't enough, because git's own b would also show as modified.
  expect(readFileSync(join(cwd, 'edited'), 'utf8')).toBe('mine\n')
})

test('a stash that cannot be written whole is kept, and no file of it stays', async () => {
  change()
  const [stash] = await gitChanges.createStash({ cwd, message: null, includeUntracked: true })
  breakFilter()
  // Read after stashing, so the files are those of the commit and the refs include the stash.
  const before = readState()
  for (const run of [gitChanges.popStash, gitChanges.applyStash])
    await expect(run({ cwd, stashId: stash!.id })).rejects.toThrow('Nothing was changed')
  expect([readState(), await listStashes({ cwd })]).toEqual([before, [stash]])

  // The stash's new files are written last, when the others are there already.
  repo.git('config', 'filter.large.smudge', 'grep -v b')
  // `grep` exits with 1 when it prints no line: c of `z-large` passes, but b of `z-new` gives
  // nothing and fails.
  await expect(gitChanges.popStash({ cwd, stashId: stash!.id })).rejects.toThrow('Nothing was changed')
  expect(readState()).toEqual(before)
})

test.each([
  ['discarding changes', () => gitChanges.discardAll({ cwd })],
  ['stashing them', () => gitChanges.createStash({ cwd, message: null, includeUntracked: true })],
  ['a reset', () => gitChanges.resetBranch({ cwd, sha: 'HEAD', mode: 'hard', stashFirst: false })],
])('%s is all or nothing', async (_, run) => {
  // Nothing is committed here, so the edits, the staged deletion and the new files are themselves
  // what has to survive. Each command must turn `z-large` from c back into a, which needs the
  // broken filter.
  change()
  breakFilter()
  const before = readState()
  await expect(run()).rejects.toThrow('Nothing was changed')
  expect(readState()).toEqual(before)
})
