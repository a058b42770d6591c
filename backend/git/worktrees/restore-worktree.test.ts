/*
 * Checks where work can continue after its worktree and branch were removed. `leave` makes one
 * commit, lets the test spread it to other refs, removes the worktree and returns what
 * `findWorkPlace` needs. Depending on the refs that remain, the answer is the restored branch, a
 * commit for a new start, or null.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestRepository } from '../test-repository.ts'
import { noteArrived } from './arrival.ts'
import { removeWorktree } from './remove-worktree.ts'
import { findWorkPlace } from './restore-worktree.ts'
import { addWorktree } from './worktrees.ts'

let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
  repo.write('file', 'a\n')
  repo.commit('first')
})
afterEach(() => repo.remove())

const idOf = (name: string) => repo.git('rev-parse', name).trim()
/** Creates a worktree with a commit, passes its branch to `spread`, which may push or merge it, and removes the worktree. */
async function leave(spread: (branch: string) => void, onlyIfSaved = true) {
  const { path, branch } = await addWorktree({
    cwd,
    parent: join(repo.folder, 'trees'),
    name: 'fix',
    start: null,
  })
  writeFileSync(join(path, 'file'), 'b\n')
  repo.git('-C', path, 'commit', '-qam', 'fix')
  const head = idOf(branch!)
  spread(branch!)
  // With `onlyIfSaved`, this also shows that `spread` has put the work where the removal finds it.
  // Otherwise `kept` would hold a reason.
  expect(await removeWorktree({ cwd, path, onlyIfSaved, targetBranch: 'main' })).toMatchObject({
    kept: null,
    branch,
    head,
  })
  return { work: { cwd, branch, head, target: 'main' }, head }
}

test('a thread whose worktree was removed continues at the newest commit of its open pull request', async () => {
  const { work } = await leave(branch => {
    repo.git('switch', '-q', '--detach', branch)
    // Committed on a detached HEAD, so the remote branch is one commit ahead of the local one. The
    // restored branch must be at that commit, not at `head`.
    repo.git('update-ref', `refs/remotes/origin/${branch}`, repo.commit("a reviewer's commit"))
    repo.git('switch', '-q', 'main')
  })
  repo.git('remote', 'add', 'origin', cwd)
  expect(await findWorkPlace(work)).toEqual({ branch: 'velmora/fix', start: null, isAway: false })
  expect(idOf('velmora/fix')).toBe(idOf('refs/remotes/origin/velmora/fix'))
})

test('a thread continues from its pull request after the branch was deleted at the remote', async () => {
  const { head, work } = await leave(branch => repo.git('update-ref', 'refs/orvo/pull/3', branch), false)
  expect(await findWorkPlace(work)).toMatchObject({ branch: 'velmora/fix' })
  expect(idOf('velmora/fix')).toBe(head)
})

test('a thread with merged commits continues at the newest commit of the target branch, even before a pull', async () => {
  const { head, work } = await leave(branch => {
    repo.git('merge', '-q', '--squash', branch)
    repo.git('update-ref', 'refs/remotes/origin/main', repo.commit('squashed'))
    // Takes the local main back behind the squashed commit, which only origin/main has then, as
    // after a fetch without a pull.
    repo.git('reset', '-q', '--hard', 'HEAD~1')
  })
  const merged = idOf('refs/remotes/origin/main')
  expect(await findWorkPlace(work)).toEqual({ branch: null, start: merged, isAway: false })
  const { base, path } = await addWorktree({
    cwd,
    parent: join(repo.folder, 'trees'),
    name: 'next',
    start: 'main',
    commit: merged,
  })
  expect([base, repo.git('-C', path, 'rev-parse', 'HEAD').trim()]).toEqual(['main', merged])

  // The merge is now only at the forge, and wasn't fetched.
  repo.git('update-ref', '-d', 'refs/remotes/origin/main')
  // The worktree's branch was deleted, so this ref keeps the old commit findable, while
  // `noteArrived` records that it was merged.
  repo.git('update-ref', 'refs/orvo/pull/3', head)
  await noteArrived({ cwd, head, branch: 'main' })
  expect(await findWorkPlace(work)).toMatchObject({ isAway: true })
})

test("a thread can't continue from commits that the person has deleted", async () => {
  const { work } = await leave(branch => repo.git('tag', 'kept', branch))
  // The tag let the removal pass. The commit object isn't pruned here, so what counts is that no
  // ref leads to it any more.
  repo.git('tag', '-d', 'kept')
  expect(await findWorkPlace(work)).toBeNull()
})
