import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Settings of the machine that would reach programs past the home folder: git's, npm's, and where the desktop keeps its files. */
const OF_THE_MACHINE = /^(GIT_|npm_config_|XDG_|SSH_AUTH_SOCK$|SSH_ASKPASS$)/i

/**
 * Gives all tests a temporary folder of the kind that people's files lie in: behind a link, and with a blank, an umlaut and an
 * apostrophe in its path. Its names are short, because the path of a socket has to fit into 108 bytes. The folder is deleted at the
 * end, with all that tests have left there. In it lies an empty home folder: with the settings of the person's own git, shells or
 * agents, a test could pass on one machine and fail on the next.
 */
export function useOrdinarySurroundings(): void {
  if (process.platform === 'win32') return
  const folder = mkdtempSync(join(tmpdir(), 'orvo-'))
  // Some tests start programs as another user.
  chmodSync(folder, 0o755)
  const name = "Zoë's M"
  mkdirSync(join(folder, 'disk', name), { recursive: true })
  symlinkSync('disk', join(folder, 'l'))
  process.env.TMPDIR = join(folder, 'l', name)
  process.env.HOME = join(folder, 'l', name, 'home')
  mkdirSync(process.env.HOME)
  for (const variable of Object.keys(process.env).filter(name => OF_THE_MACHINE.test(name)))
    delete process.env[variable]
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
}
