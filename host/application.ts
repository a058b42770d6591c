import { readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { BridgeEvents } from '@shared/bridge-channels.ts'
import { APP_VERSION } from '@shared/version.ts'
import { OWN_NODE } from '@system/own-start.ts'
import { registerAboutHandlers } from './about.ts'
import { AppLinkRelay, findAppLinkInArgv } from './app-links.ts'
import { createArtifactEventsHub } from './artifact-views/artifact-events-hub.ts'
import { serveArtifacts } from './artifact-views/artifact-protocol.ts'
import { askBeforeClosing } from './closing.ts'
import { createExtensionProtocolHandler } from './extension-frames/extension-protocol.ts'
import { removeBrowserLaunchers } from './launchers.ts'
import { registerLinkHandler } from './link-handler.ts'
import { registerBrowserViewHandlers } from './browser-views/handlers.ts'
import type { BridgeSettings } from './page-bridge.ts'
import { readFirstFiles, readPageFile, serveApp, serveAsset, serveFilePage } from './page-files.ts'
import { answerOn, isOpenableExternalUrl, registerIpcHandlers } from './request-handlers.ts'
import {
  type AppWindow,
  type BrowserPlace,
  type CalledBrowser,
  openExternal,
  showDesktopNotification,
  startRuntime,
  WINDOW_CLASS,
} from './runtime/index.ts'
import {
  isDev,
  resolveSidecarBinaryPath,
  spawnSidecarProcess,
  watchSidecarBinary,
  RENDERER_URL,
} from './sidecar-process.ts'
import { readFirstState } from './first-state.ts'
import { keepOwnBrowserNew } from './own-browser.ts'
import { createScreenshotTaker } from './screenshots/capture.ts'
import { createScreenshotKey } from './screenshots/screenshot-key.ts'
import { Sidecar } from './sidecar.ts'
import { startHostUpdateService } from './updates/index.ts'
import { createWindow } from './window-placement.ts'

const here = dirname(fileURLToPath(import.meta.url))
const PUBLIC_DIR = join(here, '.output', 'public')
const ICON = join(PUBLIC_DIR, 'orvo-icon.png')

/** How long to wait at the end for the window to close. A busy page needs less time to save its data. */
const CLOSING_MS = 8000

let quitting: Promise<void> | null = null

export interface Start {
  profile: string
  /** The address at which later starts find this instance; null for a development build, of which several can run. */
  address: string | null
  argv: string[]
  place: BrowserPlace
  called: CalledBrowser | null
  /** Sets what happens at Ctrl+C in the terminal and at a logout. Before that, they end Orvo at once. */
  onSignal: (quit: () => void) => void
  /**
   * Sets the receiver for the arguments of later starts, including those that arrived before. It returns false if this instance is
   * ending.
   */
  onSecond: (receive: (argv: string[]) => boolean) => void
}

/** Tells builds the address at which they can ask if a window is open. They delete the files that such a window still loads. */
function tellBuilds(address: string): void {
  try {
    writeFileSync(join(here, 'open-at'), address)
  } catch {
    // The folder isn't writable. Nobody can build into it then, so nothing is lost.
  }
}

async function open({ profile, address, argv, place, called, onSecond, onSignal }: Start): Promise<void> {
  let mainWindow: AppWindow | null = null
  const sendRendererEvent = <E extends keyof BridgeEvents>(channel: E, ...args: BridgeEvents[E]) =>
    mainWindow?.send(channel, ...args) ?? false
  const links = new AppLinkRelay(link => sendRendererEvent('app:link', link))
  function receive(argv: string[]): boolean {
    if (quitting) return false
    mainWindow?.focus().catch(error => console.error('[window]', error.message))
    const link = findAppLinkInArgv(argv)
    if (link) links.push(link)
    return true
  }
  onSecond(receive)
  // An instance with another profile doesn't register itself for links and the desktop's menu.
  if (address && !process.env.ORVO_PROFILE) {
    registerLinkHandler([OWN_NODE, join(here, 'main.js')], {
      icon: ICON,
      windowClass: WINDOW_CLASS,
    })
    tellBuilds(address)
  }
  const ownLink = findAppLinkInArgv(argv)
  if (ownLink) links.push(ownLink)

  const sidecar = new Sidecar({
    spawnProcess: path => spawnSidecarProcess(path, isDev ? ['--dev'] : [], join(profile, 'data')),
    requiredVersion: isDev ? undefined : APP_VERSION,
  })
  sidecar.onEvent((event, payload, data) =>
    sendRendererEvent('backend:event', { event, payload }, ...(data ? [data] : [])),
  )
  const artifactEvents = createArtifactEventsHub()
  sidecar.onEvent(artifactEvents.publish)
  const extensionFrames = createExtensionProtocolHandler((command, payload) =>
    sidecar.invoke(command, payload),
  )
  sidecar.onEvent(event => {
    if (event === 'extensions:frames-revoked' || event === 'extensions:frame-closed') extensionFrames.clear()
  })
  const takeFirstState = readFirstState(sidecar)
  let told = ''
  let readyGeneration = 0
  sidecar.onHealth(health => {
    // The status is only sent if it changed. The backend is checked every few seconds, and an idle page should not be woken.
    const { changedAt: _, ...condition } = health
    const news = JSON.stringify(condition)
    if (news !== told) {
      sendRendererEvent('backend:health', health)
      extensionFrames.clear()
    }
    told = news
    // Changes that the previous backend stored without an event are unknown to the pages, so they reload their data.
    if (health.status !== 'ready' || health.generation === readyGeneration) return
    readyGeneration = health.generation
    artifactEvents.closeAll()
  })
  const stopSidecarReload = isDev
    ? watchSidecarBinary(resolveSidecarBinaryPath(), () => void sidecar.restart('Backend rebuilt'))
    : null

  const bridge = readFileSync(join(here, 'page-bridge.js'), 'utf8')
  const runtime = await startRuntime({
    place,
    called,
    devUrl: RENDERER_URL,
    schemes: {
      app: serveApp(PUBLIC_DIR),
      asset: serveAsset,
      file: serveFilePage,
      'orvo-artifact': serveArtifacts({
        async resolveFile(id, path) {
          const found = await sidecar.invoke('resolve_library_artifact_file', { id, path })
          if (typeof found !== 'string') throw new TypeError('Artifact file did not resolve to a path')
          return found
        },
        invoke: (command, payload) => sidecar.invoke(command, payload),
        events: artifactEvents,
      }),
      'orvo-ext': extensionFrames,
    },
    readFirstFiles: () => readFirstFiles(PUBLIC_DIR),
    readAsset: path => readPageFile(PUBLIC_DIR, path),
    // The following runs while the browser is starting, which takes longest.
    whileStarting: () => {
      sidecar.start()
      // Loads `ws` for tests already here. Loading it later would delay the page, and distort measurements.
      if (process.env.ORVO_TEST_ENDPOINT) void import('ws')
    },
    preload: (_, { guestPages, cornerButtons }) => {
      // Under Wayland pages can't move their window.
      const movedByPage = process.platform === 'linux' && !process.env.WAYLAND_DISPLAY
      const settings: BridgeSettings = {
        platform: process.platform,
        guestPages,
        frame: { cornerButtons, movedByPage, isShown: !place.headless },
      }
      return `const bridgeSettings = ${JSON.stringify(settings)};\n${bridge}`
    },
  })

  const quit = () =>
    (quitting ??= (async () => {
      // The window is closed before the backend ends, so that the page can still save its data.
      const closed = runtime
        .keepSignIns()
        .catch(() => {})
        .then(() => mainWindow?.close())
        .then(
          () => mainWindow?.closed,
          () => {},
        )
      // Waits for a limited time, because a browser that hangs never answers.
      await Promise.race([closed, new Promise(late => setTimeout(late, CLOSING_MS))])
      await runtime.quit()
      removeBrowserLaunchers()
      // A backend that is just being rebuilt must not start any more.
      stopSidecarReload?.()
      await sidecar.stop()
      process.exit(0)
    })())
  onSignal(() => void quit())
  void runtime.exited.then(quit)

  const answer = answerOn(runtime)
  registerIpcHandlers(
    answer,
    sidecar,
    takeFirstState,
    createScreenshotTaker(join(profile, 'captures')),
    createScreenshotKey(() => {
      sendRendererEvent('screenshot:activated', mainWindow?.focused === false)
      mainWindow?.focus().catch(error => console.error('[window]', error.message))
    }),
  )
  registerAboutHandlers(answer, runtime)
  registerBrowserViewHandlers(answer, runtime, () => mainWindow, sendRendererEvent)
  runtime.handle('window:raise', from => from.focus())
  answer('notification:show', (from, { target, ...notification }) =>
    showDesktopNotification({ ...notification, icon: ICON }, () => {
      from.focus().catch(error => console.error('[window]', error.message))
      if (target !== undefined)
        sendRendererEvent('backend:event', { event: 'notification:click', payload: target })
    }).then(
      () => true,
      () => false,
    ),
  )
  startHostUpdateService(answer, sidecar, status => sendRendererEvent('updates:status', status))
  answer('app-links:take', () => links.takePending())

  const window = await createWindow(runtime, profile)
  mainWindow = window
  const wishToClose = askBeforeClosing(answer, window, () => void quit())
  answer('app:quit', wishToClose)
  answer('window:close', from => (from === window ? wishToClose() : from.close()))
  // Headless runs close without asking: they have no window manager, and tests handle the browser's dialogs themselves.
  if (!place.headless) window.hold(wishToClose)
  // The status is sent again, because the page may have read it before it could receive changes.
  sendRendererEvent('backend:health', sidecar.getHealth())
  mainWindow.on('navigated', () => links.reset())
  mainWindow.on('resize', () => sendRendererEvent('window:resized'))
  for (const [event, focused] of [['focus', true] as const, ['blur', false] as const])
    mainWindow.on(event, () => {
      sendRendererEvent('window:focusChanged', focused)
      sidecar.send({ kind: 'focus', focused })
    })
  mainWindow.on('openUrl', url => {
    if (isOpenableExternalUrl(url)) openExternal(url).catch(error => console.error('[opener]', error.message))
  })
  void mainWindow.closed.then(quit)

  keepOwnBrowserNew(place.browser, join(here, '..', '..'))
  if (isDev && !place.headless) await mainWindow.toggleDevTools()
  const endpoint = process.env.ORVO_TEST_ENDPOINT
  if (endpoint) writeFileSync(endpoint, await runtime.testEndpoint())
}

export async function openApplication(start: Start): Promise<void> {
  await open(start).catch(error => {
    // Opening the window fails if Orvo is quitting; that is no error.
    if (!quitting) throw error
  })
}
