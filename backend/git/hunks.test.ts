import { afterEach, beforeEach, expect, test } from 'vitest'
import { gitChanges } from './watch/git-changes.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
})
afterEach(() => repo.remove())

const lines = Array.from({ length: 20 }, (_, i) => `line ${i + 1}`)
const bytes = (text: string) => Buffer.from(text, 'latin1')
const indexOf = (path: string) => repo.gitBytes('show', `:${path}`).toString('latin1')
const put = (path: string, old: string, now: string) => {
  repo.write(path, bytes(old))
  repo.commit('old')
  repo.write(path, bytes(now))
}
const text = (changed: Record<number, string>, end = '\n') =>
  lines.map((line, i) => changed[i] ?? line).join(end) + end

test.each([
  ['line feeds', '\n', 'a.txt'],
  ['the line ends of Windows', '\r\n', 'a b"\\ü.txt'],
])('stages one of two hunks and unstages it, with %s', async (_, end, path) => {
  repo.git('config', 'core.autocrlf', 'false')
  put(path, text({}, end), text({ 2: 'third', 17: 'more\nlast' }, end))
  const cr = end.slice(0, -1)
  const hunk = { oldStart: 17, newStart: 17, oldLines: [`line 18${cr}`], newLines: ['more', `last${cr}`] }
  const after = await gitChanges.toggleHunk({ cwd, path, staged: false, hunk })
  expect([after.staged.length, after.unstaged.length]).toEqual([1, 1])
  expect(indexOf(path)).toBe(text({ 17: 'more\nlast' }, end))
  await gitChanges.toggleHunk({ cwd, path, staged: true, hunk })
  expect(indexOf(path)).toBe(text({}, end))
})

test.each([
  ['a last line that loses its line feed', 'a\nb\n', 'x\nb', [1, 1, ['b'], ['b']], 'a\nb'],
  ['a last line that gains one', 'a\nb', 'x\nb\nc\n', [1, 1, ['b'], ['b', 'c']], 'a\nb\nc\n'],
  ['the first lines', '1\n2\n3\n', '0\n1\n2\n3', [0, 0, [], ['0']], '0\n1\n2\n3\n'],
  ['all lines', 'a\n', 'b', [0, 0, ['a'], ['b']], 'b'],
  ['what is empty then', 'a\n', '', [0, 0, ['a'], []], ''],
  [
    'bytes that are no UTF-8',
    'caf\xe9\n1\n2\n',
    'th\xe9\n1\n3\n',
    [0, 0, ['café'], ['thé']],
    'th\xe9\n1\n2\n',
  ],
] as const)('stages %s', async (_, old, now, [oldStart, newStart, oldLines, newLines], staged) => {
  put('file', old, now)
  const hunk = { oldStart, newStart, oldLines: [...oldLines], newLines: [...newLines] }
  await gitChanges.toggleHunk({ cwd, path: 'file', staged: false, hunk })
  expect(indexOf('file')).toBe(staged)
})

test('refuses a hunk that has changed since it was shown', async () => {
  put('file', 'a\nb\n', 'a\nc\n')
  const hunk = { oldStart: 1, newStart: 1, oldLines: ['b'], newLines: ['seen'] }
  await expect(gitChanges.toggleHunk({ cwd, path: 'file', staged: false, hunk })).rejects.toThrow(
    'changed since it was shown',
  )
  expect(indexOf('file')).toBe('a\nb\n')
})
