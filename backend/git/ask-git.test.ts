/*
 * Plays a Mac without and then with developer tools by putting a fake `xcode-select` into the
 * path, and commits in both situations. Two files serve as evidence: one that git's trace creates
 * once git starts, and one that a commit hook fills with its language.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findProgram } from '@system/programs.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runGit } from './run-git.ts'
import { TestRepository } from './test-repository.ts'

test.runIf(findProgram('git') === '/usr/bin/git')(
  'on macOS, no dialog offers to install git, and its hooks get a language that exists there',
  async () => {
    const repo = new TestRepository()
    const [started, language] = ['started', 'language'].map(name => join(repo.folder, name)) as [
      string,
      string,
    ]
    // Registered before anything is stubbed, so that a failed expectation doesn't leave the stubs
    // to other tests.
    onTestFinished(async () => {
      vi.restoreAllMocks()
      vi.unstubAllEnvs()
      await repo.remove()
    })
    writeFileSync(join(repo.cwd, '.git/hooks/pre-commit'), `#!/bin/sh\necho "$LC_ALL" > "${language}"\n`, {
      mode: 0o755,
    })
    /** Without the developer tools, `xcode-select -p` fails, and `/usr/bin/git` is a placeholder that opens a dialog. */
    const setTools = (answer: string) =>
      writeFileSync(join(repo.folder, 'xcode-select'), `#!/bin/sh\n[ "$*" = -p ] && ${answer}\n`, {
        mode: 0o755,
      })
    vi.stubEnv('PATH', `${repo.folder}${delimiter}${process.env.PATH}`)
    // Git writes into this file whenever it is started.
    vi.stubEnv('GIT_TRACE', started)
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
    const commit = () => runGit(repo.cwd, ['commit', '--allow-empty', '-m', 'First'])
    // The failing answer has to come first, because `requireGit` remembers for the rest of the
    // process that git is there.
    setTools('exit 2')
    await expect(commit()).rejects.toThrow('Git was not found')
    // No trace file means that git wasn't even started.
    expect(existsSync(started)).toBe(false)
    setTools('echo /Library/Developer/CommandLineTools')
    await commit()
    expect(readFileSync(language, 'utf8')).toBe('en_US.UTF-8\n')
  },
)
