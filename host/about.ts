import { arch, release } from 'node:os'
import type { AboutHostInfo } from '@shared/bridge-channels.ts'
import { APP_VERSION } from '@shared/version.ts'
import { buildStamps } from './build-stamps.ts'
import type { Answer } from './request-handlers.ts'
import { type AppWindow, fitToScreen, type Runtime } from './runtime/index.ts'

const { updateUrl: _, ...stamps } = buildStamps
/** Size of the page, inside the browser's narrow window border. */
const ABOUT_SIZE = { width: 428, height: 528 }

function getAboutHostInfo(runtime: Runtime): AboutHostInfo {
  return {
    appVersion: APP_VERSION,
    shell: 'Orvo host',
    browser: runtime.browserVersion,
    node: process.version,
    platform: process.platform,
    arch: arch(),
    osRelease: release(),
    ...stamps,
  }
}

/** Opens the About window over the main one, or brings it to the front. */
export function registerAboutHandlers(answer: Answer, runtime: Runtime): void {
  let opened: Promise<AppWindow> | null = null
  async function openAboutWindow(over: AppWindow): Promise<void> {
    if (!opened) {
      const bounds = await over.bounds()
      const x = Math.round(bounds.x + (bounds.width - ABOUT_SIZE.width) / 2)
      const y = Math.round(bounds.y + (bounds.height - ABOUT_SIZE.height) / 2)
      opened = runtime.openWindow({
        name: 'about',
        path: '/about',
        minimum: ABOUT_SIZE,
        isFixed: true,
        // The main window is only smaller than this one if the screen is, too.
        size: fitToScreen({ ...ABOUT_SIZE, x, y }, bounds),
      })
      opened.then(
        window => window.closed.then(() => (opened = null)),
        () => (opened = null),
      )
    }
    await (await opened).focus()
  }
  answer('about:getHostInfo', () => getAboutHostInfo(runtime))
  answer('about:open', openAboutWindow)
}
