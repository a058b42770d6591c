import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { listStashes } from './refs.ts'
import { TestRepository } from './test-repository.ts'
import { gitChanges } from './watch/git-changes.ts'

let repo: TestRepository
let cwd: string
let first: string
let last: string

beforeEach(() => {
  repo = new TestRepository()
  ;({ cwd } = repo)
  repo.write('prices', 'apples 1\n')
  first = repo.commit('first')
  repo.write('prices', 'apples 2\n')
  repo.commit('second')
  repo.write('prices', 'apples 3\n')
  last = repo.commit('third')
  // Another text is staged than the one on the disk.
  repo.write('staged', 'one\n')
  repo.git('add', 'staged')
  repo.write('staged', 'two\n')
  repo.write('new', 'plums\n')
})
afterEach(() => repo.remove())

const state = () => [
  repo.git('rev-parse', 'main').trim(),
  repo.git('status', '--short'),
  repo.git('show', ':staged'),
  readFileSync(join(cwd, 'staged'), 'utf8'),
]
const reset = (mode: 'soft' | 'mixed' | 'hard') =>
  gitChanges.resetBranch({ cwd, branch: 'main', sha: first, mode, stashFirst: mode === 'hard' })

test.each(['soft', 'mixed', 'hard'] as const)(
  'undoing a %s reset brings back the commits, and what was changed and staged',
  async mode => {
    const before = state()
    const done = await reset(mode)
    expect(repo.git('rev-parse', 'main').trim()).toBe(first)
    await gitChanges.undoReset({ cwd, branch: 'main', reset: done })
    expect(state()).toEqual(before)
    expect(await listStashes({ cwd })).toEqual([])
  },
)

test('a reset is not undone over later work, and doesn’t end a merge', async () => {
  const done = await reset('mixed')
  repo.git('add', 'new')
  const undo = () => gitChanges.undoReset({ cwd, branch: 'main', reset: done })
  await expect(undo()).rejects.toThrow('Changes were staged since')
  const newer = repo.commit('newer')
  await expect(undo()).rejects.toThrow('There is a newer commit')
  expect(repo.git('rev-parse', 'main').trim()).toBe(newer)

  repo.git('merge', '--no-ff', '--no-commit', '-s', 'ours', last)
  await expect(reset('mixed')).rejects.toThrow('merge')
  expect(repo.git('rev-parse', 'MERGE_HEAD').trim()).toBe(last)
})
