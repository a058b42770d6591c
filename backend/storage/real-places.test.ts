/*
 * Checks on a real folder with a symbolic link that stored paths through the link are replaced by
 * paths to its target. Records are written with the link's name, adopted and read back. The same
 * records are then written again, to show that a second run on this database leaves them alone.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { openDatabase } from './database.ts'
import { migrations } from './migrations.ts'
import { adoptRealPlaces } from './real-places.ts'

test('records that name a project through a link get its real path, once', async () => {
  // The temporary folder can lie behind a link itself, as on macOS. Once it is resolved, `code` is
  // the only link in the expected paths.
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-places-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const at = (...names: string[]) => join(folder, ...names)
  mkdirSync(at('disk', 'shop'), { recursive: true })
  symlinkSync('disk', at('code'))
  const database = openDatabase(at('data'), migrations, () => {})
  onTestFinished(() => database.close())
  const { documents, sql } = database
  const put = (old: string) => {
    documents.put('project', 'p', { id: 'p', path: at(old, 'shop') })
    // Here the path is the record's id. `trees/fix` is never created, so a path must be converted
    // even if its end doesn't exist.
    documents.put('worktree', at(old, 'trees', 'fix'), { threadId: 't' })
    documents.put('ui', 'workspace', {
      [`git@env:wt:${at(old, 'trees', 'fix')}`]: { cwd: at(old, 'shop', 'src') },
    })
    // `code/shopping` begins like `code/shop` but is another folder, so this text must stay as it
    // is.
    documents.put('dashboard', 'd', { name: `${at(old, 'shopping')} and more` })
  }
  put('code')
  sql
    .prepare("INSERT INTO task (id, project, number, body) VALUES ('1', 'p', 1, ?)")
    .run(JSON.stringify({ envId: `wt:${at('code', 'trees', 'fix')}` }))
  await adoptRealPlaces(database)
  expect(documents.get('project', 'p')).toMatchObject({ path: at('disk', 'shop') })
  expect(documents.get('worktree', at('disk', 'trees', 'fix'))).toEqual({ threadId: 't' })
  const key = `git@env:wt:${at('disk', 'trees', 'fix')}`
  expect(documents.get('ui', 'workspace')).toEqual({ [key]: { cwd: at('disk', 'shop', 'src') } })
  expect(documents.get('dashboard', 'd')).toEqual({ name: `${at('code', 'shopping')} and more` })
  expect(sql.prepare("SELECT body ->> '$.envId' FROM task").pluck().get()).toBe(
    `wt:${at('disk', 'trees', 'fix')}`,
  )
  put('code')
  await adoptRealPlaces(database)
  expect(documents.get('project', 'p')).toMatchObject({ path: at('code', 'shop') })
})
