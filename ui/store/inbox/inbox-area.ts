import { computed, type ComputedRef, type ShallowRef, shallowRef } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { useLayoutMode } from '../app/layout-mode.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'
import { followNotificationClicks } from './notification-clicks.ts'
import type { NotificationDispatcher } from './notification-dispatcher.ts'
import { changeTriage } from './triage.ts'

/** The part of the inbox that the window needs at startup. `inbox.ts` is loaded later. */
export interface InboxOperations {
  /** False on phones. */
  inboxEnabled: ComputedRef<boolean>
  inboxOpen: ComputedRef<boolean>
  /** Counts of items that are neither done nor snoozed, ignoring filters. Updated by `inbox.ts`. */
  inboxCounts: ShallowRef<{ needsYou: number; updates: number }>
  setInboxOpen: (open: boolean) => void
  toggleInbox: () => void
}

export function createInboxArea(
  state: AppState,
  store: Parameters<typeof followNotificationClicks>[1] & Pick<SettingsDialogSlice, 'closeSettings'>,
  notifications: NotificationDispatcher,
): StoreArea<InboxOperations> {
  const { isDesktop } = useLayoutMode()
  const inboxOpen = computed(() => isDesktop.value && state.inbox?.open === true)
  function setInboxOpen(open: boolean): void {
    if (!isDesktop.value || open === inboxOpen.value) return
    if (open) {
      if (state.settingsOpen) void store.closeSettings()
      Object.assign(state, { diskSpaceOpen: false, usageDetailsOpen: false })
      // The inbox may show the same pane, which would take the focus from the list.
      state.paneFocusRequest = null
    }
    changeTriage(state, { open })
  }
  const inboxCounts = shallowRef({ needsYou: 0, updates: 0 })
  function toggleInbox(): void {
    const { filter = 'needsYou' } = state.inbox ?? {}
    // The button's badge counts requests, so it must open the tab that shows them.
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
