import { existsSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { cloneRepository } from './clone-repository.ts'
import { runGit } from './run-git.ts'

test('clones into a new folder, never over existing files or outside the chosen folder', async () => {
  const home = mkdtempSync(join(tmpdir(), 'orvo-clone-'))
  await runGit(home, ['init', '--quiet', '--bare', 'shop.git'])
  vi.stubEnv('ORVO_DATA', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const url = `file://${home}/shop.git`
  const parentDir = join(home, 'new', 'projects')
  const path = await cloneRepository({ url, parentDir })
  expect(path).toBe(join(parentDir, 'shop'))
  expect(existsSync(join(path, '.git'))).toBe(true)

  writeFileSync(join(path, 'mine.txt'), 'mine')
  await expect(cloneRepository({ url, parentDir })).rejects.toThrow('already exists')
  expect(existsSync(join(path, 'mine.txt'))).toBe(true)
  await expect(cloneRepository({ url: `file://${home}/..`, parentDir })).rejects.toThrow('no repository')
  mkdirSync(join(home, 'autostart'))
  mkdirSync(join(home, 'linked'))
  symlinkSync(join(home, 'autostart'), join(home, 'linked', 'shop'))
  await expect(cloneRepository({ url, parentDir: join(home, 'linked') })).rejects.toThrow('is a link')
  const option = `--upload-pack=touch ${home}/ran`
  await expect(cloneRepository({ url: option, parentDir })).rejects.toThrow('repository')
  expect(existsSync(join(home, 'ran'))).toBe(false)
})
