import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { resolveInside } from './resolve-inside.ts'

test('no link leads an agent out of its folder, also none to a file that is still to be made', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-inside-'))
  const root = join(folder, 'project')
  mkdirSync(root)
  symlinkSync('../elsewhere/new', join(root, 'out'))
  symlinkSync('later', join(root, 'in'))
  symlinkSync('b', join(root, 'a'))
  symlinkSync('a', join(root, 'b'))
  const found = ['new/file', 'in', 'out', 'a', '../x', join(folder, 'x')].map(path =>
    resolveInside(root, path),
  )
  rmSync(folder, { recursive: true })
  expect(found).toEqual([join(root, 'new/file'), join(root, 'in'), null, null, null, null])
})
