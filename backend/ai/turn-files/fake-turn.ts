import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { type Database, openDatabase } from '../../storage/database.ts'
import { migrations } from '../../storage/migrations.ts'
import { TurnFiles } from './turn-files.ts'

// Each test in a file that imports this has an empty project, and a turn whose files are recorded.

export let folder: string
export let root: string
export let database: Database
export let files: TurnFiles
export const path = (name: string) => join(root, name)
export const write = (name: string, text: string | Uint8Array) => writeFileSync(path(name), text)
export const read = (name: string) => readFileSync(path(name), 'utf8')
export const note = (toolId: string, name: string, ended: boolean, diff?: Omit<FileDiff, 'path'>) =>
  files.note({
    toolId,
    kind: 'edit',
    paths: [path(name)],
    diffs: diff ? [{ path: path(name), ...diff }] : [],
    ended,
  })
/** The agent asks for permission. */
export const wait = (toolId: string) =>
  files.note({ toolId, kind: null, paths: [], diffs: [], ended: false, waits: true })
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-files-'))
  root = join(folder, 'project')
  mkdirSync(root)
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  database = openDatabase(join(folder, 'data'), migrations, () => {})
  files = new TurnFiles(
    () => database,
    'thread',
    () => root,
  )
  void files.begin('turn')
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true, force: true })
})
