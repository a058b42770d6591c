/*
 * Runs the browser headless twice on the same profile, first to remove the application, then to
 * install it, with one local server behind both runs. Page storage is copied aside beforehand and
 * put back even if a run fails.
 */
import { cpSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { moveSync, removeSync } from '@system/files.ts'
import type { BrowserPipe } from './browser/browser-pipe.ts'
import { openPort, startBrowser } from './browser/browser-process.ts'
import { ShellServer } from './shell-server.ts'
import type { SchemeHandler } from './types.ts'
import { firstArguments, installApplication, removeApplication } from './window-form.ts'

/**
 * Reinstalls the isolated web app, as the browser reads its manifest only at installation. Uninstalling deletes the
 * storage of all pages, so that is backed up first. Can be repeated if interrupted.
 */
export async function renewApplication(
  browser: string,
  userDataDir: string,
  app: SchemeHandler,
): Promise<void> {
  const pages = join(userDataDir, 'Default', 'Storage', 'ext')
  const kept = join(userDataDir, 'kept-pages')
  // A copy that already exists is left from an interrupted run and may be the only complete one,
  // so it isn't overwritten.
  if (!existsSync(kept) && existsSync(pages)) {
    removeSync(`${kept}.new`)
    cpSync(pages, `${kept}.new`, { recursive: true })
    // Only a finished copy gets this name, so a partial one is never restored.
    moveSync(`${kept}.new`, kept)
  }

  const server = new ShellServer(app, undefined)
  const port = await openPort()
  server.listen(port)
  async function withBrowser(act: (pipe: BrowserPipe) => Promise<void>): Promise<void> {
    const pipe = await startBrowser({
      browser,
      form: 'isolated',
      userDataDir,
      headless: true,
      dark: false,
      first: firstArguments('isolated', false),
      port,
    })
    try {
      await act(pipe)
    } finally {
      pipe.root.post('Browser.close')
      // The next run needs the same profile and port, and the storage is replaced afterwards.
      await pipe.exited
    }
  }
  try {
    await withBrowser(pipe => removeApplication(pipe).catch(() => {}))
    await withBrowser(installApplication)
  } finally {
    server.close()
    if (existsSync(kept)) {
      removeSync(pages)
      moveSync(kept, pages)
    }
  }
}
