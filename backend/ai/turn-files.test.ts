import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { type Database, openDatabase } from '../storage/database.ts'
import { migrations } from '../storage/migrations.ts'
import { TurnFiles } from './turn-files.ts'

const LINES = Array.from({ length: 40 }, (_, i) => `line ${i}`).join('\n')
let folder: string
let root: string
let database: Database
let files: TurnFiles
const path = (name: string) => join(root, name)
const write = (name: string, text: string | Uint8Array) => writeFileSync(path(name), text)
const read = (name: string) => readFileSync(path(name), 'utf8')
const note = (toolId: string, name: string, ended: boolean, diff?: Omit<FileDiff, 'path'>) =>
  files.note({
    toolId,
    kind: 'edit',
    paths: [path(name)],
    diffs: diff ? [{ path: path(name), ...diff }] : [],
    ended,
  })
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-files-'))
  root = join(folder, 'project')
  mkdirSync(root)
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

test('an edit of which the agent names only a part is undone for the whole file', () => {
  write('a', LINES)
  note('1', 'a', false, { oldText: 'line 7\n', newText: 'LINE 7\n' })
  write('a', LINES.replace('line 7\n', 'LINE 7\n'))
  note('1', 'a', true)
  expect(files.summarize('turn')).toMatchObject({
    fileList: [{ additions: 1, deletions: 1, oldText: LINES }],
  })
  files.revert('turn')
  expect(read('a')).toBe(LINES)
})

test('an agent that writes before it tells is undone too', () => {
  write('a', LINES.replace('line 7\n', 'LINE 7\n'))
  note('1', 'a', true, { oldText: 'line 7\n', newText: 'LINE 7\n' })
  write('new', 'made')
  note('2', 'new', true, { oldText: null, newText: 'made' })
  expect(files.summarize('turn')!.fileList.map(({ kind }) => kind)).toEqual(['modified', 'created'])
  files.revert('turn')
  expect([read('a'), existsSync(path('new'))]).toEqual([LINES, false])
})

test('what the person changed while a permission waited is not the agent’s', () => {
  write('a', 'one\n')
  note('1', 'a', false, { oldText: 'one\n', newText: 'two\n' })
  write('a', 'one\nby hand\n')
  files.allow('1')
  write('a', 'two\nby hand\n')
  note('1', 'a', true)
  files.revert('turn')
  expect(read('a')).toBe('one\nby hand\n')
})

test('nothing is undone when one file was changed since, or by somebody else in between', () => {
  for (const name of ['a', 'b']) {
    write(name, 'old')
    note(name, name, false)
    write(name, 'new')
    note(name, name, true)
  }
  write('b', 'newer')
  expect(() => files.revert('turn')).toThrow('Nothing was undone: b was changed since')
  expect(read('a')).toBe('new')

  files.begin('second')
  note('1', 'a', false)
  write('a', 'agent')
  note('1', 'a', true)
  write('a', 'agent and person')
  note('2', 'a', false)
  write('a', 'agent and person and agent')
  note('2', 'a', true)
  expect(() => files.revert('second')).toThrow('a was changed')
})

test('a deleted file and one that is no text come back as they were', () => {
  const bytes = Uint8Array.from([0, 1, 2, 255, 254])
  write('image', bytes)
  write('gone', 'text')
  note('1', 'image', false)
  note('2', 'gone', false)
  write('image', Uint8Array.from([0, 9]))
  rmSync(path('gone'))
  note('1', 'image', true)
  note('2', 'gone', true)
  expect(files.summarize('turn')!.fileList.map(({ kind }) => kind)).toEqual(['modified', 'deleted'])
  files.revert('turn')
  expect([[...readFileSync(path('image'))], read('gone')]).toEqual([[...bytes], 'text'])
})

test('a link that leads out of the folder is left alone', () => {
  writeFileSync(join(folder, 'outside'), 'old')
  symlinkSync(folder, path('link'))
  note('1', 'link/outside', false)
  writeFileSync(join(folder, 'outside'), 'new')
  note('1', 'link/outside', true)
  expect(files.summarize('turn')).toBeNull()
})
