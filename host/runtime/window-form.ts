import { readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { APP_ID, ISOLATED_ORIGIN, MANIFEST_ID, PLAIN_ORIGIN, SHELL_HOST } from './app-identity.ts'
import type { BrowserPipe } from './browser/browser-pipe.ts'
import { callBrowserAgain } from './browser/browser-process.ts'
import type { Bounds } from './types.ts'

/**
 * How the browser shows our page. Isolated: as an installed application with embedded pages and a title bar of its
 * own. Plain: as a window without tabs, for browsers that refuse the first.
 */
export type FormName = 'isolated' | 'plain'

/** How an installed application's window looks; the browser reads that at the installation alone. */
const LOOK = 'unframed'

interface Stored {
  /** What the rest was learnt with. */
  browser?: string
  form?: FormName
  look?: string
  /** What the person has chosen for the window whatever the system does. */
  scheme?: 'light' | 'dark' | null
}

/** What is remembered between starts: which form this very browser took, and what its window looks like. */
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
      // The first start.
    }
  }

  get form(): FormName {
    return (this.stored.browser === this.browser && this.stored.form) || 'isolated'
  }
  get isInstalled(): boolean {
    return this.stored.browser === this.browser && this.stored.form === 'isolated'
  }
  /** An installation of an earlier version keeps the browser's title bar until it is renewed. */
  get looksOld(): boolean {
    return this.stored.form === 'isolated' && this.stored.look !== LOOK
  }
  get scheme(): 'light' | 'dark' | null {
    return this.stored.scheme ?? null
  }

  setForm(form: FormName): void {
    this.write({ browser: this.browser, form, look: form === 'isolated' ? LOOK : undefined })
  }
  setScheme(scheme: 'light' | 'dark' | null): void {
    if (scheme !== this.scheme) this.write({ scheme })
  }
  private write(change: Stored): void {
    this.stored = { ...this.stored, ...change }
    writeFileSync(this.file, JSON.stringify(this.stored))
  }
}

/** Where a window stands that nobody has moved yet. */
export const FIRST_BOUNDS: Bounds = { x: 40, y: 40, width: 1600, height: 980 }

/** What the browser is told to open first. */
export function firstArguments(form: FormName, installed: boolean): string[] {
  if (form === 'plain') return [`--app=${PLAIN_ORIGIN}/`]
  if (installed) return [`--app-id=${APP_ID}`]
  const { x, y, width, height } = FIRST_BOUNDS
  // No window can show the page before it is installed; the one that then comes has its place from the beginning.
  return ['--no-startup-window', `--window-position=${x},${y}`, `--window-size=${width},${height}`]
}

/** Fails where the browser has no isolated applications. */
export async function installApplication({ root }: BrowserPipe): Promise<void> {
  const request = { manifestId: MANIFEST_ID, installUrlOrBundleUrl: `http://${SHELL_HOST}/` }
  await root.send('PWA.install', request).catch((error: Error) => {
    if (!error.message.includes('already installed')) throw error
  })
}
/** Fails where the profile doesn't know the application. */
export async function findApplication({ root }: BrowserPipe): Promise<void> {
  await root.send('PWA.getOsAppState', { manifestId: MANIFEST_ID }).catch((error: Error) => {
    if (error.message.includes('Unknown')) throw error
  })
}
export async function removeApplication({ root }: BrowserPipe): Promise<void> {
  await root.send('PWA.uninstall', { manifestId: MANIFEST_ID })
}

/** Opens one more window; the browser tells of it when it is there. */
export async function launchWindow(
  { root }: BrowserPipe,
  form: FormName,
  path: string,
  { browser, userDataDir, headless }: { browser: string; userDataDir: string; headless: boolean },
): Promise<void> {
  if (form === 'isolated')
    await root.send('PWA.launch', { manifestId: MANIFEST_ID, url: `${ISOLATED_ORIGIN}${path}` })
  else if (headless) await root.send('Target.createTarget', { url: `${PLAIN_ORIGIN}${path}` })
  // The protocol itself opens only windows with tabs.
  else callBrowserAgain(browser, userDataDir, `--app=${PLAIN_ORIGIN}${path}`)
}
