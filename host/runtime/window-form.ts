import { readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { APP_ID, ISOLATED_ORIGIN, MANIFEST_ID, PLAIN_ORIGIN, SHELL_HOST } from './app-identity.ts'
import { MANIFEST } from './application-manifest.ts'
import type { BrowserPipe } from './browser/browser-pipe.ts'
import { callBrowserAgain } from './browser/browser-process.ts'
import type { Bounds } from './types.ts'

/**
 * How the browser shows our page. "isolated": as an isolated web app, with embedded pages and its own title bar. "plain": as a
 * window without tabs, if isolated apps aren't supported.
 */
export type FormName = 'isolated' | 'plain'

interface Stored {
  /** The browser for which the other values are valid. */
  browser?: string
  form?: FormName
  /** The manifest with which the application was installed. */
  manifest?: string
  /** Colour scheme that the person selected; null to follow the system. */
  scheme?: 'light' | 'dark' | null
}

/** Remembers between starts which form the browser supports and how its window looks. */
export class FormMemory {
  private readonly file: string
  private readonly browser: string
  private stored: Stored = {}

  constructor(userDataDir: string, browser: string) {
    this.file = join(userDataDir, 'window-form.json')
    this.browser = `${browser} ${statSync(realpathSync(browser)).mtimeMs}`
    try {
      this.stored = JSON.parse(readFileSync(this.file, 'utf8')) as Stored
    } catch {
      // First start.
    }
  }

  get form(): FormName {
    return (this.stored.browser === this.browser && this.stored.form) || 'isolated'
  }
  get isInstalled(): boolean {
    return this.stored.browser === this.browser && this.stored.form === 'isolated'
  }
  /** An earlier version has installed the application, whose title bar and permissions stay until it is reinstalled. */
  get isOutdated(): boolean {
    return this.stored.form === 'isolated' && this.stored.manifest !== MANIFEST
  }
  get scheme(): 'light' | 'dark' | null {
    return this.stored.scheme ?? null
  }

  setForm(form: FormName): void {
    this.write({ browser: this.browser, form, manifest: form === 'isolated' ? MANIFEST : undefined })
  }
  setScheme(scheme: 'light' | 'dark' | null): void {
    if (scheme !== this.scheme) this.write({ scheme })
  }
  private write(change: Stored): void {
    this.stored = { ...this.stored, ...change }
    writeFileSync(this.file, JSON.stringify(this.stored))
  }
}

/** Initial position and size of the main window. */
export const FIRST_BOUNDS: Bounds = { x: 40, y: 40, width: 1600, height: 980 }

export function firstArguments(form: FormName, installed: boolean): string[] {
  const { x, y, width, height } = FIRST_BOUNDS
  const place = [`--window-position=${x},${y}`, `--window-size=${width},${height}`]
  if (form === 'plain') return [`--app=${PLAIN_ORIGIN}/`, ...place]
  // Before the installation no window can show the page, so the position is that of the later one.
  return installed ? [`--app-id=${APP_ID}`] : ['--no-startup-window', ...place]
}

/** Rejects if the browser doesn't support isolated web apps. */
export async function installApplication({ root }: BrowserPipe): Promise<void> {
  const request = { manifestId: MANIFEST_ID, installUrlOrBundleUrl: `http://${SHELL_HOST}/` }
  await root.send('PWA.install', request).catch((error: Error) => {
    if (!error.message.includes('already installed')) throw error
  })
}
/** Rejects if the application isn't installed in the profile. */
export async function findApplication({ root }: BrowserPipe): Promise<void> {
  await root.send('PWA.getOsAppState', { manifestId: MANIFEST_ID }).catch((error: Error) => {
    if (error.message.includes('Unknown')) throw error
  })
}
export async function removeApplication({ root }: BrowserPipe): Promise<void> {
  await root.send('PWA.uninstall', { manifestId: MANIFEST_ID })
}

/** Opens another window, which the browser reports as a new target. */
export async function launchWindow(
  { root }: BrowserPipe,
  form: FormName,
  path: string,
  { browser, userDataDir, headless }: { browser: string; userDataDir: string; headless: boolean },
): Promise<void> {
  if (form === 'isolated')
    await root.send('PWA.launch', { manifestId: MANIFEST_ID, url: `${ISOLATED_ORIGIN}${path}` })
  else if (headless) await root.send('Target.createTarget', { url: `${PLAIN_ORIGIN}${path}` })
  // The browser's protocol can only open windows with tabs, so the browser is started once more with this address.
  else callBrowserAgain(browser, userDataDir, `--app=${PLAIN_ORIGIN}${path}`)
}
