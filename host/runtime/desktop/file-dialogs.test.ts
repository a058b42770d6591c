/*
 * Tests the macOS dialogs without a Mac by putting a shell script named `osascript` first in the
 * search path. It records its arguments in a file and then plays the given answer, so both the
 * request and the handling of the result can be checked.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { showDialog } from './file-dialogs.ts'

test.skipIf(process.platform === 'win32')(
  'on macOS, a dialog begins in the given folder, and a chosen one has no slash at its end',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'orvo-dialog-'))
    const asked = join(home, 'asked')
    const answer = (script: string) =>
      writeFileSync(join(home, 'osascript'), `#!/bin/sh\nprintf '%s\\n' "$@" > "${asked}"\n${script}\n`, {
        mode: 0o755,
      })
    // The ampersand and quotes would show up a path that was pasted into the script text instead
    // of being passed as an argument.
    mkdirSync(join(home, 'R&D "new"'))
    vi.stubEnv('PATH', `${home}:${process.env.PATH}`)
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
    onTestFinished(() => {
      vi.restoreAllMocks()
      vi.unstubAllEnvs()
      rmSync(home, { recursive: true })
    })
    const defaultPath = join(home, 'R&D "new"')
    // Neither the final slash nor the extra empty line may reach the result.
    answer(`echo '/Users/zoë/code/'; echo`)
    expect(await showDialog({ kind: 'folder', defaultPath })).toEqual(['/Users/zoë/code'])
    const script = readFileSync(asked, 'utf8')
    expect(script).toContain('set chosen to (choose folder default location (POSIX file (item 2 of argv)))\n')
    expect(script).toMatch(/\nend run\n\n.*R&D "new"\n$/)
    // Cancelling is a failed exit with code -128 in the error text, and has to give null instead
    // of an error.
    answer(`echo '0:13: execution error: User canceled. (-128)' >&2; exit 1`)
    expect(await showDialog({ kind: 'save', defaultPath: join(defaultPath, 'report.md') })).toBeNull()
    expect(readFileSync(asked, 'utf8')).toContain(
      'choose file name default name (item 1 of argv) default location (POSIX file (item 2 of argv))',
    )
  },
)
