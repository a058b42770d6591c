import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { prepareShell } from './shell-integration.ts'

const { platform } = process
test.each(['bash', 'zsh'].filter(name => existsSync(`/bin/${name}`)))(
  'as a terminal of macOS, %s knows the tools of a login and keeps to the history of the person',
  name => {
    const home = mkdtempSync(join(tmpdir(), 'orvo-shell-'))
    onTestFinished(() => {
      Object.defineProperty(process, 'platform', { value: platform })
      rmSync(home, { recursive: true })
    })
    writeFileSync(join(home, `.${name === 'zsh' ? 'z' : 'bash_'}profile`), 'TOOLS=found\n')
    Object.defineProperty(process, 'platform', { value: 'darwin' })
    const env = { HOME: home, SHELL: `/bin/${name}`, PATH: process.env.PATH! }
    const shell = prepareShell(home, env)
    // There the settings for all users name the history by the folder of the start-up files.
    const HISTFILE = join(shell.env.ZDOTDIR ?? home, `.${name}_history`)
    const told = execFileSync(shell.file, [...shell.args, '-c', 'echo "$TOOLS $HISTFILE"'], {
      env: { ...env, ...shell.env, HISTFILE },
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    expect(String(told).trim()).toBe(`found ${home}/.${name}_history`)
  },
)
