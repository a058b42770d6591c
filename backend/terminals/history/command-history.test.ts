import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mayBeKept } from '@shared/terminals/kept-commands.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Database, openDatabase } from '../../storage/database.ts'
import { CommandHistory, commandHistoryTables } from './command-history.ts'
import { documentTables } from '../../storage/documents.ts'

let folder: string
let database: Database
let history: CommandHistory
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'history-'))
  database = openDatabase(folder, [...documentTables, ...commandHistoryTables], () => {})
  history = new CommandHistory(() => database)
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true })
})

const run = (command: string, lastUsedAtMs: number, { runtimeKey = 'a', exitCode = 0, max = 100 } = {}) =>
  history.note(
    { command, lastUsedAtMs, runtimeKey, exitCode, projectId: 'shop', cwd: '/shop', durationMs: 5, uses: 1 },
    max,
  )
const ask = { runtimeKey: 'a', projectId: 'shop', includeGlobal: true, limitPerTier: 10 }

test('a command is listed once for each scope, with all its uses and its latest result', () => {
  run('make', 1, { exitCode: 2 })
  run('ls', 2)
  run('make', 3, { runtimeKey: 'b' })
  const { runtimeEntries, projectEntries, globalEntries } = history.query(ask)
  expect(runtimeEntries.map(({ command, exitCode }) => [command, exitCode])).toEqual([
    ['ls', 0],
    ['make', 2],
  ])
  expect(projectEntries[0]).toMatchObject({ command: 'make', useCount: 2, exitCode: 0, scopeTier: 2 })
  expect(globalEntries).toHaveLength(2)
  expect(history.query({ ...ask, text: 'AK' }).runtimeEntries).toHaveLength(1)
  expect(history.query({ ...ask, failedOnly: true }).runtimeEntries).toHaveLength(1)
  history.clear({ kind: 'runtime', runtimeKey: 'a' })
  expect(history.query(ask).globalEntries.map(({ command }) => command)).toEqual(['make'])
})

test('the oldest commands are deleted when there are too many', () => {
  for (let at = 0; at < 300; at++) run(`echo ${at}`, at, { max: 10 })
  const { globalEntries } = history.query({ ...ask, limitPerTier: 1000 })
  expect(globalEntries.length).toBeLessThan(211)
  expect(globalEntries[0]!.command).toBe('echo 299')
})

test.each([
  ['git status', true],
  [' git status', false],
  ['curl -H "Authorization: Bearer x" host', false],
  ['DB_PASSWORD=x ./run', false],
  ['export API_TOKEN=x', false],
  ['git clone https://me:word@host/repo', false],
  ['git clone https://host/repo', true],
  ['git log --grep=secretary', true],
])('%s may be kept: %s', (command, kept) => {
  expect(mayBeKept(command)).toBe(kept)
})
