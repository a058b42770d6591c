import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where programs keep what is theirs, each in a folder of its own. */
export function applicationData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}
