import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isInGitFolder, resolveInside } from './resolve-inside.ts'

test("no link leads out of an agent's folder, even if its target doesn't exist yet", () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-inside-')))
  const root = join(folder, 'project')
  mkdirSync(root)
  symlinkSync('../elsewhere/new', join(root, 'out'))
  symlinkSync('later', join(root, 'in'))
  symlinkSync('project', join(folder, 'link'))
  const inLink = join(folder, 'link', 'file')
  const found = ['new/file', 'in', inLink, 'out', '../x', join(folder, 'x')].map(path =>
    resolveInside(root, path),
  )
  rmSync(folder, { recursive: true })
  expect(found).toEqual([join(root, 'new/file'), join(root, 'in'), join(root, 'file'), null, null, null])
})

test('no name or link lets an agent write files that Git may execute', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-git-folder-'))
  const root = join(folder, '.git', 'project')
  mkdirSync(join(root, 'records'), { recursive: true })
  writeFileSync(join(root, 'records', 'HEAD'), 'ref: refs/heads/main')
  writeFileSync(join(root, '.git'), 'gitdir: ./records')
  symlinkSync('records', join(root, 'link'))
  const isGits = (path: string) => isInGitFolder(root, join(root, path))
  const own = ['.git', 'a/.git/config', '.GIT/config', 'git~1/hooks/x', '.git./config', '.g\u200cit/config']
  const records = ['records/config', 'link/config']
  const others = ['.gitignore', '.github/x', 'a/HEAD', 'my.git/x']
  const found = [own, records, others].map(paths => paths.filter(isGits))
  rmSync(folder, { recursive: true })
  expect(found).toEqual([own, records, []])
})
