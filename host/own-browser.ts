import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { ownBrowserFolder } from '@system/browsers.mjs'

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * Keeps the browser new that Orvo has fetched for itself, because people open web pages in it, and it doesn't update itself. The
 * next start uses the newer one. `root`: the folder with Orvo's code.
 */
export function keepOwnBrowserNew(browser: string, root: string): void {
  if (!browser.startsWith(ownBrowserFolder())) return
  const renew = () => {
    const child = spawn(process.execPath, [join(root, 'tools', 'own-browser.mjs'), browser], {
      stdio: ['ignore', 'ignore', 'inherit'],
      windowsHide: true,
    })
    child.on('error', error => console.error('[browser]', error.message))
    child.unref()
  }
  renew()
  setInterval(renew, DAY_MS).unref()
}
