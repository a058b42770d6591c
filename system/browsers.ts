import { closeSync, openSync, readSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'
import browserCommands from './browser-commands.json' with { type: 'json' }
import { isProgram } from './programs.ts'

const MAC = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Vivaldi']
const WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Vivaldi\\Application\\vivaldi.exe',
]
/** Debian starts Chromium with a script that first runs a dozen small commands. */
const WRAPPED = '/usr/lib/chromium/chromium'

export class BrowserMissingError extends Error {
  override readonly name = 'BrowserMissingError'
}

/** Paths at which this system may have browsers, in order of preference. */
function listPlaces(): string[] {
  const { env, platform } = process
  if (platform === 'darwin')
    return ['/Applications', join(homedir(), 'Applications')].flatMap(folder =>
      MAC.map(name => `${folder}/${name}.app/Contents/MacOS/${name}`),
    )
  if (platform === 'win32')
    return [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].flatMap(root =>
      root ? WINDOWS.map(path => join(root, path)) : [],
    )
  const folders = (env.PATH ?? '').split(delimiter)
  return browserCommands.flatMap(name =>
    isAbsolute(name) ? name : folders.map(folder => join(folder, name)),
  )
}

/** The text of a script that starts a browser; empty for the browser itself. */
function readScript(path: string): string {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const head = Buffer.alloc(4000)
    const text = head.toString('latin1', 0, readSync(file, head))
    return text.startsWith('#!') ? text : ''
  } catch {
    return ''
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

export interface InstalledBrowser {
  path: string
  /** The only folder to which a sandboxed browser can write. */
  confinedTo: string | null
}

function examine(path: string): InstalledBrowser {
  if (process.platform !== 'linux') return { path, confinedTo: null }
  const script = readScript(path)
  // Snaps are links to the program that starts all snaps.
  const isSnap = /^\/snap\/|\/snap$/.test(realpathSync(path))
  const snap = isSnap ? path : /\/snap\/bin\/[\w-]+/.exec(script)?.[0]
  if (snap) return { path, confinedTo: join(homedir(), 'snap', snap.split('/').at(-1)!, 'common') }
  const flatpak = /\/flatpak\/exports\/bin\/([\w.-]+)$/.exec(path)?.[1]
  if (flatpak) return { path, confinedTo: join(homedir(), '.var', 'app', flatpak, 'data') }
  // Starts the program itself, without the options that the script would add.
  const isWrapped = script.includes('LIBDIR=/usr/lib/$APPNAME') && isProgram(WRAPPED)
  return { path: isWrapped ? WRAPPED : path, confinedTo: null }
}

/** The installed browser that shows Orvo's windows. One that can write to any folder is preferred. */
export function findBrowser(named = process.env.ORVO_BROWSER): InstalledBrowser {
  if (named) {
    if (isProgram(named)) return { ...examine(named), path: named }
    throw new BrowserMissingError(
      `The browser ${named} can't be started; correct or remove the variable ORVO_BROWSER.`,
    )
  }
  let confined: InstalledBrowser | undefined
  for (const place of listPlaces()) {
    if (!isProgram(place)) continue
    const browser = examine(place)
    if (!browser.confinedTo) return browser
    confined ??= browser
  }
  if (confined) return confined
  throw new BrowserMissingError(
    "Orvo shows its window with an installed Chromium-family browser, and none was found: install Chromium from your system's packages, or name a browser in the variable ORVO_BROWSER.",
  )
}
