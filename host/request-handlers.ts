import type { BridgeRequests } from '@shared/bridge-channels.ts'
import type { ScreenshotCommands } from '@shared/contract/screenshots.ts'
import { APP_VERSION } from '@shared/version.ts'
import { type AppWindow, openExternal, type Runtime, showDialog } from './runtime/index.ts'
import type { Sidecar } from './sidecar.ts'

type Screenshot = ScreenshotCommands['capture_screenshot']['payload']
const OPENABLE_URL_SCHEMES = ['http:', 'https:', 'mailto:']

/** Whether a page may have a URL opened outside of Orvo. Only a browser or mail program may open it, so files are refused. */
export function isOpenableExternalUrl(url: unknown): url is string {
  return typeof url === 'string' && URL.canParse(url) && OPENABLE_URL_SCHEMES.includes(new URL(url).protocol)
}

export type Answer = <C extends keyof BridgeRequests>(
  channel: C,
  answer: (
    from: AppWindow,
    ...args: Parameters<BridgeRequests[C]>
  ) => ReturnType<BridgeRequests[C]> | Promise<ReturnType<BridgeRequests[C]>>,
) => void

export function answerOn(runtime: Runtime): Answer {
  return (channel, answer) =>
    runtime.handle(channel, answer as (from: AppWindow, ...args: never[]) => unknown)
}

export function registerIpcHandlers(
  answer: Answer,
  sidecar: Sidecar,
  takeFirstState: () => Promise<unknown>,
  takeScreenshot: (request: Screenshot, from: AppWindow) => Promise<unknown>,
  setScreenshotKey: (binding: string | null) => Promise<void>,
): void {
  answer('backend:invoke', async (from, { command, payload }) => {
    // Screenshots are taken by the host, which has access to the display.
    if (command === 'capture_screenshot') return takeScreenshot(payload as Screenshot, from)
    const known = command === 'get_app_state' ? await takeFirstState() : null
    return known ?? sidecar.invoke(command, payload, { asText: true })
  })
  answer('backend:get-health', () => sidecar.getHealth())
  answer('app:getVersion', () => APP_VERSION)

  answer('dialog:open', (_, { directory, ...options }) =>
    showDialog({ kind: directory ? 'folder' : 'open', ...options }),
  )
  answer('dialog:save', async (_, options) => (await showDialog({ kind: 'save', ...options }))?.[0] ?? null)
  answer('opener:openExternal', async (_, url) => {
    if (isOpenableExternalUrl(url)) await openExternal(url)
    else console.warn('[opener] refused to open external URL with a disallowed scheme:', url)
  })
  answer('screenshot:setGlobalShortcut', async (_, accelerator) => {
    if (accelerator !== null && (typeof accelerator !== 'string' || !accelerator.trim()))
      throw new Error('Screenshot shortcut must be a non-empty accelerator or null')
    await setScreenshotKey(accelerator)
    return null
  })

  answer('window:isMaximized', async from => (await from.state()) === 'maximized')
  answer('window:isFullscreen', async from => (await from.state()) === 'fullscreen')
  answer('window:minimize', from => from.setState('minimized'))
  answer('window:toggleMaximize', async from =>
    from.setState((await from.state()) === 'maximized' ? 'normal' : 'maximized'),
  )
  answer('window:setFullscreen', async (from, on) => {
    if (on) await from.setState('fullscreen')
    else if ((await from.state()) === 'fullscreen') await from.setState('normal')
  })
  answer('window:isFocused', from => from.focused)
  answer('window:setZoomFactor', async (from, factor) => {
    if (Number.isFinite(factor) && factor > 0) await from.setZoom(factor)
  })
  answer('window:setNativeTheme', async (from, source) => {
    if (['dark', 'light', 'system'].includes(source))
      await from.emulate({ scheme: source === 'system' ? null : source })
  })
  answer('window:reload', from => from.reload())
  answer('window:toggleDevTools', from => from.toggleDevTools())
  answer('window:setTouchEmulation', (from, touch) =>
    from.emulate({ touch }).catch((error: unknown) => {
      console.error('[window] touch emulation unavailable:', error)
      return false
    }),
  )
}
