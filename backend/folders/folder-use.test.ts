/*
 * Ties programs to folders in two ways: from a fixed listing, and from a real shell in a temporary
 * folder, whose command `findProgramIn` has to find through `lsof` while the platform is faked.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findProgram } from '@system/programs.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findProgramIn, readOpenFiles } from './folder-use.ts'

test('finds where programs run from the output of `lsof`', () => {
  const text = `p10 R1 czsh fcwd n/home/me/shop f0 n/dev/ttys001
p11 R1 czsh fcwd n/home/me
p12 R11 cnode fcwd n/home/me/shop/web ftxt n/usr/bin/node f20 n*:3000`.replaceAll(' ', '\n')
  // Shell 10 is nobody's parent, so it waits; 11 is the parent of 12, so it doesn't. `*:3000` is
  // no path and is dropped.
  expect(readOpenFiles(text)).toMatchObject([
    { pid: 10, name: 'zsh', folder: '/home/me/shop', isWaiting: true },
    { pid: 11, isWaiting: false },
    { pid: 12, name: 'node', folder: '/home/me/shop/web', files: ['/usr/bin/node'], isWaiting: false },
  ])
})

test.runIf(process.platform === 'linux' && findProgram('lsof'))(
  'on macOS, a program is found in a folder with umlauts, also if Orvo was started from the Dock',
  async () => {
    const home = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-use-')))
    const folder = join(home, 'Übung 1\\2')
    mkdirSync(folder)
    // The shell that waits for the program works there, too.
    const shell = spawn('sh', ['-c', 'sleep 600; true'], { cwd: folder, detached: true })
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
    // The Dock starts programs without a language.
    for (const name of ['LANG', 'LC_ALL', 'LC_CTYPE']) vi.stubEnv(name, undefined)
    onTestFinished(() => {
      vi.restoreAllMocks()
      vi.unstubAllEnvs()
      // The negative number ends the whole process group, which `detached` made, so `sleep`
      // doesn't outlive its shell.
      process.kill(-shell.pid!)
      rmSync(home, { recursive: true })
    })
    // Polls because `sleep` starts a moment after the shell, which counts as waiting until then.
    await expect.poll(() => findProgramIn(folder)).toBe('sleep')
  },
)
