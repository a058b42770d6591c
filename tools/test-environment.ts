import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { readChoice } from '../system/browsers.mjs'

/**
 * Environment variables by which programs would still find the person's settings, although the home folder is replaced: those of
 * git, npm and the desktop.
 */
const PERSONAL_VARIABLES = /^(GIT_|npm_config_|XDG_|SSH_AUTH_SOCK$|SSH_ASKPASS$)/i

/**
 * Creates a temporary folder for all tests whose path is as difficult as people's own: behind a link, with a blank, an umlaut and
 * an apostrophe. Its names are short, because the path of a socket has to fit into 108 bytes. The folder is deleted at the end,
 * with all files that tests have left there. It also contains an empty home folder, because a test could pass or fail by the
 * settings of the person's own git, shells or agents.
 */
export function setUpTestEnvironment(): void {
  if (process.platform === 'win32') return
  // The chosen browser is found by files in the home folder, which is replaced below.
  process.env.ORVO_BROWSER ||= readChoice() ?? ''
  const folder = mkdtempSync(join(tmpdir(), 'orvo-'))
  // Some tests start programs as another user.
  chmodSync(folder, 0o755)
  const name = "Zoë's M"
  mkdirSync(join(folder, 'disk', name), { recursive: true })
  symlinkSync('disk', join(folder, 'l'))
  process.env.TMPDIR = join(folder, 'l', name)
  process.env.HOME = join(folder, 'l', name, 'home')
  mkdirSync(process.env.HOME)
  // Terminals start the shell that this variable names. A CI system has none, and developers have several.
  process.env.SHELL = '/bin/bash'
  for (const variable of Object.keys(process.env).filter(name => PERSONAL_VARIABLES.test(name)))
    delete process.env[variable]
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
}
