import { toRaw } from 'vue'
import type { InboxNotificationTarget, NotificationOptions } from './system-notifications.ts'

export interface InboxNotifier {
  isEnabled: () => boolean
  /**
   * Shows a toast in the window. Resolves to true if it was shown, to false if there is nothing to report, and to null if the
   * system should notify instead.
   */
  send: (title: string, body: string, options: NotificationOptions) => Promise<boolean | null>
  /** Whether the notification is still needed. Asked again right before the system shows it. */
  canNotify: (target: InboxNotificationTarget) => boolean
  /** Opens what a clicked notification is about. Returns false if there is nothing to open. */
  open: (target: InboxNotificationTarget) => boolean
  scriptItemForRuntimeKey: (runtimeKey: string) => Promise<InboxNotificationTarget | null>
}
const notifiers = new WeakMap<object, InboxNotifier>()

/** Returns the part of the inbox that shows notifications. Undefined until the inbox is loaded. */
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
