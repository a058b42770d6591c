import { realpath } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

/** Where programs keep what is theirs, each in a folder of its own. */
export function applicationData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** A path as the system itself writes it, where it takes a name in small letters for the same in large ones. */
export async function toOwnCase(path: string): Promise<string> {
  if (process.platform !== 'darwin' && process.platform !== 'win32') return path
  const own = await promisify(realpath.native)(path).catch(() => path)
  // A link is shown where it lies.
  return own.toLowerCase() === path.toLowerCase() ? own : path
}
