import { randomUUID } from 'node:crypto'
import type { NotificationUrgency } from '@shared/bridge-channels.ts'
import type { Thread } from './thread.ts'

export interface ThreadNews {
  title: string
  body: string
  urgency: NotificationUrgency
  /** A click on the notification opens this link instead of the thread. */
  link?: string
}
/** Every list of threads includes the notification, so its texts are kept short. */
export const MAX_LENGTH = 500

/** Shows a notification for the thread, and keeps it in the inbox. */
export function notifyFromThread(thread: Thread, { body, link, title, urgency }: ThreadNews): void {
  const notification = { id: randomUUID(), title: title.slice(0, MAX_LENGTH), urgency, ...(link && { link }) }
  thread.record.details.agentNotification = { ...notification, createdAtMs: Date.now() }
  thread.notify({
    kind: 'agent-notification',
    notification: { ...notification, ...(body && { body: body.slice(0, MAX_LENGTH) }) },
  })
}
