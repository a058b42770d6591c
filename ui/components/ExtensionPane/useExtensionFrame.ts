/*
 * Opens a frame session in the backend when the extension, the host and the theme allow it, and
 * connects a bridge that carries the session's token. One watcher controls this: a change of its
 * sources closes the current session and may open the next, and `reopen` triggers it by raising a
 * counter. `close` is the common way out for failures of the bridge, revocation, a stopped backend
 * and unmounting. Opening is asynchronous, so a result that arrives too late is given back to the
 * backend.
 */
import type { ExtensionFrameSession } from '@shared/contract/extensions.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { InstalledExtension } from '@shared/extensions/installed.ts'
import { onBeforeUnmount, onMounted, type Ref, ref, type ShallowRef, shallowRef, watch } from 'vue'
import type { ExtensionFrameContext, ExtensionFrameVisibility } from '@/model/extensions/frame-protocol.ts'
import { getActivePlatformAdapter, invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import {
  createExtensionFrameBridge,
  type ExtensionFrameBridge,
  type FrameElement,
} from './extension-frame-bridge.ts'
import { useThemeSnapshot } from './useThemeSnapshot.ts'

interface Options {
  extension: () => InstalledExtension | undefined
  isWanted: () => boolean
  /** Describes what the frame shows. When this changes, another frame is opened. */
  identity: () => string
  open: () => Promise<ExtensionFrameSession>
  context: () => ExtensionFrameContext
  visibility: () => ExtensionFrameVisibility
  frame: () => FrameElement | null
}
export interface ExtensionFrameHandle {
  session: ShallowRef<ExtensionFrameSession | null>
  ready: Ref<boolean>
  /** Reason why there is no frame: "starting", or what closed it; empty while it is open. */
  reason: Ref<string>
  onLoad: () => void
  reopen: () => void
}

export async function openApprovedLink(token: string, url: string): Promise<void> {
  // Opens the address that the backend returns, not the one from the frame. If the backend rejects
  // the call, nothing is opened and the error goes to the caller.
  const approved = await invokeBackend('extensions_frame_link', { token, url })
  await getActivePlatformAdapter().opener.openExternalUrl(approved)
}
export function noteFrameError(token: string, message: string): void {
  invokeBackend('extensions_frame_error', { token, message }).catch(() => {})
}
export function closeExtensionFrame(token: string): void {
  invokeBackend('extensions_frame_close', { token }).catch(() => {})
}

/** Keeps an extension's frame open while that is allowed. Each opening has its own token. */
export function useExtensionFrame(options: Options): ExtensionFrameHandle {
  const { state } = useVelmora()
  const theme = useThemeSnapshot()
  const session = shallowRef<ExtensionFrameSession | null>(null)
  const ready = ref(false)
  const reason = ref('starting')
  const openings = ref(0)
  let bridge: ExtensionFrameBridge | null = null
  let loadedWindow: Window | null = null
  let isUnmounted = false

  // This can run repeatedly and without a session. When the bridge itself calls it through
  // `invalidate`, the bridge is already closed and `dispose` does nothing.
  function close(why: string): void {
    bridge?.dispose()
    bridge = loadedWindow = null
    ready.value = false
    if (session.value) closeExtensionFrame(session.value.token)
    session.value = null
    reason.value = why
  }
  function reopen(): void {
    openings.value++
  }

  function connect({ token }: ExtensionFrameSession): void {
    bridge = createExtensionFrameBridge({
      frame: options.frame,
      context: options.context,
      // Read at each call, so the frame gets the current theme and not the one from the time of
      // connecting.
      theme: () => theme.value,
      visibility: options.visibility,
      request: (id, value, projectId) =>
        invokeBackend('extensions_frame_request', { token, id, value, ...(projectId && { projectId }) }),
      openLink: url => openApprovedLink(token, url),
      invalidate: close,
      noteError: message => noteFrameError(token, message),
      onReady: () => (ready.value = true),
    })
  }
  // The theme is reduced to whether it exists, because a mere change of colors is sent to the open
  // frame and must not replace it. The first run happens during setup, when the theme is still
  // null, since it is read after mounting.
  watch(
    [
      options.identity,
      options.isWanted,
      () => theme.value !== null,
      () => state.extensions.host.kind === 'ready',
      () => options.extension()?.status.kind,
      () => options.extension()?.version,
      () => options.extension()?.installationId,
      openings,
    ],
    async (_now, _before, onCleanup) => {
      let isOver = false
      // The cleanup runs before the next run of this watcher, so `isOver` marks a run that has
      // been overtaken while it waited for `open`.
      onCleanup(() => (isOver = true))
      close('starting')
      // An extension that isn't known counts as enabled here.
      const status = options.extension()?.status.kind ?? 'enabled'
      const isReady = state.extensions.host.kind === 'ready'
      if (!isReady || !options.isWanted() || !theme.value || status !== 'enabled') return
      try {
        const opened = await options.open()
        // Nothing else knows this token, so the late session must be closed here or it would stay
        // open in the backend.
        if (isOver || isUnmounted) return closeExtensionFrame(opened.token)
        // Connect before the session is published, so the bridge is there when the frame loads and
        // hears its first errors.
        connect(opened)
        session.value = opened
        reason.value = ''
      } catch (error) {
        // A late failure must not overwrite the reason that a newer run has set.
        if (!isOver) reason.value = toErrorMessage(error)
      }
    },
    { immediate: true },
  )

  watch(options.visibility, (next, before) => {
    // A hidden frame would go on receiving keys.
    if (!next.visible) options.frame()?.blur()
    // The getter may return a new object with equal values, so compare the fields.
    if (next.visible !== before.visible || next.focused !== before.focused)
      bridge?.update('onVisibilityChange', next)
  })
  watch(theme, next => {
    if (next) bridge?.update('onThemeChange', next)
    else if (session.value) close('ThemeUnavailable')
  })
  // If the backend stops, close the frame. It opens again when the restarted backend has listed the extensions.
  watch(
    () => state.backendHealth.status,
    status => status !== 'ready' && close('Backend unavailable'),
  )

  let unsubscribe = () => {}
  onMounted(async () => {
    const stop = await subscribeBackendEvent('extensions:frames-revoked', ({ installationId }) => {
      // The event is received for all installations, so ignore those of others.
      if (installationId !== options.extension()?.installationId) return
      close('revoked')
      reopen()
    }).catch(() => {
      close('Backend unavailable')
      return () => {}
    })
    // If the component was unmounted while subscribing, `onBeforeUnmount` has already called the
    // empty function, so stop here.
    if (isUnmounted) stop()
    else unsubscribe = stop
  })
  onBeforeUnmount(() => {
    // Set this first, because the code waiting in `open` or the subscription checks it when it
    // continues.
    isUnmounted = true
    unsubscribe()
    close('')
  })

  return {
    session,
    ready,
    reason,
    reopen,
    onLoad() {
      const window = options.frame()?.contentWindow ?? null
      // Browsers load an iframe again when it is moved in the document, so open a new frame.
      if (loadedWindow && loadedWindow !== window) return reopen()
      loadedWindow = window
      // A second load in the same window is passed on too, and the bridge then closes itself with
      // 'reloaded'.
      bridge?.onLoad()
    },
  }
}
