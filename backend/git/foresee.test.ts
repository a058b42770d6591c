/*
 * Runs foreseeChange on a real repository that is built anew before each test, and compares its
 * answers with what git itself then does. The helper foresee asks about four changes at once, so a
 * test can change the repository step by step and read the answers in a fixed order: switch to a
 * branch, switch to a commit, merge, rebase.
 */
import { join } from 'node:path'
import type { ForeseenChange } from '@shared/contract/git.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { foreseeChange } from './foresee.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.write('file', 'a\n')
  repo.write('notes', 'n\n')
  repo.commit('first')
  // The branch old stays at the first commit, while other and main each add one on top. They
  // change different files, so merging them gives no conflict.
  repo.git('branch', 'old')
  repo.git('checkout', '-qb', 'other')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  repo.write('notes', 'ours\n')
  repo.commit('ours')
})
afterEach(() => repo.remove())

const isForeseen = async (change: Omit<ForeseenChange, 'cwd'>) =>
  (await foreseeChange({ cwd: repo.cwd, ...change })) !== null
const foresee = () =>
  Promise.all([
    isForeseen({ by: 'switch', name: 'other' }),
    isForeseen({ by: 'switch', name: 'old', kind: 'commit' }),
    isForeseen({ by: 'merge', name: 'other' }),
    isForeseen({ by: 'rebase', name: 'other' }),
  ])

test('predicts what git would refuse, and changes nothing', async () => {
  expect(await foresee()).toEqual([true, true, true, true])
  // A new file that neither branch contains prevents nothing.
  repo.write('new', 'x\n')
  expect(await foresee()).toEqual([true, true, true, true])
  repo.write('file', 'half done\n')
  // Both commits of the second switch have the same content in "file", so git can keep the edit.
  // Going to other would replace it, and a rebase wants no uncommitted changes.
  expect(await foresee()).toEqual([false, true, false, false])
  repo.git('add', 'file')
  expect(await foresee()).toEqual([false, true, false, false])
  expect(repo.git('status', '--porcelain')).toBe('M  file\n?? new\n')
  for (const args of [
    ['switch', 'other'],
    ['merge', 'other'],
    ['rebase', 'other'],
  ])
    expect(() => repo.git(...args)).toThrow(/overwritten|uncommitted/)
  repo.git('switch', '-q', '--detach', 'old')
})

test('a cherry-pick is predicted from that commit alone, and is impossible when its change is there already', async () => {
  const pick = (name: string) => foreseeChange({ cwd: repo.cwd, by: 'cherryPick', name })
  // HEAD's own change is already in HEAD, so picking it gives null, not an empty list.
  expect([await pick('other'), await pick('HEAD')]).toEqual([{ conflicts: [] }, null])
  repo.write('file', 'ours\n')
  repo.commit('change it, too')
  expect(await pick('other')).toEqual({ conflicts: ['file'] })
  repo.write('file', 'half done\n')
  expect(await pick('other')).toBe(null)
  repo.git('stash')
  expect(await foreseeChange({ cwd: repo.cwd, by: 'stash', name: 'stash@{0}' })).toEqual({ conflicts: [] })
  repo.write('file', 'else\n')
  // The stash turned "ours" into "half done". HEAD now has "else" in that place, so the same stash
  // that applied before conflicts.
  repo.commit('once more')
  expect(await foreseeChange({ cwd: repo.cwd, by: 'stash', name: 'stash@{0}' })).toEqual({
    conflicts: ['file'],
  })
})

test('a bisect or a submodule at another commit prevents nothing', async () => {
  const parts = join(repo.cwd, 'parts')
  repo.git('clone', '-q', repo.cwd, parts)
  repo.git('add', 'parts')
  repo.commit('parts')
  repo.git('-C', parts, 'checkout', '-q', 'HEAD~1')
  repo.git('bisect', 'start')
  expect(repo.git('status', '--porcelain')).toBe(' M parts\n')
  expect(await foresee()).toEqual([true, true, true, true])
  // Git must agree with the prediction: these calls throw if it refuses.
  repo.git('rebase', '-q', 'other')
  repo.git('switch', '-q', 'other')
})

test("a branch that is checked out elsewhere can't be switched to, and conflicts of a merge are listed", async () => {
  repo.git('worktree', 'add', '-q', join(repo.folder, 'there'), 'other')
  expect(await foresee()).toEqual([false, true, true, true])
  // The commit of old is already part of main, which leaves nothing to merge.
  expect(await isForeseen({ by: 'merge', name: 'old' })).toBe(false)
  repo.write('file', 'ours\n')
  repo.commit('change it, too')
  expect(await foreseeChange({ cwd: repo.cwd, by: 'merge', name: 'other' })).toEqual({ conflicts: ['file'] })
})
