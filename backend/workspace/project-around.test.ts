/*
 * Tests which project a folder belongs to, using real git repositories and worktrees. `findIds`
 * asks both functions about the same folder: the first id is the project around it, the second the
 * one found through its worktree. The second is undefined where the folder already lies in a
 * project's own checkout.
 */
import { symlinkSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { Documents } from '../storage/documents.ts'
import { openDatabase } from '../storage/database.ts'
import { migrations } from '../migrations.ts'
import { TestRepository } from '../git/test-repository.ts'
import { putProject } from './app-data.ts'
import { findProjectAround, findWorktreeProject } from './project-around.ts'

let repo: TestRepository
let documents: Documents
beforeEach(() => {
  repo = new TestRepository()
  const database = openDatabase(join(repo.folder, 'data'), migrations, () => {})
  documents = database.documents
  repo.commit('first')
  // Vitest runs a function returned from `beforeEach` after the test. The database lies in the
  // repository's folder, so it is closed first.
  return async () => {
    database.close()
    await repo.remove()
  }
})
const addProject = (id: string, path: string) =>
  putProject(documents, { id, path, name: '', scriptGroups: [] })
/** Finds a folder's project, first as that around it, then as that of its worktree. */
const findIds = (folder: string) =>
  [findProjectAround(documents, folder), findWorktreeProject(documents, folder)].map(found => found?.id)

// The repository already has a commit. The second `init` moves its git folder to `../records` and
// leaves a `.git` file in its place.
test.each([
  ['a repository', ['init', '--quiet']],
  ['a repository whose git folder is elsewhere', ['init', '--quiet', '--separate-git-dir=../records']],
])('a folder in a worktree belongs to the project of %s', (_, init) => {
  repo.git(...init)
  repo.git('worktree', 'add', '--quiet', join(repo.folder, 'trees', 'fix'))
  addProject('shop', repo.cwd)
  addProject('around', repo.folder)
  // The project "around" contains the worktree as well, but the project of its repository comes
  // first.
  expect(findIds(join(repo.folder, 'trees', 'fix', 'src'))).toEqual(['shop', 'shop'])
  expect(findIds(join(repo.cwd, 'src'))).toEqual(['shop', undefined])
})

test('a worktree belongs to its project where git has another name for the drive', () => {
  const [drive, fix] = ['drive', 'trees/fix'].map(name => join(repo.folder, name)) as [string, string]
  repo.git('worktree', 'add', '--quiet', fix)
  // The project is added by its path through this link, while git was run in `repo.cwd`. Comparing
  // the two paths as text would find no match.
  symlinkSync(dirname(repo.cwd), drive)
  addProject('shop', join(drive, basename(repo.cwd)))
  expect(findIds(join(fix, 'src'))).toEqual(['shop', 'shop'])
})

test('worktrees can be projects themselves, also those of a bare repository', () => {
  const bare = join(repo.folder, 'shop.git')
  repo.git('clone', '-q', '--bare', repo.cwd, bare)
  const [main, next, fix] = ['main', 'next', 'fix'].map(name => join(repo.folder, 'trees', name))
  for (const path of [main!, next!, fix!]) repo.git('-C', bare, 'worktree', 'add', '-q', '--force', path)
  addProject('main', main!)
  addProject('next', next!)
  // "fix" is no project itself, so it belongs to one in another worktree of the same repository,
  // here "main".
  expect([main!, join(main!, 'src'), join(next!, 'src'), join(fix!, 'src')].map(findIds)).toEqual([
    ['main', undefined],
    ['main', undefined],
    ['next', undefined],
    ['main', 'main'],
  ])
})
