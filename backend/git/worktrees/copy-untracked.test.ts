import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectiveCopyPatterns } from './copy-patterns.ts'
import { copyUntracked, previewCopies } from './copy-untracked.ts'
import { initRepository } from '../init-repository.ts'

let folder: string
let cwd: string
let target: string
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-copy-'))
  cwd = join(folder, 'project')
  for (const path of ['app/config', 'node_modules/x']) mkdirSync(join(cwd, path), { recursive: true })
  const files = [
    '.env',
    '.env.example',
    'app/.env',
    'app/config/local.json',
    'node_modules/x/.env',
    'app/main.ts',
  ]
  for (const path of files) writeFileSync(join(cwd, path), path)
  writeFileSync(join(cwd, '.gitignore'), '.env*\nnode_modules\nlocal.json\n')
  symlinkSync('.env', join(cwd, '.env.link'))
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  await initRepository({ cwd })
  target = await addTree()
})
/** Creates a worktree in which only the file `.gitignore` is checked out. */
async function addTree(): Promise<string> {
  const git = (...args: string[]) => execFileSync('git', args, { cwd })
  git('add', '.gitignore')
  git('-c', 'user.name=a', '-c', 'user.email=a@b.c', 'commit', '-qm', 'first')
  git('worktree', 'add', '-q', '../worktree')
  return join(folder, 'worktree')
}
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('a new worktree gets the untracked files that match the patterns, and keeps its own', async () => {
  const settings = {
    allProjects: ['# secrets', '.env*', '../x'],
    projectOverrides: { p: ['!.env.example', 'app/config/'] },
  }
  const patterns = effectiveCopyPatterns(settings, 'p')
  expect(patterns).toEqual(['.env*', '!.env.example', 'app/config/'])
  const names = (await previewCopies({ cwd, patterns })).files.map(({ path, kind }) => `${kind} ${path}`)
  expect(names.toSorted()).toEqual([
    'file .env',
    'file app/.env',
    'file app/config/local.json',
    'symlink .env.link',
  ])
  writeFileSync(join(target, '.env'), 'own')
  // A folder that git tracks may be a link that leads out of the worktree. Nothing may be copied through it.
  mkdirSync(join(folder, 'elsewhere'))
  symlinkSync('../elsewhere', join(target, 'app'))
  expect(await copyUntracked({ cwd, folder: target, patterns })).toEqual({ missing: [], reason: '' })
  expect(readdirSync(target).toSorted()).toEqual(['.env', '.env.link', '.git', '.gitignore', 'app'])
  expect(readFileSync(join(target, '.env'), 'utf8')).toBe('own')
  expect(existsSync(join(folder, 'elsewhere/.env'))).toBe(false)
})

test('all matching files are copied, however many, and one that cannot be is told', async () => {
  const names = Array.from({ length: 2100 }, (_, at) => `${at}.js`)
  for (const name of names) writeFileSync(join(cwd, 'node_modules/x', name), '')
  // A file lies where the folder of another has to be.
  writeFileSync(join(target, 'app'), '')
  const patterns = ['node_modules', 'local.json']
  const { files, total } = await previewCopies({ cwd, patterns })
  expect([files.length, total]).toEqual([2000, 2102])
  const { missing } = await copyUntracked({ cwd, folder: target, patterns })
  expect(missing).toEqual(['app/config/local.json'])
  expect(readdirSync(join(target, 'node_modules/x')).length).toBe(2101)
})

test("an untracked file that git doesn't ignore isn't copied into a worktree", async () => {
  const patterns = ['main.ts', '.env', 'secret.json']
  writeFileSync(join(cwd, 'secret.json'), 'hunter2')
  expect(await previewCopies({ cwd, patterns })).toMatchObject({
    total: 2,
    unignored: ['app/main.ts', 'secret.json'],
  })
  // This line isn't committed, so the worktree doesn't have it.
  appendFileSync(join(cwd, '.gitignore'), 'secret.json\n')
  const { missing, reason } = await copyUntracked({ cwd, folder: target, patterns })
  expect([missing, reason]).toEqual([['app/main.ts', 'secret.json'], expect.stringContaining('.gitignore')])
  const status = execFileSync('git', ['status', '--porcelain'], { cwd: target, encoding: 'utf8' })
  expect([status, existsSync(join(target, 'app/.env'))]).toEqual(['', true])
})
