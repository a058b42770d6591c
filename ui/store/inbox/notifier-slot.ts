import { toRaw } from 'vue'
import type { InboxNotificationTarget, NotificationOptions } from './system-notifications.ts'

/** Ties what is told to the item of the inbox that it is about. */
export interface InboxNotifier {
  isEnabled: () => boolean
  /** True when the person was told in the window, false when there is nothing to tell, null when the system shall tell it. */
  send: (title: string, body: string, options: NotificationOptions) => Promise<boolean | null>
  /** Whether there is still something to tell once the system can show it. */
  canNotify: (target: InboxNotificationTarget) => boolean
  /** What a click on a notification leads to; false for what no longer waits. */
  open: (target: InboxNotificationTarget) => boolean
  /** The item of what has just failed. */
  scriptItemForRuntimeKey: (runtimeKey: string) => Promise<InboxNotificationTarget | null>
}
const notifiers = new WeakMap<object, InboxNotifier>()

/** It comes with the inbox; till then nobody has one. */
export function getInboxNotifier(state: object): InboxNotifier | undefined {
  return notifiers.get(toRaw(state))
}
/** Gives the way to end it. */
export function setInboxNotifier(state: object, notifier: InboxNotifier): () => void {
  notifiers.set(toRaw(state), notifier)
  return () => notifiers.delete(toRaw(state))
}
export function isInboxTarget(target: NotificationOptions['target']): target is InboxNotificationTarget {
  return !!target && 'inboxKey' in target
}
