import { afterEach, beforeEach, expect, test } from 'vitest'
import { commitChanges } from './changes.ts'
import { keepModelsByLfs } from './fake-lfs.ts'
import { toggleHunk } from './hunks.ts'
import { withOwnObjects } from './own-index.ts'
import { readWorktreeFile } from './reads/file-texts.ts'
import { requireRepository } from './repository.ts'
import { TestRepository } from './test-repository.ts'
import { captureState } from './worktrees/capture-state.ts'
import { readFilesSince, readWorktree } from './worktrees/worktree-changes.ts'

let repo: TestRepository
let cwd: string
let lfs: ReturnType<typeof keepModelsByLfs>
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
  lfs = keepModelsByLfs(repo)
})
afterEach(() => repo.remove())

test('Git LFS keeps what is committed, but no state of a file that was only looked at', async () => {
  repo.write('car.bin', 'model 1')
  repo.commit('first')
  expect(lfs.countStored()).toBe(1)
  // Git can tell only by the content that a file of the same size has changed.
  for (const model of ['model 2', 'longer model']) {
    repo.write('car.bin', model)
    const { unstaged } = (await readWorktree({ cwd }))!
    expect(unstaged).toMatchObject([{ path: 'car.bin', unstagedKind: 'modified', binary: true }])
    await readWorktreeFile({ cwd, path: 'car.bin', staged: false })
    await readFilesSince(cwd, 'HEAD')
    await withOwnObjects(await requireRepository(cwd), objects => captureState(cwd, { objects }))
    expect(lfs.countStored()).toBe(1)
  }
  expect(repo.git('count-objects', '-v')).toContain('garbage: 0')
  const hunk = { oldStart: 0, newStart: 0, oldLines: [], newLines: [] }
  await expect(toggleHunk({ cwd, path: 'car.bin', staged: false, hunk })).rejects.toThrow(
    'only be staged as a whole',
  )
  await commitChanges({ cwd, message: 'second', noVerify: false, autoStageAll: true })
  expect(lfs.countStored()).toBe(2)
})

test('changes are listed although the filter of a file fails, but that file is not committed', async () => {
  repo.write('notebook', '{}\n')
  repo.write('.gitattributes', 'notebook filter=strip\n')
  repo.commit('first')
  repo.git('config', 'filter.strip.clean', 'grep -v output')
  repo.git('config', 'filter.strip.required', 'true')
  repo.write('notebook', 'output\n')
  repo.write('other', 'new\n')
  const { unstaged } = (await readWorktree({ cwd }))!
  expect(unstaged).toMatchObject([{ path: 'notebook', additions: 1 }, { path: 'other' }])
  await withOwnObjects(await requireRepository(cwd), objects => captureState(cwd, { objects }))
  await expect(
    commitChanges({ cwd, message: 'second', noVerify: false, autoStageAll: true }),
  ).rejects.toThrow("notebook: clean filter 'strip' failed")
})
