// `npm start` needs these also before anything is installed or built, so this is plain JavaScript.
import { accessSync, constants, lstatSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** @param {string} path */
export function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    // Node.js can't follow the links by which Windows starts programs of its Store, such as PowerShell 7 and Python.
    const info = process.platform === 'win32' ? lstatSync(path) : statSync(path)
    return info.isFile() || info.isSymbolicLink()
  } catch {
    return false
  }
}

/** The folder in which programs store their data, each in a subfolder. */
export function applicationData() {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}
