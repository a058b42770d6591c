import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeWholeFile } from './write-whole-file.ts'

test.each([
  ['a new file', null, 'one\n'],
  ['a longer text', 'one\n', 'größer als vorher\n'],
  ['a shorter text', 'one\ntwo\n', '1\n'],
  ['nothing', 'one\n', ''],
])('a file holds exactly what was written last: %s', async (_, before, after) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-write-'))
  const path = join(folder, 'file')
  if (before !== null) writeFileSync(path, before)
  await writeWholeFile(path, after)
  expect(readFileSync(path, 'utf8')).toBe(after)
  rmSync(folder, { recursive: true })
})
