import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { toErrorMessage } from '@shared/errors.ts'
import {
  BrowserMissingError,
  findBrowser,
  findRule,
  forgetChoice,
  ownBrowserFolder,
} from '@system/browsers.mjs'
import { leaveConsole, outliveTerminal } from '@system/own-start.ts'
import { leaveNpm, leaveTerminal, setOwnShell } from '@system/person-environment.ts'
import { applicationData } from '@system/places.ts'
import { migrateLegacyProfile } from './profile-migration.ts'
import { callBrowserEarly, findPlace } from './runtime/browser/early-browser.ts'
import { ForeignLockError, ProfileInUseError, refuseOtherComputer } from './runtime/browser/profile-lock.ts'
import { InstanceSilentError, lockInstance } from './runtime/instance-lock.ts'
import { isDev } from './sidecar-process.ts'

// Contains only what must run before the browser starts. The rest of the host is loaded meanwhile.

const appDisplayName = 'Orvo'
/** Name of the data folder in earlier versions. */
const legacyUserDataDirName = 'Velmora'

/** Folder of settings and data. `ORVO_PROFILE` sets another one, so that several instances can run. */
function profileFolder(): string {
  if (process.env.ORVO_PROFILE) return resolve(process.env.ORVO_PROFILE)
  const folder = applicationData()
  const profile = join(folder, appDisplayName)
  migrateLegacyProfile(join(folder, legacyUserDataDirName), profile)
  return profile
}

async function main(): Promise<void> {
  if (leaveConsole()) return
  outliveTerminal()
  let end = (): void => process.exit(130)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => end())
  leaveNpm()
  leaveTerminal()
  setOwnShell()
  const profile = profileFolder()
  mkdirSync(profile, { recursive: true, mode: 0o700 })
  // The folder of the start may be deleted while Orvo is open, and git fails in a deleted folder.
  process.chdir(profile)

  const argv = process.argv.slice(2)
  const early: string[][] = []
  let receive = (given: string[]) => early.push(given) > 0
  const place = findPlace(join(profile, 'browser'), process.env.ORVO_HEADLESS === '1')
  await refuseOtherComputer(place.userDataDir, join(profile, 'data', 'orvo.db'))
  const address = isDev ? null : await lockInstance(profile, argv, given => receive(given))
  if (!isDev && !address) {
    console.log('Orvo is open already. To open another version, close that window first.')
    return
  }

  const called = await callBrowserEarly(place)
  const { openApplication } = await import('./application.ts')
  await openApplication({
    profile,
    address,
    argv,
    place,
    called,
    onSignal: quit => void (end = quit),
    onSecond(listener) {
      receive = listener
      early.forEach(listener)
    },
  })
}

/** Explains that the person's organisation doesn't let the browser show Orvo's window, and has the next `npm start` offer another. */
function explainRule(rule: string): string {
  const { path } = findBrowser()
  const what = `The rules of your organisation for the browser ${path} keep it from showing Orvo's window: "${rule}" forbids programs to control its pages.`
  if (path.startsWith(ownBrowserFolder()))
    return `${what} Ask who manages this computer to allow that for "Chrome for Testing", which has rules of its own.`
  if (process.env.ORVO_BROWSER) return `${what} Name another one in the variable ORVO_BROWSER, or remove it.`
  forgetChoice()
  return `${what} Run "npm start" in a terminal, in the folder with Orvo's code: it offers another browser.`
}

const UNWRITABLE = /^(EACCES|EPERM|EROFS|ENOSPC):/
/** A sentence for errors that the person can fix; null for others. */
function explain(error: unknown): string | null {
  const isExplained = [BrowserMissingError, ForeignLockError, InstanceSilentError, ProfileInUseError].some(
    kind => error instanceof kind,
  )
  if (isExplained) return (error as Error).message
  const message = toErrorMessage(error)
  const rule = findRule(message)
  if (rule) return explainRule(rule)
  // After a single start with `sudo`, some of the person's files can belong to root.
  if (UNWRITABLE.test(message))
    return `Orvo can't use its own data: ${message}\nMake sure that everything in its data folder is yours, not root's, and that the disk has free space. Then start it again.`
  // The following errors are recognized by the browser's messages.
  if (message.includes('No usable sandbox'))
    return "The browser that shows Orvo's window can't confine its pages here: install the package chromium-sandbox, then start again."
  if (/No space left on device|Disk quota exceeded/i.test(message))
    return "The disk is full, so the browser that shows Orvo's window can't start. Free some space, then start again."
  if (!/Missing X server|platform failed to initialize|connect to Wayland display/.test(message)) return null
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  const named = WAYLAND_DISPLAY || DISPLAY
  return `Orvo opens a window, and there is no desktop ${named ? `at the display "${named}"` : 'here'}: start it from a terminal on a graphical desktop.`
}

main().catch(async error => {
  const explained = explain(error)
  console.error(explained ? `\n${explained}` : error)
  // The error is also shown as a notification, because nobody sees the terminal output if Orvo was started from the menu.
  const { notifyDesktop } = await import('./runtime/desktop/desktop-notice.ts')
  await notifyDesktop(explained ?? `Orvo could not start: ${toErrorMessage(error)}`)
  process.exit(1)
})
