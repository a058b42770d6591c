import type { BackendEvents } from '@shared/contract/index.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { scriptInboxKey } from '@/model/terminals/script-ids.ts'
import {
  getActivePlatformAdapter,
  hasBackend,
  invokeBackend,
  isRemoteControlClient,
} from '@/platform/backend-bridge.ts'
import { type NotificationOptions, showSystemNotification } from './system-notifications.ts'

type NotifyExit = (exit: BackendEvents['session:exit'], runtimeKey: string) => Promise<void>
export interface NotificationDispatcher {
  init: () => void
  isAppForegrounded: () => boolean
  shouldNotify: () => boolean
  /** Whether the person was told. */
  sendNotification: (title: string, body?: string, options?: NotificationOptions) => Promise<boolean>
  /** Never fails: what goes wrong is told. */
  notifySessionExit: NotifyExit
  /** The same for one command in a shell. */
  notifyShellCommandExit: NotifyExit
}

export function createNotificationDispatcher(state: AppState): NotificationDispatcher {
  let isFocused = true
  let isStarted = false

  function isAppForegrounded(): boolean {
    if (hasBackend() && !isRemoteControlClient()) return isFocused
    return document.visibilityState === 'visible' && document.hasFocus()
  }
  function shouldNotify(): boolean {
    if (!hasBackend() || isAppForegrounded()) return false
    return getActivePlatformAdapter().notification.runtimeDelivery !== 'serverPush'
  }
  async function sendNotification(
    title: string,
    body = '',
    options: NotificationOptions = {},
  ): Promise<boolean> {
    // Who looks at the window sees it there.
    if (options.runtime !== false && isAppForegrounded()) return false
    return showSystemNotification(title, body, options)
  }
  const notifyExit =
    (commandExit: boolean): NotifyExit =>
    async ({ sessionId, code, success }, runtimeKey) => {
      if (!shouldNotify()) return
      try {
        const exit = { sessionId, code, success, commandExit }
        const told = await invokeBackend('resolve_terminal_runtime_notification', exit)
        const target = { inboxKey: scriptInboxKey(runtimeKey) }
        if (told) await sendNotification(told.title, told.body, { target })
      } catch (error) {
        state.error = toErrorMessage(error)
      }
    }

  return {
    init() {
      if (isStarted || !hasBackend()) return
      isStarted = true
      const { window } = getActivePlatformAdapter()
      window.isFocused().then(
        focused => (isFocused = focused),
        () => {},
      )
      window.onFocusChanged(focused => (isFocused = focused))
    },
    isAppForegrounded,
    shouldNotify,
    sendNotification,
    notifySessionExit: notifyExit(false),
    notifyShellCommandExit: notifyExit(true),
  }
}
