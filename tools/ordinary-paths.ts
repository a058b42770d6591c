import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Gives all tests a temporary folder of the kind that people's files lie in: behind a link, and with a blank, an umlaut and an
 * apostrophe in its path. Its names are short, because the path of a socket has to fit into 108 bytes. The folder is deleted at the
 * end, with all that tests have left there.
 */
export function useOrdinaryPaths(): void {
  if (process.platform === 'win32') return
  const folder = mkdtempSync(join(tmpdir(), 'orvo-'))
  // Some tests start programs as another user.
  chmodSync(folder, 0o755)
  const name = "Zoë's M"
  mkdirSync(join(folder, 'disk', name), { recursive: true })
  symlinkSync('disk', join(folder, 'l'))
  process.env.TMPDIR = join(folder, 'l', name)
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
}
