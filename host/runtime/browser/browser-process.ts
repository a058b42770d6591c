import { spawn } from 'node:child_process'
import { mkdirSync, statfsSync } from 'node:fs'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { SHELL_HOST } from '../app-identity.ts'
import type { FormName } from '../window-form.ts'
import { BrowserPipe } from './browser-pipe.ts'
import { prepareProfile } from './browser-profile.ts'
import { killLeftBrowser, ProfileInUseError, removeRenamedLock, waitUntilUnused } from './profile-lock.ts'

const FEATURES = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode',
  // The page draws the whole window.
  'UnframedIwa',
  // Fallback for browsers without frameless windows: the page draws the title bar except for the buttons.
  'DesktopPWAsWindowControlsOverlayWithNoToggle',
  // Keeps scripts in iframes, such as those of extensions' buttons, from taking the focus if nobody has pressed there.
  'BlockingFocusWithoutUserActivation',
]
const FEATURES_OFF = [
  // This feature keeps a spare process for the next site, which our pages can't use, as each has its own storage.
  'SpareRendererForSitePerProcess',
  // This feature delays a terminal program's output after a key press until another frame is rendered.
  'DeferRendererTasksAfterInput',
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'NetworkTimeServiceQuerying',
  // With the next two features, the browser asks its vendor at every start whether its address bar may offer AI. Orvo has no such
  // bar.
  'AimServerEligibilityEnabled',
  'AimServerRequestOnStartupEnabled',
]
/** The browser would ask whether our own page may access this computer; accepting would allow all web pages to do so. */
const PLAIN_FEATURES_OFF = ['LocalNetworkAccessChecks']
/** An address that never answers. It is on this computer, because requests to others would go to a company's proxy. */
const NOWHERE = 'https://localhost:1'
const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-search-engine-choice-screen',
  // The browser would ask its vendor at every start who is signed in, and for a number that only push messages need. Pages can still
  // sign in.
  `--gaia-url=${NOWHERE}`,
  `--gcm-checkin-url=${NOWHERE}`,
  // A minimized window still needs events of agents and terminals in time.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  // The page handles pinch zoom itself.
  '--disable-pinch',
  '--password-store=basic',
  // Without this flag a warning about unsupported flags covers the page's title bar.
  '--test-type',
]
// The browser refuses to run as root with its sandbox.
const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
/** Hosts that the browser would contact on its own. */
const UNREACHED = ['update.googleapis.com', 'clients2.google.com']
const SHARED_MEMORY = 3.8 * 2 ** 30

export interface BrowserStart {
  browser: string
  form: FormName
  userDataDir: string
  headless: boolean
  /** The window starts dark, whatever the system's scheme. */
  dark: boolean
  first: string[]
  port: Server
}

/**
 * Platform-specific arguments. With little shared memory, as in many Linux containers, the browser would crash on large pages.
 */
function machineSettings(): string[] {
  // An unsigned browser would ask for access to the keychain, which isn't used.
  if (process.platform === 'darwin') return ['--use-mock-keychain']
  // If run as administrator, the browser would restart itself without administrator rights, and without our pipe.
  if (process.platform === 'win32') return ['--do-not-de-elevate']
  if (process.platform !== 'linux') return []
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize < SHARED_MEMORY ? ['--disable-dev-shm-usage'] : []
  } catch {
    return ['--disable-dev-shm-usage']
  }
}

/** Opens a local port before its server is ready; connections wait. */
export async function openPort(): Promise<Server> {
  const port = createServer()
  await new Promise<void>((resolve, reject) => port.once('error', reject).listen(0, '127.0.0.1', resolve))
  return port
}

export async function startBrowser(start: BrowserStart): Promise<BrowserPipe> {
  const { browser, form, userDataDir, headless, dark, first, port } = start
  mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
  const isFree =
    (await waitUntilUnused(userDataDir)) ||
    (killLeftBrowser(userDataDir) && (await waitUntilUnused(userDataDir)))
  if (!isFree)
    throw new ProfileInUseError(
      `A browser is still open that uses Orvo's data in ${userDataDir}: close its window, then start again.`,
    )
  removeRenamedLock(userDataDir)
  const rules = [
    `MAP ${SHELL_HOST}:80 127.0.0.1:${(port.address() as AddressInfo).port}`,
    ...UNREACHED.map(name => `MAP ${name} ~NOTFOUND`),
  ]
  return new BrowserPipe(
    browser,
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${userDataDir}`,
      ...QUIET,
      ...first,
      `--enable-features=${FEATURES.join(',')}`,
      `--disable-features=${[...FEATURES_OFF, ...(form === 'plain' ? PLAIN_FEATURES_OFF : [])].join(',')}`,
      `--host-resolver-rules=${rules.join(',')}`,
      ...(headless ? ['--headless=new', '--screen-info={1280x800}'] : []),
      ...machineSettings(),
      ...sandbox,
    ],
    // The browser may leave files in the folder in which it is started.
    { cwd: userDataDir, env: prepareProfile(userDataDir, { dark }) },
  )
}

/** Opens a window in the running browser, which receives the arguments of a second start with the same profile. */
export function callBrowserAgain(browser: string, userDataDir: string, argument: string): void {
  spawn(browser, [`--user-data-dir=${userDataDir}`, '--test-type', ...sandbox, argument], {
    stdio: 'ignore',
  }).on('error', error => console.error('[window] could not open a window:', error.message))
}
