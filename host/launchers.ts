import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { APP_LINK_SCHEME } from '@shared/app-links.ts'
import { removeSync } from '@system/files.ts'
import { applicationData } from '@system/places.ts'
import { APP_ID } from './runtime/app-identity.ts'
import { read, write } from './runtime/browser/browser-profile.ts'

const REGISTER_ON_MAC =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister'
/** Spotlight, Launchpad and the Dock look here for a person's own applications. */
const macApplications = () => join(homedir(), 'Applications')
const startMenu = () => join(applicationData(), 'Microsoft', 'Windows', 'Start Menu', 'Programs')

/** Source of an AppleScript application, as macOS passes links only to applications. */
function linkApplicationSource(command: string[]): string {
  const words = command.map(word => `quoted form of "${word.replace(/["\\]/g, '\\$&')}"`).join(' & " " & ')
  const start = (link: string) => `do shell script ${words}${link} & " >/dev/null 2>&1 &"`
  return `on open location link
  ${start(' & " " & quoted form of link')}
end open location
on run
  ${start('')}
end run
`
}

/** Makes the application by which macOS starts Orvo and opens its links, unless it is there already for the same command. */
export async function installOnMac(command: string[], icon: string): Promise<void> {
  const bundle = join(macApplications(), 'Orvo.app')
  const [mark, source] = ['open-link.applescript', 'new-open-link.applescript'].map(name =>
    join(applicationData(), 'Orvo', name),
  ) as [string, string]
  const text = linkApplicationSource(command)
  if (read(mark) === text && existsSync(bundle)) return
  write(source, text)
  mkdirSync(dirname(bundle), { recursive: true })
  const contents = join(bundle, 'Contents')
  const set = (name: string, ...value: string[]) => [
    'plutil',
    '-replace',
    name,
    ...value,
    join(contents, 'Info.plist'),
  ]
  const links = [{ CFBundleURLName: 'Orvo', CFBundleURLSchemes: [APP_LINK_SCHEME] }]
  for (const [program, ...args] of [
    ['osacompile', '-o', bundle, source],
    // Newer versions of macOS would take the icon of AppleScript from this file, whatever `applet.icns` is.
    ['rm', '-f', join(contents, 'Resources', 'Assets.car')],
    ['sips', '-s', 'format', 'icns', icon, '--out', join(contents, 'Resources', 'applet.icns')],
    set('CFBundleIdentifier', '-string', 'app.orvo.Orvo'),
    set('LSUIElement', '-bool', 'true'),
    set('CFBundleURLTypes', '-json', JSON.stringify(links)),
    // The application is signed again, because the changes have made its signature invalid.
    ['codesign', '--force', '--sign', '-', bundle],
    [REGISTER_ON_MAC, '-f', bundle],
  ] as [string, ...string[]][])
    await promisify(execFile)(program, args)
  // Written last, so that the next start tries again what has failed.
  write(mark, text)
}

/**
 * Source of a script for Windows Script Host that writes an entry of the Start menu. It contains all values, because the host would
 * take some words of the command for its own options. It reads only plain letters correctly.
 */
function entrySource(path: string, icon: string, program: string, args: string[]): string {
  const values = {
    // The first picture of the file.
    IconLocation: `${icon},0`,
    TargetPath: program,
    Arguments: args.map(word => `"${word}"`).join(' '),
  }
  const lines = Object.entries(values).map(([name, value]) => `entry.${name} = ${JSON.stringify(value)}`)
  const begin = `var entry = new ActiveXObject('WScript.Shell').CreateShortcut(${JSON.stringify(path)})`
  const source = [begin, ...lines, 'entry.Save()', ''].join('\n')
  return source.replace(/[^\0-~]/g, letter => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`)
}
/** Adds Orvo to the Start menu. `icon`: a picture, beside which there is the same one in the form that Windows needs. */
export async function installOnWindows([program, ...args]: string[], icon: string): Promise<void> {
  const script = join(applicationData(), 'Orvo', 'start-menu.js')
  const entry = join(startMenu(), 'Orvo.lnk')
  const full = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', program!)
  if (!write(script, entrySource(entry, icon.replace(/png$/, 'ico'), full, args)) && existsSync(entry)) return
  await promisify(execFile)('wscript.exe', ['//B', '//E:jscript', script])
}

function list(folder: string): string[] {
  try {
    return readdirSync(folder).map(name => join(folder, name))
  } catch {
    return []
  }
}
/** Whether a browser has made this launcher for Orvo's page. Windows writes such files with two bytes for each letter. */
function isOfBrowser(launcher: string): boolean {
  const file = launcher.endsWith('.app') ? join(launcher, 'Contents', 'Info.plist') : launcher
  try {
    const data = readFileSync(file)
    return data.includes(APP_ID) || data.includes(APP_ID, 0, 'utf16le')
  } catch {
    return false
  }
}
/**
 * Deletes the launchers that the browser makes for each installed page. They would open Orvo's window without Orvo. The browser makes
 * them anew while it runs, so call this when it has ended.
 */
export function removeBrowserLaunchers(): void {
  // OneDrive moves the desktop into its own folder.
  const desktops = [homedir(), process.env.OneDrive].flatMap(place => (place ? join(place, 'Desktop') : []))
  const places = {
    darwin: [macApplications()],
    win32: [startMenu(), ...desktops],
  }[process.platform as 'darwin' | 'win32']
  // The browser puts them into a folder that has the browser's name.
  for (const path of (places ?? []).flatMap(place => [place, ...list(place)]).flatMap(list))
    if (/\.(app|lnk)$/.test(path) && isOfBrowser(path)) removeSync(path)
}
