import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { writeWholeFile } from './write-whole-file.ts'

vi.mock('node:fs', async load => {
  const fs = await load<typeof import('node:fs')>()
  return { ...fs, writeSync: vi.fn(fs.writeSync) }
})

type WriteSync = (file: number, bytes: Uint8Array, from: number, length: number, at: number) => number

let folder: string
let path: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-write-'))
  path = join(folder, 'file')
})
afterEach(() => rmSync(folder, { recursive: true }))

test.each([
  ['a new file', null, 'one\n'],
  ['a longer text', 'one\n', 'größer als vorher\n'],
  ['a shorter text', 'one\ntwo\n', '1\n'],
  ['nothing', 'one\n', ''],
])('a file holds exactly what was written last: %s', (_, before, after) => {
  if (before !== null) writeFileSync(path, before)
  // Some projects have a link for each agent to one file with the rules.
  const link = join(folder, 'link')
  symlinkSync('file', link)
  writeWholeFile(link, after)
  expect(readFileSync(path, 'utf8')).toBe(after)
})

test.each([
  ['a new file', null],
  ['what goes beyond the old text', 'one\n'],
  ['what replaces the old text', 'one\n'],
])('a file stays as it was if the disk has no room for %s', (part, before) => {
  if (before !== null) writeFileSync(path, before)
  const write = vi.mocked(writeSync as WriteSync)
  const real = write.getMockImplementation()!
  if (part.startsWith('what replaces')) write.mockImplementationOnce(real)
  // The disk takes a part of the text first.
  write.mockImplementationOnce((file, bytes, from, _, at) => real(file, bytes, from, 2, at))
  write.mockImplementationOnce(() => {
    throw new Error('ENOSPC')
  })
  expect(() => writeWholeFile(path, 'a longer text\n')).toThrow('ENOSPC')
  expect(existsSync(path) ? readFileSync(path, 'utf8') : null).toBe(before)
})
