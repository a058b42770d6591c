/*
 * Builds real folders and symbolic links in the system's temporary folder, then checks which paths
 * are resolved, counted as Git's own, or refused. Each test collects its results and removes its
 * folder before comparing, so a failed expectation leaves nothing on disk.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { isInGitFolder, requireInRepository, resolveInside } from './resolve-inside.ts'

test("no link leads out of an agent's folder, even if its target doesn't exist yet", () => {
  // The temporary folder can itself lie behind a link, as on macOS, and the expected paths are
  // compared as text.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-inside-')))
  const root = join(folder, 'project')
  mkdirSync(root)
  // Relative targets count from the link's own folder, so this one ends beside the project, while
  // "later" stays inside.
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
  // The project itself lies below a ".git" folder, yet ordinary names in it must not count as
  // Git's.
  const root = join(folder, '.git', 'project')
  mkdirSync(join(root, 'records'), { recursive: true })
  writeFileSync(join(root, 'records', 'HEAD'), 'ref: refs/heads/main')
  writeFileSync(join(root, '.git'), 'gitdir: ./records')
  symlinkSync('records', join(root, 'link'))
  const isGits = (path: string) => isInGitFolder(root, join(root, path))
  // Some file systems open ".git" under these spellings too: they ignore case, trailing dots or
  // invisible characters, or offer short names.
  const own = ['.git', 'a/.git/config', '.GIT/config', 'git~1/hooks/x', '.git./config', '.g\u200cit/config']
  const records = ['records/config', 'link/config']
  const others = ['.gitignore', '.github/x', 'a/HEAD', 'my.git/x']
  const found = [own, records, others].map(paths => paths.filter(isGits))
  rmSync(folder, { recursive: true })
  expect(found).toEqual([own, records, []])
})

test('no link leads out of a repository, except from a home folder that is one', () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-links-')))
  const home = join(folder, 'home')
  for (const path of ['disk/code/shop/.git', 'home/.git', 'home/app/.git'])
    mkdirSync(join(folder, path), { recursive: true })
  symlinkSync(join(folder, 'disk', 'code'), join(home, 'code'))
  symlinkSync(home, join(home, 'app', 'out'))
  symlinkSync('.git', join(home, 'app', 'in'))
  vi.stubEnv('HOME', home)
  const isRefused = (path: string) => {
    try {
      requireInRepository(join(home, path))
      return false
    } catch {
      return true
    }
  }
  const refused = ['code', 'code/shop', 'app', 'app/in', 'app/out', 'app/out/code/shop'].filter(isRefused)
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
  // "code/shop" and "app/out/code/shop" end in the same folder, but the second first leaves the
  // repository "app".
  expect(refused).toEqual(['app/out', 'app/out/code/shop'])
})
