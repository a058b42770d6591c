import { realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

/** The folder in which programs store their data, each in a subfolder. */
export function applicationData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/**
 * Returns the one path by which a file or folder is stored and compared: absolute, without links, and spelled as its disk spells
 * it, also where that ignores case or Unicode forms. Git, too, answers with such paths. The end of a path that doesn't exist yet
 * stays as it is. In the backend's main process, wait for `whenAnswering` first: a lost network disk would block it.
 */
export function toRealPath(path: string): string {
  const given = resolve(path)
  try {
    const real = realpathSync.native(given)
    // Windows resolves the letter of a network drive, too. Many programs can't start in the folder that it returns.
    return real.startsWith('\\\\') && !given.startsWith('\\\\') ? given : real
  } catch {
    const parent = dirname(given)
    return parent === given ? given : join(toRealPath(parent), basename(given))
  }
}

/** Tells if two real paths name the same file or folder. On Linux, they can differ in case, if their disk ignores it. */
export function isSamePlace(one: string, other: string): boolean {
  if (one === other) return true
  if (one.normalize().toLowerCase() !== other.normalize().toLowerCase()) return false
  const [file, otherFile] = [one, other].map(path => statSync(path, { bigint: true, throwIfNoEntry: false }))
  return !!file && file.ino === otherFile?.ino && file.dev === otherFile.dev
}

/** The person's home folder, as a real path. */
export const homeFolder = (): string => toRealPath(homedir())
