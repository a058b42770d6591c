// The browser that shows Orvo's window. `npm start` chooses it before anything is built, so this is plain JavaScript.
import {
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, dirname, isAbsolute, join } from 'node:path'
import { applicationData, isProgram } from './before-build.mjs'

const WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Vivaldi\\Application\\vivaldi.exe',
]
const LINUX = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
  'vivaldi-stable',
  '/var/lib/flatpak/exports/bin/org.chromium.Chromium',
  '/var/lib/flatpak/exports/bin/com.google.Chrome',
]
/** Debian starts Chromium with a script that first runs a dozen small commands. */
const WRAPPED = '/usr/lib/chromium/chromium'

export class BrowserMissingError extends Error {
  name = 'BrowserMissingError'
}

/**
 * Paths at which this system may have browsers, in order of preference. None on macOS, which takes all running copies of a browser
 * for one: links and clicks in the Dock that are meant for the person's own windows would go to Orvo's.
 */
function listPlaces() {
  const { env, platform } = process
  if (platform === 'darwin') return []
  if (platform === 'win32')
    return [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].flatMap(root =>
      root ? WINDOWS.map(path => join(root, path)) : [],
    )
  const folders = (env.PATH ?? '').split(delimiter)
  return LINUX.flatMap(name => (isAbsolute(name) ? name : folders.map(folder => join(folder, name))))
}

/**
 * The text of a script that starts a browser; empty for the browser itself.
 *
 * @param {string} path
 */
function readScript(path) {
  let file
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

/**
 * @typedef {object} InstalledBrowser
 * @property {string} path
 * @property {string | null} confinedTo The only folder to which a sandboxed browser can write.
 */

/**
 * @param {string} path
 * @returns {InstalledBrowser}
 */
function examine(path) {
  if (process.platform !== 'linux') return { path, confinedTo: null }
  const script = readScript(path)
  // Snaps are links to the program that starts all snaps.
  const isSnap = /^\/snap\/|\/snap$/.test(realpathSync(path))
  const snap = isSnap ? path : /\/snap\/bin\/[\w-]+/.exec(script)?.[0]
  if (snap) return { path, confinedTo: join(homedir(), 'snap', snap.split('/').at(-1) ?? '', 'common') }
  const flatpak = /\/flatpak\/exports\/bin\/([\w.-]+)$/.exec(path)?.[1]
  if (flatpak) return { path, confinedTo: join(homedir(), '.var', 'app', flatpak, 'data') }
  // Starts the program itself, without the options that the script would add.
  const isWrapped = script.includes('LIBDIR=/usr/lib/$APPNAME') && isProgram(WRAPPED)
  return { path: isWrapped ? WRAPPED : path, confinedTo: null }
}

/** All installed browsers that can show Orvo's window. Those that can write to any folder come first. */
export function listBrowsers() {
  const found = listPlaces().filter(isProgram).map(examine)
  // Folders in PATH can lead to each other.
  const all = [...new Map(found.map(browser => [browser.path, browser])).values()]
  return [...all.filter(({ confinedTo }) => !confinedTo), ...all.filter(({ confinedTo }) => confinedTo)]
}

/** The folder of the browser that Orvo has fetched for itself, "Chrome for Testing". */
export const ownBrowserFolder = () => join(applicationData(), 'Orvo', 'own-browser')
const choiceFile = () => join(applicationData(), 'Orvo', 'chosen-browser')

/** The browser that `npm start` has tried and chosen; null if there is none, or if it was removed. */
export function readChoice() {
  try {
    const path = readFileSync(choiceFile(), 'utf8')
    return isProgram(path) ? path : null
  } catch {
    return null
  }
}
/** @param {string} path */
export function choose(path) {
  mkdirSync(dirname(choiceFile()), { recursive: true, mode: 0o700 })
  writeFileSync(choiceFile(), path)
}
/** Has the next `npm start` choose anew, because this browser refuses. */
export const forgetChoice = () => rmSync(choiceFile(), { force: true })

/**
 * The browser that shows Orvo's windows.
 *
 * @returns {InstalledBrowser}
 */
export function findBrowser(named = process.env.ORVO_BROWSER) {
  if (named) {
    if (isProgram(named)) return { ...examine(named), path: named }
    throw new BrowserMissingError(
      `The browser ${named} can't be started; correct or remove the variable ORVO_BROWSER.`,
    )
  }
  const chosen = readChoice()
  const [browser] = chosen ? [examine(chosen)] : listBrowsers()
  if (browser) return browser
  throw new BrowserMissingError(
    'Orvo has no browser that could show its window. Run "npm start" in a terminal, in the folder with Orvo\'s code: it offers one.',
  )
}

/**
 * Tells by a browser's own messages which rule of the person's organisation keeps it from showing Orvo's window; null if none does.
 *
 * @param {string} complaint
 */
export function findRule(complaint) {
  if (complaint.includes('remote debugging is disallowed')) return 'RemoteDebuggingAllowed'
  return complaint.includes('Target.attachToTarget: Not allowed') ? 'DeveloperToolsAvailability' : null
}
