/*
 * Builds the object through which the page talks to the host. Most members are thin wrappers that
 * send a request or subscribe to an event on one transport; the rest use the browser's own
 * clipboard, canvas and notifications. Backend events and clicks on the page's notifications reach
 * the same set of listeners. State kept between calls is small: the latest health, an early answer
 * to `get_app_state`, the last press, and whether the page handles closing itself.
 */
import type {
  BridgeEvents,
  BridgeRequests,
  PixelImage,
  SidecarBridge,
  WindowFrame,
} from '@shared/bridge-channels.ts'
import { KnownError, toFailure } from '@shared/errors.ts'
import type { PageTransport } from './runtime/index.ts'

// Runs in the page before its own scripts.

/** Settings that are known before the page loads. */
export interface BridgeSettings {
  platform: string
  /**
   * If false, the bridge has no `browserView` at all, so the page must check for it.
   */
  guestPages: boolean
  frame: WindowFrame
}

/**
 * Must match the start of the message exactly, up to the blank at its end; otherwise failures pass
 * through unchanged.
 */
const BACKEND_ERROR_PREFIX = "Error invoking remote method 'backend:invoke': "

/** Restores the name and message of a backend error. */
function normalizeBackendError(failure: unknown): unknown {
  if (!(failure instanceof Error) || !failure.message.startsWith(BACKEND_ERROR_PREFIX)) return failure
  const rest = failure.message.slice(BACKEND_ERROR_PREFIX.length)
  // After the prefix, `BackendUnavailableError: down` becomes an error with that name and the
  // message `down`; the 2 added to the name's length skips the colon and the blank. With any other
  // name the original failure is returned.
  for (const name of ['Error', 'BackendUnavailableError']) {
    if (!rest.startsWith(`${name}: `)) continue
    const { reason, transcript } = toFailure(failure)
    // The original stays reachable as `cause`, while reason and transcript are carried over from
    // it.
    const error = new KnownError(rest.slice(name.length + 2), reason, { cause: failure, transcript })
    error.name = name
    return error
  }
  return failure
}

function surface(width: number, height: number, failure: string): OffscreenCanvasRenderingContext2D {
  const context = new OffscreenCanvas(width, height).getContext('2d')
  if (!context) throw new Error(failure)
  return context
}

/**
 * Turns raw pixels into a PNG, the form in which `writeImage` puts them on the clipboard.
 */
async function encodeClipboardImage(rgba: Uint8Array, width: number, height: number): Promise<Blob> {
  const sound = [width, height].every(side => Number.isSafeInteger(side) && side > 0)
  // Each pixel takes four bytes, so an image of 2 by 3 needs exactly 24.
  if (!sound || rgba.length !== width * height * 4)
    throw new Error('Invalid clipboard image dimensions or pixel data.')
  const context = surface(width, height, 'Cannot encode clipboard image.')
  context.putImageData(new ImageData(new Uint8ClampedArray(rgba), width, height), 0, 0)
  return context.canvas.convertToBlob({ type: 'image/png' })
}

/**
 * Looks through all items for a PNG before it accepts a JPEG, and gives null if the clipboard
 * holds neither. The image is drawn on a canvas to get at its pixels.
 */
async function readClipboardImage(): Promise<PixelImage | null> {
  const items = await navigator.clipboard.read()
  for (const type of ['image/png', 'image/jpeg']) {
    const item = items.find(({ types }) => types.includes(type))
    if (!item) continue
    const bitmap = await createImageBitmap(await item.getType(type))
    const { width, height } = bitmap
    try {
      const context = surface(width, height, 'Cannot decode clipboard image.')
      context.drawImage(bitmap, 0, 0)
      return { rgba: new Uint8Array(context.getImageData(0, 0, width, height).data), width, height }
    } finally {
      // Frees the bitmap's memory also when drawing or reading fails.
      bitmap.close()
    }
  }
  return null
}

/**
 * Listens from the moment the bridge is built until the returned function is called. Each press
 * replaces the one before, so the result is the latest press up to then, or null.
 */
function hearFirstPress(): () => { x: number; y: number } | null {
  let press: { x: number; y: number } | null = null
  const hear = ({ clientX: x, clientY: y }: PointerEvent) => void (press = { x, y })
  // The capture phase lets this hear a press even if a handler further down stops it. Removal
  // needs the same function and the same `capture`.
  addEventListener('pointerdown', hear, { capture: true })
  return () => {
    removeEventListener('pointerdown', hear, { capture: true })
    return press
  }
}

export function buildPageBridge(transport: PageTransport, settings: BridgeSettings): SidecarBridge {
  // `ask` and `on` take the channel first and return the function that the page calls. Their types
  // tie arguments and results to that channel.
  const ask =
    <C extends keyof BridgeRequests>(channel: C) =>
    (...args: Parameters<BridgeRequests[C]>) =>
      transport.request(channel, ...args) as Promise<ReturnType<BridgeRequests[C]>>
  const on =
    <E extends keyof BridgeEvents>(channel: E) =>
    (listener: (...args: BridgeEvents[E]) => void) =>
      transport.on(channel, listener as (...args: never[]) => void)

  const listeners = new Set<(event: string, payload: unknown) => void>()
  const tell = (event: string, payload: unknown) => listeners.forEach(listener => listener(event, payload))
  // This handler uses `firstState`, which is declared further down, so it must not run before that
  // declaration. Data that arrives beside the payload is merged into a copy of it as `data`.
  on('backend:event')(({ event, payload }, data) => {
    firstState = null
    tell(event, data ? { ...(payload as object), data } : payload)
  })

  // The first data is requested while the page's scripts are loading, so that the workspace can be shown at once. Any later
  // backend event makes the result outdated.
  let health = ask('backend:get-health')()
  // Replaces the whole promise, so a late answer to the first request can't hide newer health.
  on('backend:health')(now => (health = Promise.resolve(now)))
  let firstState: Promise<unknown> | null = null
  const READS = /^(?:check|find|get|list|read)_/
  // Only the page at `/` asks early. A failure becomes null here, and `invoke` then asks again, so
  // the caller sees the error of that second request.
  if (location.pathname === '/')
    firstState = ask('backend:invoke')({ command: 'get_app_state', payload: undefined }).catch(() => null)
  async function invoke(command: string, payload?: unknown): Promise<unknown> {
    if (command === 'get_app_state' && firstState) {
      const known = await firstState
      // An event or a change may have cleared `firstState` during the wait. Then the early answer
      // is dropped and a new one requested. Of two callers that wait together, the first takes the
      // result and clears it, so the second asks anew.
      const isFresh = firstState !== null
      firstState = null
      if (known && isFresh) return known
    }
    // The page gets no events for its own changes, so they also make the result outdated.
    if (!READS.test(command)) firstState = null
    return ask('backend:invoke')({ command, payload }).catch((failure: unknown) => {
      throw normalizeBackendError(failure)
    })
  }

  // Until the page has subscribed, it has nothing to save, so the window closes at once.
  let isAskedToClose = false
  on('window:closeRequested')(() => {
    if (!isAskedToClose) void ask('window:answerClose')('closes')
  })

  return {
    updates: {
      getStatus: ask('updates:getStatus'),
      check: ask('updates:check'),
      install: ask('updates:install'),
      onStatus: on('updates:status'),
    },
    about: { open: ask('about:open'), getHostInfo: ask('about:getHostInfo') },
    platform: settings.platform,
    invoke,
    // As the listeners form a set, adding the same function twice calls it once, and one removal
    // ends it.
    onEvent(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    onHealth: on('backend:health'),
    getHealth: () => health,
    getVersion: ask('app:getVersion'),
    // The host is asked first; only if it answers that it showed nothing does the page make its
    // own notification.
    async showNotification(title, body, target, options) {
      if (await ask('notification:show')({ title, body, target, urgency: options?.urgency })) return
      // The notification is silent, because the page plays a sound of its own.
      const banner = new Notification(title, {
        body,
        requireInteraction: options?.urgency === 'high',
        silent: true,
      })
      banner.addEventListener('click', () => {
        banner.close()
        // `window.focus()` doesn't restore a minimized window.
        transport.send('window:raise')
        // Goes straight to the page's listeners, as if it were a backend event, but leaves
        // `firstState` alone.
        if (target !== undefined) tell('notification:click', target)
      })
    },
    takeFirstPress: hearFirstPress(),
    files: { getPathForFile: transport.filePath },
    screenshot: {
      setGlobalShortcut: ask('screenshot:setGlobalShortcut'),
      onActivated: on('screenshot:activated'),
    },
    clipboard: {
      readText: () => navigator.clipboard.readText(),
      writeText: text => navigator.clipboard.writeText(text),
      async writeImage(rgba, width, height) {
        const png = await encodeClipboardImage(rgba, width, height)
        await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })])
      },
      readImage: readClipboardImage,
    },
    dialog: { open: ask('dialog:open'), save: ask('dialog:save') },
    openExternal: ask('opener:openExternal'),
    appLinks: { takePending: ask('app-links:take'), onLink: on('app:link') },
    ...(settings.guestPages && {
      browserView: {
        attach: ask('browser-view:attach'),
        act: ask('browser-view:act'),
        onState: on('browser-view:state'),
        onDialog: on('browser-view:dialog'),
        onDialogClosed: on('browser-view:dialog-closed'),
        onDownload: on('browser-view:download'),
        onShortcut: on('browser-view:shortcut'),
        onArtifactOpenExternal: on('artifact-view:open-external'),
      },
    }),
    window: {
      frame: settings.frame,
      isMaximized: ask('window:isMaximized'),
      isFullscreen: ask('window:isFullscreen'),
      minimize: ask('window:minimize'),
      toggleMaximize: ask('window:toggleMaximize'),
      close: ask('window:close'),
      answerClose: ask('window:answerClose'),
      onCloseRequested(listener) {
        // Set before subscribing, this turns off the automatic answer above. From then on the page
        // has to reply through `answerClose`.
        isAskedToClose = true
        return on('window:closeRequested')(listener)
      },
      setFullscreen: ask('window:setFullscreen'),
      isFocused: ask('window:isFocused'),
      setZoomFactor: ask('window:setZoomFactor'),
      setNativeTheme: ask('window:setNativeTheme'),
      reload: ask('window:reload'),
      toggleDevTools: ask('window:toggleDevTools'),
      quit: ask('app:quit'),
      setTouchEmulation: ask('window:setTouchEmulation'),
      onResized: on('window:resized'),
      onFocusChanged: on('window:focusChanged'),
    },
  }
}
