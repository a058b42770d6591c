/*
 * Builds the platform adapter of the desktop page on top of the bridge to the host. Health
 * snapshots drive it: `apply` stores each one, has a newly ready backend generation asked for its
 * features and sent the held interest filters, and then informs the listeners. `invoke` refuses
 * requests while the stored status isn't ready, unless the bridge is remote, whereas `ask` sends
 * without that check. The returned object reads the same health and features, so its getters
 * follow every change.
 */
import {
  type BackendHealthSnapshot,
  BackendUnavailableError,
  createInitialBackendHealthSnapshot,
} from '@shared/backend-health.ts'
import type { SidecarBridge } from '@shared/bridge-channels.ts'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { ScreenshotCapture } from '@shared/contract/screenshots.ts'
import { createCapabilityNegotiator } from './capabilities.ts'
import { createDesktopUpdater } from './desktop-updater.ts'
import { createBrowserViewApi } from './guest-views.ts'
import { createInterestManager } from './interest-manager.ts'
import type { PlatformAdapter } from './platform-adapter.ts'
import { handOnPatches, subscribeSidecarEvent } from './sidecar-events.ts'
import { createTerminalApi } from './terminal-transport.ts'

const PLATFORMS = { darwin: 'macos', win32: 'windows', linux: 'linux' } as const

/** Returns a plain copy. Reactive objects and functions can't be sent to the host. */
function cloneForBridge(payload: unknown): unknown {
  // JSON leaves out functions and undefined properties, and turns dates into strings. A payload of
  // null is sent as undefined.
  return payload === undefined || payload === null ? undefined : JSON.parse(JSON.stringify(payload))
}

export function createDesktopPlatformAdapter(
  bridge: SidecarBridge | undefined = window.sidecar,
): PlatformAdapter {
  if (!bridge) throw new Error('The page bridge is unavailable: the bridge script did not load.')

  let health = createInitialBackendHealthSnapshot()
  // The generation that was last met as ready. Of the statuses ready 1, ready 1, ready 2, only the
  // first and the third start `meetGeneration`.
  let readyGeneration: number | null = null
  const healthSubscribers = new Set<(health: BackendHealthSnapshot) => void>()
  const readyListeners = new Set<() => void>()
  const isReady = () => health.status === 'ready'

  const ask = (command: string, payload?: unknown) => bridge.invoke(command, cloneForBridge(payload))
  async function invoke<N extends CommandName>(
    command: N,
    payload?: CommandPayload<N>,
  ): Promise<CommandResult<N>> {
    // A paired device sends the request even without a connection. The connection then reports whether the request was sent.
    if (!isReady() && !bridge!.isRemote) throw new BackendUnavailableError(health)
    const answer = (await ask(command, payload)) as CommandResult<N>
    // Events of the thread that came before this result may still wait to be rendered. They are applied now, because the result
    // may refer to them.
    if (command.includes('ai_session')) handOnPatches()
    return answer
  }

  // Uses `ask`, so the ready check of `invoke` doesn't apply to this request.
  const capabilities = createCapabilityNegotiator(() => ask('get_backend_capabilities'))
  const interests = createInterestManager({
    hasCapability: name => capabilities.read()?.includes(name) ?? false,
    waitForCapabilities: () => capabilities.settled(),
    isReady,
    // `firstHealth` is declared further down. The arrow function puts off reading it, which would
    // throw at this point.
    waitForFirstHealth: () => firstHealth,
    send: ask,
  })

  async function meetGeneration(generation: number): Promise<void> {
    // The backend may stop or be replaced while it is asked for its features. This run then ends
    // without restoring the filters, and a newer generation gets a run of its own.
    const current = () => isReady() && health.generation === generation
    if (!(await capabilities.refresh()) || !current()) return
    // Nobody waits for this promise, so a failure has to be caught here, or it would become an
    // unhandled rejection.
    await interests.restore().catch(error => console.error('[backend] interest restore failed:', error))
  }
  function apply(next: BackendHealthSnapshot): void {
    // Must be read before `health` is replaced. It tells a switch to ready from a repeated ready
    // status.
    const wasReady = isReady()
    health = next
    // Any status other than ready makes the features unknown again and lets answers that are still
    // on their way be dropped.
    if (!isReady()) capabilities.reset()
    else if (next.generation !== readyGeneration) {
      readyGeneration = next.generation
      void meetGeneration(next.generation)
    }
    for (const subscriber of healthSubscribers) subscriber(next)
    // These listeners hear only the switch from not ready to ready, and after all health
    // subscribers.
    if (!wasReady && isReady()) for (const listener of readyListeners) listener()
  }
  let pushed = false
  // Registered before the first status is requested, so that a change during the request isn't
  // missed.
  bridge.onHealth(snapshot => {
    pushed = true
    apply(snapshot)
  })
  // If the request fails, the promise still resolves and the status stays as it is, so waiting for
  // it doesn't fail.
  const firstHealth = bridge.getHealth().then(
    snapshot => {
      // If a status has arrived as an event meanwhile, it is newer than this reply.
      if (!pushed) apply(snapshot)
    },
    () => {},
  )

  const subscribe: PlatformAdapter['events']['subscribe'] = async (event, handler, options) => {
    // Comes before the handler is registered. If it throws, as for an invalid filter, the promise
    // rejects and no handler is left behind.
    interests.subscribe(event, options?.filter)
    return subscribeSidecarEvent(bridge, event, handler)
  }
  const host = bridge.window
  const isRemote = bridge.isRemote === true
  let stopHearingShortcut: (() => void) | null = null

  return {
    app: {
      isRemoteControlClient: isRemote,
      hostPlatform: PLATFORMS[bridge.platform as keyof typeof PLATFORMS] ?? 'unknown',
      keyboardShortcutProfile: isRemote ? 'browser' : 'desktop',
      // A getter, because a plain property would keep the value from when the adapter was created.
      get backendCapabilities() {
        return capabilities.read()
      },
      waitForBackendCapabilities: () => capabilities.settled(),
      get hasBackend() {
        return isReady()
      },
      getVersion: () => bridge.getVersion(),
    },
    backend: { invoke },
    events: { subscribe, updateFilter: (event, filter, strict) => interests.update(event, filter, strict) },
    terminal: createTerminalApi(invoke, {
      subscribe,
      updateInterest: (filter, strict) => interests.update('terminal:data', filter, strict),
    }),
    clipboard: {
      // An empty text is reported as null.
      readText: async () => (await bridge.clipboard.readText()) || null,
      writeText: text => bridge.clipboard.writeText(text),
      writeImage: ({ rgba, width, height }) => bridge.clipboard.writeImage(rgba, width, height),
      readImage: () => bridge.clipboard.readImage(),
    },
    screenshot: {
      compositorPicksRegion: bridge.platform === 'linux',
      // The host takes screenshots itself, so that works without the backend, too.
      capture: (mode, withoutWindow) =>
        ask('capture_screenshot', { mode, withoutWindow }) as Promise<ScreenshotCapture>,
      async setGlobalShortcut(binding, onPressed) {
        // If the host refuses the new shortcut, this throws and the previous listener stays.
        // Otherwise that listener is removed before the next is added, so one press isn't handled
        // twice. Without a binding, none remains.
        await bridge.screenshot.setGlobalShortcut(binding)
        stopHearingShortcut?.()
        stopHearingShortcut = binding ? bridge.screenshot.onActivated(onPressed) : null
      },
    },
    dialog: {
      // Only the first chosen path is returned; no reply or an empty list gives null.
      openFile: async options => (await bridge.dialog.open({ ...options }))?.[0] ?? null,
      openFolder: async options => (await bridge.dialog.open({ directory: true, ...options }))?.[0] ?? null,
      saveFile: options => bridge.dialog.save({ ...options }),
    },
    notification: {
      supported: !isRemote,
      runtimeDelivery: 'local',
      isPermissionGranted: async () => true,
      requestPermission: async () => true,
      show: (title, body, target, options) => bridge.showNotification(title, body, target, options),
      onClick: handler => subscribeSidecarEvent(bridge, 'notification:click', handler),
    },
    opener: {
      openExternalUrl: url => bridge.openExternal(url),
      onAppLink(handler) {
        // Registered before the pending links are taken, so that a link arriving in between isn't
        // missed. The pending ones reach the handler after this method has returned.
        const remove = bridge.appLinks.onLink(handler)
        void bridge.appLinks.takePending().then(links => links.forEach(link => handler(link)))
        return remove
      },
    },
    updater: createDesktopUpdater(bridge),
    about: bridge.about,
    files: bridge.files,
    ...(bridge.browserView && { browserView: createBrowserViewApi(bridge.browserView) }),
    touchEmulation: { setEnabled: enabled => host.setTouchEmulation(enabled) },
    window: {
      ...host,
      supported: !isRemote,
      dragStrategy: 'app-region',
      supportsZoom: !isRemote,
      setNativeColorScheme: host.setNativeTheme,
    },
    paths: {
      homeDir: () => ask('get_home_directory') as Promise<string>,
      // The whole path becomes one encoded segment: `/tmp/a b.png` turns into
      // `%2Ftmp%2Fa%20b.png`.
      convertFileSrc: path => `https://orvo-asset.localhost/${encodeURIComponent(path)}`,
    },
    backendHealth: {
      getSnapshot: () => health,
      subscribe(handler) {
        healthSubscribers.add(handler)
        return () => healthSubscribers.delete(handler)
      },
    },
    connectivity: {
      // Changes with the generation, for example from `desktop:1` to `desktop:2`.
      get recoveryIdentity() {
        return `desktop:${health.generation}`
      },
      onReady(listener) {
        readyListeners.add(listener)
        // A listener added while the backend is ready is called as well, but only after it has
        // received its function for removal. If it is removed before its turn, the check skips it.
        if (isReady()) queueMicrotask(() => readyListeners.has(listener) && listener())
        return () => readyListeners.delete(listener)
      },
    },
  }
}
