import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openDatabase } from '../storage/database.ts'
import { migrations } from '../storage/migrations.ts'
import { TestRepository } from '../git/test-repository.ts'
import { putProject } from './app-data.ts'
import { findProjectAround, findWorktreeProject } from './project-around.ts'

test.each([
  ['a repository', ['init', '--quiet']],
  ['a repository whose git folder is elsewhere', ['init', '--quiet', '--separate-git-dir=../records']],
])('a folder in a worktree belongs to the project of %s', (_, init) => {
  const repo = new TestRepository()
  const database = openDatabase(join(repo.folder, 'data'), migrations, () => {})
  const { documents } = database
  onTestFinished(async () => {
    database.close()
    await repo.remove()
  })
  repo.commit('first')
  repo.git(...init)
  repo.git('worktree', 'add', '--quiet', join(repo.folder, 'trees', 'fix'))
  const others = { name: '', scriptGroups: [] }
  putProject(documents, { ...others, id: 'shop', path: repo.cwd })
  putProject(documents, { ...others, id: 'around', path: repo.folder })
  const inside = join(repo.folder, 'trees', 'fix', 'src')
  expect([findProjectAround(documents, inside)?.id, findWorktreeProject(documents, inside)?.id]).toEqual([
    'shop',
    'shop',
  ])
  expect(findWorktreeProject(documents, join(repo.cwd, 'src'))).toBe(null)
})
