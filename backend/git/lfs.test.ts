import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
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
import { mergeWorktree } from './worktrees/worktree-merge.ts'
import { addWorktree } from './worktrees/worktrees.ts'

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

test('a merge that is only tried needs no content from Git LFS', async () => {
  repo.write('car.bin', 'model')
  repo.commit('first')
  // Git then runs the filters to merge a file that both sides have changed.
  repo.git('config', 'merge.renormalize', 'true')
  const parent = join(repo.folder, 'trees')
  const { path } = await addWorktree({ cwd, parent, name: 'fix', start: null })
  writeFileSync(join(path, 'car.bin'), 'theirs')
  repo.write('car.bin', 'ours')
  repo.commit('second')
  const merge = {
    projectCwd: cwd,
    worktreePath: path,
    targetBranch: 'main',
    message: 'Fix',
    autoStageAll: true,
  }
  await expect(mergeWorktree(merge)).rejects.toThrow('would conflict in car.bin')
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
