import { expect, test } from 'vitest'
import { getParentPath, getRelativePath } from './paths.ts'

test.each([
  ['/a/b/c', '/a/b', 'c'],
  ['/a/b/', '/a/b', ''],
  ['/a/bc', '/a/b', null],
  ['/a', '/', null],
  ['C:\\p\\src\\x', 'C:\\p\\', 'src/x'],
  ['c:/P/Src', 'C:\\p', 'Src'],
  ['/A/b', '/a', null],
])('from %s in %s is %s', (path, root, expected) => {
  expect(getRelativePath(path, root)).toBe(expected)
})
test.each([
  ['/a', '/'],
  ['a', null],
  ['/a/b/', '/a'],
])('above %s is %s', (path, expected) => {
  expect(getParentPath(path)).toBe(expected)
})
