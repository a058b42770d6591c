import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { followNotificationClicks } from './notification-clicks.ts'
import type { NotificationDispatcher } from './notification-dispatcher.ts'

/** What waits for the person. */
export interface InboxOperations {}

export function createInboxArea(
  state: AppState,
  store: Parameters<typeof followNotificationClicks>[1],
  notifications: NotificationDispatcher,
): StoreArea<InboxOperations> {
  return {
    operations: {},
    events: {
      async 'task:notification'({ body, title, ...target }) {
        await notifications.sendNotification(title, body, { target }).catch(console.warn)
      },
    },
    loads: {
      declare: [
        () => notifications.init(),
        ({ reason }) => reason === 'start' && followNotificationClicks(state, store),
      ],
    },
  }
}
