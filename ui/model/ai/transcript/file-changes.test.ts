/*
 * Checks path display with fixed examples, and checks patches by letting git apply them to a real
 * file in a temporary folder and comparing the file with the new text.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { fileChangeDiffText, fileChangeDisplayPath } from './file-changes.ts'

test.each([
  ['./src/main.c', '/work/repo/', 'src/main.c'],
  ['/work/repo/src/main.c', '/work/repo', 'src/main.c'],
  ['C:\\work\\repo\\src\\main.c', 'C:\\work\\repo', 'src/main.c'],
  ['/etc/hosts', '/work/repo', '/etc/hosts'],
  ['src\\main.c', null, 'src/main.c'],
])('%s in %s shows as %s', (path, cwd, shown) => {
  expect(fileChangeDisplayPath(path, cwd)).toBe(shown)
})

const lines = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, i) => `${from + i}\n`).join('')
// The first case changes two places far enough apart for two hunks; the next two add and remove
// the newline at the end of the text.
test.each([
  ['modified', lines(0, 40), lines(0, 5) + 'x\n' + lines(6, 30) + lines(31, 40)],
  ['modified', 'a\nb', 'a\nb\n'],
  ['modified', 'a\nb\n', 'a\nc'],
  ['created', null, 'new\n'],
  ['deleted', 'old\n', ''],
] as const)('git can apply the patch of a %s file', (kind, oldText, newText) => {
  const folder = mkdtempSync(join(tmpdir(), 'patch-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'f.txt')
  if (oldText !== null) writeFileSync(file, oldText)
  const patch = fileChangeDiffText({ kind, oldText, newText }, 'f.txt')
  // Throws if git exits with an error, so a malformed patch fails here.
  execFileSync('git', ['apply', '-'], { cwd: folder, input: patch })
  const left = existsSync(file) ? readFileSync(file, 'utf8') : null
  expect(left).toBe(kind === 'deleted' ? null : newText)
})
