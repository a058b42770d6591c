import { realpath } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

/** The folder in which programs store their data, each in a subfolder. */
export function applicationData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** The path with the actual case of its names, on systems that ignore case. */
export async function toOwnCase(path: string): Promise<string> {
  if (process.platform !== 'darwin' && process.platform !== 'win32') return path
  const own = await promisify(realpath.native)(path).catch(() => path)
  // If the path contains a link, it is returned as it was given.
  return own.toLowerCase() === path.toLowerCase() ? own : path
}
