import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { wouldChange } from './foresee.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.write('file', 'a\n')
  repo.write('notes', 'n\n')
  repo.commit('first')
  repo.git('branch', 'old')
  repo.git('checkout', '-qb', 'other')
  repo.write('file', 'theirs\n')
  repo.commit('theirs')
  repo.git('checkout', '-q', 'main')
  repo.write('notes', 'ours\n')
  repo.commit('ours')
})
afterEach(() => repo.remove())

const foresee = () =>
  Promise.all([
    wouldChange({ cwd: repo.cwd, by: 'switch', name: 'other' }),
    wouldChange({ cwd: repo.cwd, by: 'switch', name: 'old', kind: 'commit' }),
    wouldChange({ cwd: repo.cwd, by: 'merge', name: 'other' }),
    wouldChange({ cwd: repo.cwd, by: 'rebase', name: 'other' }),
  ])

test('tells what git would refuse, as git does, and leaves everything as it is', async () => {
  expect(await foresee()).toEqual([true, true, true, true])
  // Neither of the other branches has another version of it.
  repo.write('new', 'x\n')
  expect(await foresee()).toEqual([true, true, true, true])
  repo.write('file', 'half done\n')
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

test('a branch that is checked out elsewhere or holds nothing new changes nothing, and conflicts do', async () => {
  repo.git('worktree', 'add', '-q', join(repo.folder, 'there'), 'other')
  expect(await foresee()).toEqual([false, true, true, true])
  expect(await wouldChange({ cwd: repo.cwd, by: 'merge', name: 'old' })).toBe(false)
  repo.write('file', 'ours\n')
  repo.commit('change it, too')
  expect((await foresee())[2]).toBe(true)
})
