import { readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { installedAppId, ISOLATED_ORIGIN, PLAIN_ORIGIN } from './app-identity.ts'
import type { BrowserPipe } from './browser-pipe.ts'
import { callBrowserAgain } from './browser-process.ts'
import { SHELL_HOST } from './shell-server.ts'

const SPLASH = 'data:text/html,<title>Orvo</title><body style="background:%2318181b">'
const MANIFEST_ID = `${ISOLATED_ORIGIN}/`

/**
 * How the browser shows our page. Isolated: as an installed application with embedded pages and a title bar of its
 * own. Plain: as a window without tabs, for browsers that refuse the first.
 */
export type FormName = 'isolated' | 'plain'

/** What is remembered between starts: which form this very browser took, and whether the application is in it. */
export class FormMemory {
  private readonly file: string
  private readonly browser: string

  constructor(userDataDir: string, browser: string) {
    this.file = join(userDataDir, 'window-form.json')
    this.browser = `${browser} ${statSync(realpathSync(browser)).mtimeMs}`
  }

  read(): { form: FormName; installed: boolean } {
    try {
      const { browser, form } = JSON.parse(readFileSync(this.file, 'utf8')) as {
        browser: string
        form: FormName
      }
      if (browser === this.browser) return { form, installed: form === 'isolated' }
    } catch {
      // The first start.
    }
    return { form: 'isolated', installed: false }
  }
  write(form: FormName): void {
    writeFileSync(this.file, JSON.stringify({ browser: this.browser, form }))
  }
}

/** What the browser is told to open first. */
export function firstArgument(form: FormName, installed: boolean): string {
  if (form === 'plain') return `--app=${PLAIN_ORIGIN}/`
  return installed ? `--app-id=${installedAppId(MANIFEST_ID)}` : `--app=${SPLASH}`
}

/** Fails where the browser has no isolated applications. */
export async function installApplication({ root }: BrowserPipe): Promise<void> {
  const request = { manifestId: MANIFEST_ID, installUrlOrBundleUrl: `http://${SHELL_HOST}/` }
  await root.send('PWA.install', request).catch((error: Error) => {
    if (!error.message.includes('already installed')) throw error
  })
  await root.send('PWA.launch', { manifestId: MANIFEST_ID })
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
