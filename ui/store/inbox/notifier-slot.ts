import { toRaw } from 'vue'
import type { InboxNotificationTarget, NotificationOptions } from './system-notifications.ts'

export interface InboxNotifier {
  isEnabled: () => boolean
  /** True if a toast was shown, false if there is nothing to report, null if the system should show it. */
  send: (title: string, body: string, options: NotificationOptions) => Promise<boolean | null>
  /** Whether the notification is still needed once the system can show it. */
  canNotify: (target: InboxNotificationTarget) => boolean
  /** Opens the target of a clicked notification; false if there is nothing to open. */
  open: (target: InboxNotificationTarget) => boolean
  scriptItemForRuntimeKey: (runtimeKey: string) => Promise<InboxNotificationTarget | null>
}
const notifiers = new WeakMap<object, InboxNotifier>()

/** Undefined until the inbox is loaded. */
export function getInboxNotifier(state: object): InboxNotifier | undefined {
  return notifiers.get(toRaw(state))
}
export function setInboxNotifier(state: object, notifier: InboxNotifier): () => void {
  notifiers.set(toRaw(state), notifier)
  return () => notifiers.delete(toRaw(state))
}
export function isInboxTarget(target: NotificationOptions['target']): target is InboxNotificationTarget {
  return !!target && 'inboxKey' in target
}
