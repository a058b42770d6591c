import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestRepository } from '../../git/test-repository.ts'
import { readPullPatch } from './new-pull.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
})
afterEach(() => repo.remove())

test("a description is drafted only from the branch's own changes, also after its base was merged in", async () => {
  const commit = (path: string) => {
    repo.write(path, `${path}\n`)
    repo.commit(`Add ${path}`)
  }
  commit('first')
  repo.git('switch', '-qc', 'search')
  commit('own')
  repo.git('switch', '-q', 'main')
  commit('theirs')
  repo.git('switch', '-q', 'search')
  repo.git('merge', '-q', '--no-edit', 'main')
  commit('later')
  const found = await readPullPatch({ cwd: repo.cwd, base: 'main', head: 'search', remote: null, most: 9999 })
  expect(found!.patch.match(/^\+\w+$/gm)).toEqual(['+later', '+own'])
})
