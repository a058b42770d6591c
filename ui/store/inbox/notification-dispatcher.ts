import type { BackendEvents } from '@shared/contract/index.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { toRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { scriptInboxKey } from '@/model/terminals/script-ids.ts'
import { getActivePlatformAdapter, hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { useWindowInUse } from '@/platform/window-in-use.ts'
import { getInboxNotifier, isInboxTarget } from './notifier-slot.ts'
import { type NotificationOptions, showSystemNotification } from './system-notifications.ts'

type NotifyExit = (exit: BackendEvents['session:exit'], runtimeKey: string) => Promise<void>
export interface NotificationDispatcher {
  init: () => void
  isAppForegrounded: () => boolean
  shouldNotify: () => boolean
  /** Shows a notification, as a toast or by the system. Resolves to whether one was shown. */
  sendNotification: (title: string, body?: string, options?: NotificationOptions) => Promise<boolean>
  /** Notifies the user that a session has ended. Never rejects: errors are shown. */
  notifySessionExit: NotifyExit
  notifyShellCommandExit: NotifyExit
}

const dispatchers = new WeakMap<object, NotificationDispatcher>()

/** Returns the functions that show notifications. They are created on first use, once for each app state. */
export function createNotificationDispatcher(state: AppState): NotificationDispatcher {
  const known = dispatchers.get(toRaw(state))
  if (known) return known

  const isAppForegrounded = () => useWindowInUse().value
  function shouldNotify(): boolean {
    if (!hasBackend() || (isAppForegrounded() && !getInboxNotifier(state)?.isEnabled())) return false
    return getActivePlatformAdapter().notification.runtimeDelivery !== 'serverPush'
  }
  async function sendNotification(
    title: string,
    body = '',
    options: NotificationOptions = {},
  ): Promise<boolean> {
    const inbox = getInboxNotifier(state)
    const target = isInboxTarget(options.target) ? options.target : null
    // While the window is in use, events are only reported if they have an inbox item.
    if (options.runtime !== false && isAppForegrounded() && !(target && inbox?.isEnabled())) return false
    const told = await inbox?.send(title, body, options)
    if (typeof told === 'boolean') return told
    return showSystemNotification(title, body, options, () => !target || !inbox || inbox.canNotify(target))
  }
  const notifyExit =
    (commandExit: boolean): NotifyExit =>
    async ({ sessionId, code, success }, runtimeKey) => {
      if (!shouldNotify()) return
      try {
        const exit = { sessionId, code, success, commandExit }
        const told = await invokeBackend('resolve_terminal_runtime_notification', exit)
        if (!told) return
        const inbox = getInboxNotifier(state)
        const item = success ? null : await inbox?.scriptItemForRuntimeKey(runtimeKey)
        if (item) await sendNotification(told.title, told.body, { target: item })
        // A successful command has no inbox item. The system shows its notification, and a click opens the terminal.
        else if (!isAppForegrounded())
          await showSystemNotification(told.title, told.body ?? '', {
            target: { inboxKey: scriptInboxKey(runtimeKey) },
          })
      } catch (error) {
        state.error = toErrorMessage(error)
      }
    }

  const dispatcher: NotificationDispatcher = {
    init: () => void useWindowInUse(),
    isAppForegrounded,
    shouldNotify,
    sendNotification,
    notifySessionExit: notifyExit(false),
    notifyShellCommandExit: notifyExit(true),
  }
  dispatchers.set(toRaw(state), dispatcher)
  return dispatcher
}
