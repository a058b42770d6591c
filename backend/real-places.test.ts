import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { toRealPath } from '@system/places.ts'
import type { Backend } from './service.ts'
import { TerminalRecords } from './terminals/terminal-records.ts'
import { openDatabase } from './storage/database.ts'
import { migrations } from './migrations.ts'
import { adoptRealPlaces } from './real-places.ts'

/** Opens an empty database beside the folder "disk", to which the link "code" leads. */
function openRecords() {
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-places-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const at = (...names: string[]) => join(folder, ...names)
  mkdirSync(at('disk', 'shop'), { recursive: true })
  symlinkSync('disk', at('code'))
  const database = openDatabase(at('data'), migrations, () => {})
  onTestFinished(() => database.close())
  return { at, database }
}

test('records that name a project through a link get its real path, once', async () => {
  const { at, database } = openRecords()
  const { documents, sql } = database
  const put = (old: string) => {
    documents.put('project', 'p', { id: 'p', path: at(old, 'shop') })
    documents.put('worktree', at(old, 'trees', 'fix'), { threadId: 't' })
    documents.put('ui', 'workspace', {
      [`git@env:wt:${at(old, 'trees', 'fix')}`]: { cwd: at(old, 'shop', 'src') },
    })
    documents.put('dashboard', 'd', { name: `${at(old, 'shopping')} and more` })
  }
  put('code')
  // Worktrees that the person has made have no record of their own. Git names them as it did before their folder was moved.
  documents.put('disk', 'keep', { paths: { [at('code', 'kept')]: true } })
  sql
    .prepare("INSERT INTO task (id, project, number, body) VALUES ('1', 'p', 1, ?)")
    .run(JSON.stringify({ envId: `wt:${at('code', 'mine')}` }))
  sql
    .prepare("INSERT INTO ai_summary (thread, body) VALUES ('t', ?)")
    .run(JSON.stringify({ cwd: at('code', 'talk'), projectRootPath: at('code', 'shop') }))
  await adoptRealPlaces(database, at('data'))
  expect(documents.get('project', 'p')).toMatchObject({ path: at('disk', 'shop') })
  expect(documents.get('worktree', at('disk', 'trees', 'fix'))).toEqual({ threadId: 't' })
  const key = `git@env:wt:${at('disk', 'trees', 'fix')}`
  expect(documents.get('ui', 'workspace')).toEqual({ [key]: { cwd: at('disk', 'shop', 'src') } })
  expect(documents.get('dashboard', 'd')).toEqual({ name: `${at('code', 'shopping')} and more` })
  expect(documents.get('disk', 'keep')).toEqual({ paths: { [at('disk', 'kept')]: true } })
  expect(sql.prepare("SELECT body ->> '$.envId' FROM task").pluck().get()).toBe(`wt:${at('disk', 'mine')}`)
  expect(sql.prepare("SELECT body ->> '$.cwd' FROM ai_summary").pluck().get()).toBe(at('disk', 'talk'))
  put('code')
  await adoptRealPlaces(database, at('data'))
  expect(documents.get('project', 'p')).toMatchObject({ path: at('code', 'shop') })
})

test('a project that is a link itself gets its real path, also if agents have worked in it', async () => {
  const { at, database } = openRecords()
  const { documents, sql } = database
  symlinkSync(at('disk', 'shop'), at('shop'))
  documents.put('project', 'p', { id: 'p', path: at('shop') })
  sql
    .prepare("INSERT INTO ai_summary (thread, body) VALUES ('t', ?)")
    .run(JSON.stringify({ cwd: at('shop'), projectRootPath: at('shop') }))
  sql.prepare("INSERT INTO ai_summary (thread, body) VALUES ('u', ?)").run('{"cwd":"","projectRootPath":""}')
  await adoptRealPlaces(database, at('data'))
  expect(documents.get('project', 'p')).toMatchObject({ path: at('disk', 'shop') })
  expect(sql.prepare("SELECT body ->> '$.cwd' FROM ai_summary").pluck().all()).toEqual([
    at('disk', 'shop'),
    '',
  ])
})

test('a terminal whose key names a folder keeps its record, its output and its history', async () => {
  const { at, database } = openRecords()
  const backend = { folder: at('data'), database } as Backend
  const keyIn = (cwd: string) => getBindingRuntimeKey({ kind: 'customScript', command: 'make', cwd }, '')!
  const [before, now] = [at('code', 'shop'), at('disk', 'shop')]
  database.documents.put('project', 'p', { id: 'p', path: before })
  const binding = { kind: 'customScript', command: 'make', cwd: before }
  database.documents.put('terminal', keyIn(before), { key: keyIn(before), binding, cwd: before, epoch: 2 })
  mkdirSync(at('data', 'terminals'))
  const name = createHash('sha1').update(keyIn(before)).digest('hex')
  writeFileSync(at('data', 'terminals', `${name}.2`), 'made')
  database.sql
    .prepare('INSERT INTO terminal_command (runtimeKey, command, useCount, lastUsedAtMs) VALUES (?, ?, 1, 1)')
    .run(keyIn(before), 'make')
  await adoptRealPlaces(database, at('data'))
  const [session] = new TerminalRecords(backend).load()
  expect(session!.stored).toMatchObject({ key: keyIn(now), binding: { cwd: now } })
  expect(String(session!.output!.seed())).toContain('made')
  expect(database.sql.prepare('SELECT runtimeKey FROM terminal_command').pluck().get()).toBe(keyIn(now))
})
