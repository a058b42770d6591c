import type { NotificationUrgency } from '@shared/bridge-channels.ts'
import { getActivePlatformAdapter, hasBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import type { InboxItemKind } from '@/model/inbox/item-kinds.ts'
import { showSystemNotification } from './system-notifications.ts'

/** The item of the inbox that a notification is about. */
export interface InboxNotificationTarget {
  inboxKey: string
  occurrence?: string
  requestId?: string
}
export interface NotificationOptions {
  target?: InboxNotificationTarget
  inboxKind?: InboxItemKind
  urgency?: NotificationUrgency
  /** False for one that the person asked for. */
  runtime?: boolean
}
export interface NotificationDispatcher {
  init: () => void
  isAppForegrounded: () => boolean
  shouldNotify: () => boolean
  /** Whether the person was told. */
  sendNotification: (title: string, body?: string, options?: NotificationOptions) => Promise<boolean>
}

export function createNotificationDispatcher(): NotificationDispatcher {
  let isFocused = true
  let isStarted = false

  function isAppForegrounded(): boolean {
    if (hasBackend() && !isRemoteControlClient()) return isFocused
    return document.visibilityState === 'visible' && document.hasFocus()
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
    shouldNotify() {
      if (!hasBackend() || isAppForegrounded()) return false
      return getActivePlatformAdapter().notification.runtimeDelivery !== 'serverPush'
    },
    async sendNotification(title, body = '', options = {}) {
      // Who looks at the window sees it there.
      if (options.runtime !== false && isAppForegrounded()) return false
      return showSystemNotification(title, body, options)
    },
  }
}
