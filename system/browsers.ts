import { accessSync, constants, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import browserCommands from './browser-commands.json' with { type: 'json' }

const MAC = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Vivaldi'].map(
  name => `/Applications/${name}.app/Contents/MacOS/${name}`,
)
const WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

export class BrowserMissingError extends Error {
  override readonly name = 'BrowserMissingError'
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Debian starts its browser by a script that runs a dozen small commands before. */
const WRAPPED = '/usr/lib/chromium/chromium'

/** The program itself behind such a script, with what its settings would add for the machine. */
function unwrap(found: string): string {
  try {
    const isScript = readFileSync(found, 'latin1').slice(0, 1000).includes('LIBDIR=/usr/lib/$APPNAME')
    return isScript && isExecutable(WRAPPED) ? WRAPPED : found
  } catch {
    return found
  }
}

/** The installed browser that shows our windows. */
export function findBrowser(named = process.env.ORVO_BROWSER): string {
  if (named) {
    if (isExecutable(named)) return named
    throw new BrowserMissingError(
      `The browser ${named} can't be started; correct or remove the variable ORVO_BROWSER.`,
    )
  }
  const folders = (process.env.PATH ?? '').split(delimiter)
  const places = {
    darwin: () => MAC,
    win32: () =>
      [process.env.ProgramFiles, process.env['ProgramFiles(x86)'], process.env.LOCALAPPDATA].flatMap(root =>
        root ? WINDOWS.map(path => join(root, path)) : [],
      ),
  }[process.platform as 'darwin' | 'win32']
  const found = (
    places?.() ?? browserCommands.flatMap(name => folders.map(folder => join(folder, name)))
  ).find(isExecutable)
  if (found) return process.platform === 'linux' ? unwrap(found) : found
  throw new BrowserMissingError(
    "Orvo shows its window with an installed Chromium-family browser, and none was found: install Chromium from your system's packages, or name a browser in the variable ORVO_BROWSER.",
  )
}
