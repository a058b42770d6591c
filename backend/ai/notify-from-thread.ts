import { randomUUID } from 'node:crypto'
import type { NotificationUrgency } from '@shared/bridge-channels.ts'
import type { Thread } from './thread.ts'

export interface ThreadNews {
  title: string
  body: string
  urgency: NotificationUrgency
  /** Link that a click on the notification opens. Without it, the click opens the thread. */
  link?: string
}
/** Longest text of a notification. Each list of threads sends the texts along, so they are kept short. */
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
