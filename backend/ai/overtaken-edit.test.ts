import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findOvertakenFile } from './overtaken-edit.ts'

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
