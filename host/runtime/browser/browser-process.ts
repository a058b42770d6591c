import { spawn } from 'node:child_process'
import { mkdirSync, readlinkSync, statfsSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { SHELL_HOST } from '../app-identity.ts'
import type { FormName } from '../window-form.ts'
import { BrowserPipe } from './browser-pipe.ts'
import { prepareProfile } from './browser-profile.ts'

const FEATURES = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode',
  // The page draws the whole window.
  'UnframedIwa',
  // Where the browser doesn't know that, it leaves the page its title bar, but for the buttons.
  'DesktopPWAsWindowControlsOverlayWithNoToggle',
]
const FEATURES_OFF = [
  // A process kept ready for the next site, which none of our pages can use: each has a storage of its own.
  'SpareRendererForSitePerProcess',
  // After a key it would hold back the answer of the program in a terminal until another frame has been drawn.
  'DeferRendererTasksAfterInput',
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  'NetworkTimeServiceQuerying',
]
/** It would ask the person whether our own page may reach this machine, which then every page of the web may. */
const PLAIN_FEATURES_OFF = ['LocalNetworkAccessChecks']
const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-search-engine-choice-screen',
  // The browser asks its maker at every start who is signed in; pages may sign in as ever.
  '--gaia-url=https://nobody.invalid',
  // A minimised window still hears of its agents and terminals in time.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  // Zooming by touch pad is the page's own affair.
  '--disable-pinch',
  '--password-store=basic',
  // Without it a bar about unusual settings covers the page's own title bar.
  '--test-type',
]
// The browser refuses to run as root with its sandbox.
const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
/** Names that the browser would call by itself. */
const UNREACHED = ['nobody.invalid', 'update.googleapis.com', 'clients2.google.com']
const SHARED_MEMORY = 3.8 * 2 ** 30
const CLOSING_MS = 5000

export interface BrowserStart {
  browser: string
  form: FormName
  userDataDir: string
  headless: boolean
  /** The window begins dark, whatever the system wishes. */
  dark: boolean
  /** What says which window to open first. */
  first: string[]
  /** Where it finds the server of the desktop layer. */
  port: Server
}

/** With little shared memory, as in many containers of Linux, the browser would fall over large pages. */
function machineSettings(): string[] {
  // Else a browser that its maker hasn't signed asks for the keychain, in which nothing of ours lies.
  if (process.platform === 'darwin') return ['--use-mock-keychain']
  // Started by an administrator, it would start itself anew as somebody else, without our pipe.
  if (process.platform === 'win32') return ['--do-not-de-elevate']
  if (process.platform !== 'linux') return []
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize < SHARED_MEMORY ? ['--disable-dev-shm-usage'] : []
  } catch {
    return ['--disable-dev-shm-usage']
  }
}

/** Whether a running browser holds the profile: it answers at the socket that it names there. */
function isInUse(userDataDir: string): Promise<boolean> {
  return new Promise(resolve => {
    let address: string
    try {
      address = readlinkSync(join(userDataDir, 'SingletonSocket'))
    } catch {
      return resolve(false)
    }
    const socket = connect(address)
    socket.on('connect', () => {
      socket.destroy()
      resolve(true)
    })
    socket.on('error', () => resolve(false))
  })
}

/** A port of this machine alone, at which somebody will answer before the browser asks. */
export async function openPort(): Promise<Server> {
  const port = createServer()
  await new Promise<void>((resolve, reject) => port.once('error', reject).listen(0, '127.0.0.1', resolve))
  return port
}

export async function startBrowser(start: BrowserStart): Promise<BrowserPipe> {
  const { browser, form, userDataDir, headless, dark, first, port } = start
  mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
  // The browser of a host that has just died is still closing.
  for (const until = Date.now() + CLOSING_MS; await isInUse(userDataDir);) {
    if (Date.now() > until) throw new Error(`Another browser is running with the profile ${userDataDir}.`)
    await new Promise(resolve => setTimeout(resolve, 50))
  }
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
      ...(headless ? ['--headless=new', '--window-size=1280,800'] : []),
      ...machineSettings(),
      ...sandbox,
    ],
    prepareProfile(userDataDir, { dark }),
  )
}

/** Opens a window in the running browser: a second call with the same profile is handed to the first. */
export function callBrowserAgain(browser: string, userDataDir: string, argument: string): void {
  spawn(browser, [`--user-data-dir=${userDataDir}`, '--test-type', ...sandbox, argument], {
    stdio: 'ignore',
  }).on('error', error => console.error('[window] could not open a window:', error.message))
}
