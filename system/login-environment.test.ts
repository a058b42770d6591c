/*
 * Real shells read start-up files that these tests write into a temporary home, and
 * `readLoginEnvironment` has to report what comes of them. The first group expects variables,
 * `PATH` and umask; the second expects null when the shell never gets to print them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readLoginEnvironment } from './login-environment.ts'
import { findProgram } from './programs.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('ORVO_PROFILE', home)
  // With this set, zsh would look there for its start-up files instead of in `home`.
  vi.stubEnv('ZDOTDIR', undefined)
  // `/first` marks where the inherited `PATH` begins, so a test can tell what was put before it.
  vi.stubEnv('PATH', `/first:${process.env.PATH}`)
  // What the distribution gives to every new account.
  writeFileSync(join(home, '.profile'), '[ -n "$BASH_VERSION" ] && . "$HOME/.bashrc"\nexport FROM_LOGIN=1\n')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

/** Like nvm, adds the folder of a chosen version, and greets. */
const VERSIONS = `umask 027
export TOOLS="$HOME/tools 'é'"
use() { PATH="$TOOLS/bin:$PATH"; }
use
export LINES_OF_TEXT='one
two=2'
export GPG_TTY=$(tty)
echo "Good morning!"
`
test.each([
  ['bash', '.bashrc', `[ -z "$PS1" ] && return\n${VERSIONS}`],
  ['bash', '.bashrc', `case $- in *i*) ;; *) return ;; esac\n${VERSIONS}`],
  ['bash', '.bash_profile', VERSIONS],
  ['zsh', '.zshrc', `[[ -o interactive ]] || return\n${VERSIONS}`],
  ['zsh', '.zprofile', VERSIONS],
])('in %s, tools are found that %s adds', async (name, file, text) => {
  const shell = findProgram(name)
  if (!shell) return
  vi.stubEnv('SHELL', shell)
  writeFileSync(join(home, file), text)
  const { umask, variables: found } = (await readLoginEnvironment())!
  // The printed digits are read as octal, so `027` becomes 23.
  expect(umask).toBe(0o027)
  expect(found).toMatchObject({ TOOLS: `${home}/tools 'é'`, LINES_OF_TEXT: 'one\ntwo=2' })
  // Terminals read `.bashrc` each time, so its tools come first there.
  const follows = file === '.bashrc' ? ':/first:' : ''
  expect(found.PATH).toContain(`${home}/tools 'é'/bin${follows}`)
  expect(found).not.toHaveProperty('ORVO_PROFILE')
  for (const name of ['PWD', 'GPG_TTY']) expect(found).not.toHaveProperty(name)
})

// The first two cases end by the time limit, the other two because the shell closes without having
// printed the mark.
test.each([
  ['hangs', 'sleep 100'],
  ['asks', 'until read answer; do sleep 0.1; done; : "${answer:?}"'],
  ['fails', 'exit 1'],
  ['replaces the shell', 'exec true'],
])('a start-up file that %s tells nothing', async (_, text) => {
  vi.stubEnv('SHELL', '/bin/bash')
  // The guard lets a shell without a prompt pass, so the text runs in the interactive one.
  writeFileSync(join(home, '.bashrc'), `[ -z "$PS1" ] && return\n${text}\n`)
  expect(await readLoginEnvironment(1000)).toBe(null)
})
