import { mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { PendingPermission } from '@shared/ai/session-records.ts'
import { findOvertakenFile, joinChanges, WaitingEdits } from './overtaken-edit.ts'

test('an edit is overtaken when its file was changed after the agent had asked', () => {
  const cwd = mkdtempSync(join(tmpdir(), 'edit-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  writeFileSync(join(cwd, 'a.js'), 'mine')
  utimesSync(join(cwd, 'a.js'), 1000, 1000)
  const find = (path: string, createdAtMs: number, oldText: string | null = null) => {
    const detail = { rawInput: null, locations: [], diffs: [{ path, oldText, newText: 'new' }] }
    return findOvertakenFile({ createdAtMs, detail }, cwd)
  }
  expect(find('a.js', 900_000)).toBe('a.js')
  expect(find('a.js', 1_100_000)).toBeNull()
  // Another branch was looked at meanwhile.
  expect(find('a.js', 900_000, 'mine')).toBeNull()
  expect(find('a.js', 900_000, 'ours')).toBe('a.js')
  expect(find('new.js', 0)).toBeNull()
  // Put into a stash, it would be there twice.
  expect(find('gone.js', 0, 'old')).toBe('gone.js')
})

test.each([
  ['each its own lines', 'a\nb\nc\n', 'A\nb\nc\n', 'a\nb\nC\nd\n', 'A\nb\nC\nd\n'],
  ['both at the end', 'a\n', 'a\nb\n', 'a\nc\n', 'a\nb\nc\n'],
  ['one takes away', 'a\nb\nc\n', 'b\nc\n', 'a\nb\nc\nd\n', 'b\nc\nd\n'],
  ['the same change', 'a\n', 'b\n', 'b\n', 'b\n'],
  ['the same line', 'a\nb\n', 'a\nB\n', 'a\nb!\n', null],
  ['a last line without an end', 'a', 'a\nb', 'a\nc', null],
])('two changes of a file: %s', (_, before, one, other, joined) => {
  expect([joinChanges(before, one, other), joinChanges(before, other, one)?.length]).toEqual([
    joined,
    joined?.length,
  ])
})

test.each([
  { name: 'all of the file as it was', read: 'a\nb\n', now: 'a\nb\nmine\n', leaves: 'a\nb\nnew\n' },
  // Somebody was allowed to write while this agent still thought.
  { name: 'what it had read long before', read: 'a\nb\nmine\n', now: 'a\nb\nmine\n', leaves: 'a\nb\nnew\n' },
  { name: 'only its own lines', read: 'a\nb\n', now: 'a\nb\nmine\n', leaves: 'a\nb\nnew\nmine\n' },
])('an edit that waited keeps what others wrote, if the agent writes $name', ({ leaves, now, read }) => {
  const cwd = mkdtempSync(join(tmpdir(), 'edit-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  const path = join(cwd, 'a.js')
  const edits = new WaitingEdits(() => cwd)
  const call = {
    toolId: '1',
    kind: 'edit',
    paths: [path],
    diffs: [{ path, oldText: 'a\nb\n', newText: 'a\nb\nnew\n' }],
  }
  const asked = { toolCallId: '1', createdAtMs: 0, detail: { diffs: call.diffs } } as PendingPermission
  writeFileSync(path, read)
  edits.note({ ...call, ended: false, waits: true })
  writeFileSync(path, now)
  expect(edits.findOvertaken(asked)).toBeNull()
  edits.allow('1')
  writeFileSync(path, leaves)
  edits.note({ ...call, ended: true })
  expect(readFileSync(path, 'utf8').split('\n').toSorted()).toEqual(['', 'a', 'b', 'mine', 'new'])
})
