import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, vi } from 'vitest'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { toRealPath } from '@system/places.ts'
import { trustRepository } from '../../git/trust.ts'
import { type Database, openDatabase } from '../../storage/database.ts'
import { migrations } from '../../migrations.ts'
import { TurnFiles } from './turn-files.ts'

// Each test in a file that imports this has an empty project, and a turn whose files are recorded.

export let folder: string
export let root: string
export let database: Database
export let files: TurnFiles
export const path = (name: string) => join(root, name)
export const read = (name: string) => readFileSync(path(name), 'utf8')
export function write(name: string, text: string | Uint8Array): void {
  mkdirSync(dirname(path(name)), { recursive: true })
  writeFileSync(path(name), text)
}
export const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], {
    cwd: root,
    encoding: 'utf8',
  })
export function commit(): void {
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'First')
  trustRepository(root)
}
/** Records the files of another thread's turn, whose agent may work in another folder. */
export const openThread = (threadId: string, cwd = root) =>
  new TurnFiles(
    () => database,
    threadId,
    () => cwd,
  )

export const note = (
  toolId: string,
  name: string,
  ended: boolean,
  diff?: Omit<FileDiff, 'path'>,
  by = files,
) =>
  by.note({
    toolId,
    kind: 'edit',
    paths: [path(name)],
    diffs: diff ? [{ path: path(name), ...diff }] : [],
    ended,
  })
/** Lets an agent write a file, or delete it if `newText` is null, and report both texts. */
export function edit(toolId: string, name: string, newText: string | null, by = files): void {
  const oldText = existsSync(path(name)) ? read(name) : null
  note(toolId, name, false, { oldText, newText: newText ?? '' }, by)
  if (newText === null) rmSync(path(name))
  else write(name, newText)
  note(toolId, name, true, undefined, by)
}
/** Lets an agent run a command that changes files, which agents don't report. */
export function run(command: () => void, by = files): void {
  const call = { toolId: `command-${Math.random()}`, kind: 'execute', paths: [], diffs: [] }
  by.note({ ...call, ended: false })
  command()
  by.note({ ...call, ended: true })
}

beforeEach(() => {
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-files-')))
  root = join(folder, 'project')
  mkdirSync(root)
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  database = openDatabase(join(folder, 'data'), migrations, () => {})
  files = openThread('thread')
  files.begin('turn')
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true, force: true })
})
