import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'
import type { NotificationOptions } from './notification-dispatcher.ts'
import { playNotificationSound } from './notification-sound.ts'

export async function showSystemNotification(
  title: string,
  body: string,
  { target, urgency, runtime = true }: NotificationOptions = {},
): Promise<boolean> {
  if (!hasBackend()) return false
  const { notification } = getActivePlatformAdapter()
  if (!notification.supported || (runtime && notification.runtimeDelivery === 'serverPush')) return false
  if (!(await notification.isPermissionGranted()) && !(await notification.requestPermission())) return false
  await notification.show(title, body, target, urgency && { urgency })
  void playNotificationSound()
  return true
}
