import { computed, type ComputedRef, type ShallowRef, shallowRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { aiThreadKey } from '@/model/app/keys.ts'
import { useLayoutMode } from '../app/layout-mode.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { SidebarViewsSlice } from '../explorer/sidebar-views-slice.ts'
import type { SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'
import { tellUnstartedTask } from '../tasks/tell-unstarted-task.ts'
import { followNotificationClicks } from './notification-clicks.ts'
import type { NotificationDispatcher } from './notification-dispatcher.ts'
import { changeTriage } from './triage.ts'

/** The part of the inbox that the window needs at startup. `inbox.ts` is loaded later. */
export interface InboxOperations {
  /** Whether there is an inbox. Phones have none. */
  inboxEnabled: ComputedRef<boolean>
  inboxOpen: ComputedRef<boolean>
  /** How many items are neither done nor snoozed, regardless of filters. Updated by `inbox.ts`. */
  inboxCounts: ShallowRef<{ needsYou: number; updates: number }>
  setInboxOpen: (open: boolean) => void
  toggleInbox: () => void
}

export function createInboxArea(
  state: AppState,
  store: Parameters<typeof followNotificationClicks>[1] &
    Parameters<typeof tellUnstartedTask>[0] &
    Pick<SettingsDialogSlice, 'closeSettings'> &
    Pick<SidebarViewsSlice, 'setSidebarView'>,
  notifications: NotificationDispatcher,
): StoreArea<InboxOperations> {
  const { isDesktop } = useLayoutMode()
  const inboxOpen = computed(() => isDesktop.value && state.inbox?.open === true)
  function setInboxOpen(open: boolean): void {
    if (!isDesktop.value || open === inboxOpen.value) return
    if (open) {
      if (state.settingsOpen) void store.closeSettings()
      store.setSidebarView('explorer')
      Object.assign(state, { diskSpaceOpen: false, usageDetailsOpen: false })
      // A pane that was about to get the focus may also be shown in the inbox. It would take the focus from the list.
      state.paneFocusRequest = null
    }
    changeTriage(state, { open })
  }
  const inboxCounts = shallowRef({ needsYou: 0, updates: 0 })
  function toggleInbox(): void {
    const { filter = 'needsYou' } = state.inbox ?? {}
    // The badge on the inbox button counts requests, so the button opens the tab that shows them.
    if (!inboxOpen.value && inboxCounts.value.needsYou && filter !== 'all')
      changeTriage(state, { filter: 'needsYou' })
    setInboxOpen(!inboxOpen.value)
  }
  return {
    operations: {
      inboxEnabled: isDesktop,
      inboxOpen,
      inboxCounts,
      setInboxOpen,
      toggleInbox,
    },
    events: {
      'ai-thread-summary:removed'({ threadId }) {
        const key = aiThreadKey(threadId)
        const { [key]: old, ...resolved } = state.inbox?.resolved ?? {}
        // The title of a deleted thread may be its first prompt.
        if (old) changeTriage(state, { resolved })
      },
      async 'task:notification'(news) {
        const { body, isUnstarted, title, ...target } = news
        const isTold = await notifications.sendNotification(title, body, { target }).catch(console.warn)
        if (isUnstarted && !isTold) tellUnstartedTask(store, news)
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
