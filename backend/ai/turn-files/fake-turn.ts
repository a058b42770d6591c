import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { toRealPath } from '@system/places.ts'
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
/** The agent writes a file, or deletes it if `newText` is null, and reports both texts. */
export function edit(toolId: string, name: string, newText: string | null): void {
  const oldText = existsSync(path(name)) ? read(name) : null
  note(toolId, name, false, { oldText, newText: newText ?? '' })
  if (newText === null) rmSync(path(name))
  else write(name, newText)
  note(toolId, name, true)
}
/** The agent asks for permission. */
export const wait = (toolId: string) =>
  files.note({ toolId, kind: null, paths: [], diffs: [], ended: false, waits: true })
beforeEach(() => {
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-files-')))
  root = join(folder, 'project')
  mkdirSync(root)
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  database = openDatabase(join(folder, 'data'), migrations, () => {})
  files = new TurnFiles(
    () => database,
    'thread',
    () => root,
  )
  files.begin('turn')
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true, force: true })
})
