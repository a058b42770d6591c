import type { NotificationUrgency } from '@shared/bridge-channels.ts'
import type { InboxItemKind } from '@/model/inbox/item-kinds.ts'
import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'
import { playNotificationSound } from './notification-sound.ts'

export interface InboxNotificationTarget {
  inboxKey: string
  occurrence?: string
  requestId?: string
}
export interface NotificationOptions {
  target?:
    | InboxNotificationTarget
    | { projectId: string; taskId: string }
    | { automationId: string; executionId: string }
    | { projectId: string; pullRequest: number; repoFullName: string }
  inboxKind?: InboxItemKind
  urgency?: NotificationUrgency
  /** False for a notification that the user has requested, which is always shown. */
  runtime?: boolean
}

export async function showSystemNotification(
  title: string,
  body: string,
  { target, urgency, runtime = true }: NotificationOptions = {},
  /** Asked right before the notification is shown, because requesting the system's permission may take a while. */
  isWanted: () => boolean = () => true,
): Promise<boolean> {
  if (!hasBackend()) return false
  const { notification } = getActivePlatformAdapter()
  if (!notification.supported || (runtime && notification.runtimeDelivery === 'serverPush')) return false
  if (!(await notification.isPermissionGranted()) && !(await notification.requestPermission())) return false
  if (!isWanted()) return false
  await notification.show(title, body, target, urgency && { urgency })
  void playNotificationSound()
  return true
}
